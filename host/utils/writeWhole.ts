import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'

const UNFINISHED = '.tmp'
/** The file itself, and what SQLite keeps beside one that it writes. */
const endings = ['', '-journal', '-wal', '-shm'].map((companion) => UNFINISHED + companion)

/** Has a file written under a temporary name, so that its own name never stands for half of it. */
export async function writeWhole(
  path: string,
  write: (unfinished: string) => Promise<unknown>,
): Promise<void> {
  try {
    await write(path + UNFINISHED)
    await rename(path + UNFINISHED, path)
  } finally {
    for (const ending of endings) await rm(path + ending, { force: true })
  }
}

/** Removes what `writeWhole` left in a folder when the process ended under it. */
export async function removeUnfinished(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (endings.some((ending) => name.endsWith(ending))) await rm(join(folder, name))
  }
}
