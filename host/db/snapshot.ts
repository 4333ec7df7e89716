import { execFile } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { appDir } from '@/shell/build'

/**
 * Runs a script on database files in a process of its own: a large file keeps processor and disk
 * busy for seconds, and the till must go on meanwhile.
 */
function runApart(script: string, ...files: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(
      process.execPath,
      [
        '--input-type=commonjs',
        '-e',
        `const Database = require('better-sqlite3')
        const [file, copy] = process.argv.slice(1)
        const database = new Database(file, { readonly: true, fileMustExist: true })
        ${script}`,
        ...files,
      ],
      { cwd: appDir, windowsHide: true },
      (error, output, errorOutput) => {
        if (!error) return resolve(output)
        const reason = /^\w*Error: (.*)$/m.exec(errorOutput)?.[1]
        reject(new Error(reason ?? error.message.split('\n')[0]))
      },
    )
  })
}

/** Copies a database as it is now, whoever has it open and writes to it meanwhile. */
export function copyDatabase(file: string, copy: string): Promise<unknown> {
  const script = `// One view of the database for all steps, or each sale would start the copy anew. The pragma
    // begins it without reading the schema, which may be damaged.
    database.exec('BEGIN; PRAGMA user_version')
    const { openSync, fdatasyncSync } = require('node:fs')
    let target
    const progress = () => {
      // A sale must not wait until the disk has taken the whole copy at once.
      fdatasyncSync((target ??= openSync(copy, 'r+')))
      return 500
    }
    database.backup(copy, { progress })`
  return runApart(script, file, copy)
}

/** What SQLite's quick check says of a database file that nobody has open: "ok", or a fault. */
export async function quickCheck(file: string): Promise<string> {
  const companions = [`${file}-wal`, `${file}-shm`].filter((path) => !existsSync(path))
  try {
    return await runApart(
      "process.stdout.write(String(database.pragma('quick_check(1)', { simple: true })))",
      file,
    )
  } finally {
    for (const path of companions) rmSync(path, { force: true })
  }
}

/** Whether the file is a database in order. */
export const isSound = (file: string): Promise<boolean> =>
  quickCheck(file).then(
    (answer) => answer === 'ok',
    () => false,
  )
