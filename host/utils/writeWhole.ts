import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'

const UNFINISHED = '.tmp'
/** The file itself, and what SQLite keeps beside one that it writes. */
const companions = ['', '-journal', '-wal', '-shm']

export async function removeWithCompanions(path: string): Promise<void> {
  for (const companion of companions) await rm(path + companion, { force: true })
}

/** Has a file written under a temporary name, so that its own name never stands for half of it. */
export async function writeWhole(
  path: string,
  write: (unfinished: string) => Promise<unknown>,
): Promise<void> {
  try {
    await write(path + UNFINISHED)
    await rename(path + UNFINISHED, path)
  } finally {
    await removeWithCompanions(path + UNFINISHED)
  }
}

/** Removes what `writeWhole` left in a folder when the process ended under it. */
export async function removeUnfinished(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (companions.some((companion) => name.endsWith(UNFINISHED + companion)))
      await rm(join(folder, name))
  }
}
