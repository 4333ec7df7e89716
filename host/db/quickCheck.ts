import { execFile } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { appDir } from '../../shell/build'

const program = `
const Database = require('better-sqlite3')
const database = new Database(process.argv[1], { readonly: true, fileMustExist: true })
try {
  process.stdout.write(String(database.pragma('quick_check(1)', { simple: true })))
} finally {
  database.close()
}`

/**
 * What SQLite's quick check says of a database file that nobody has open: "ok", or the first
 * fault. It runs in a process of its own, since a large file would stop the till for a second.
 */
export async function quickCheck(path: string): Promise<string> {
  const companions = [`${path}-wal`, `${path}-shm`].filter((file) => !existsSync(file))
  try {
    return await new Promise((resolve, reject) => {
      execFile(
        process.execPath,
        ['--input-type=commonjs', '-e', program, path],
        { cwd: appDir, windowsHide: true },
        (error, output, errorOutput) => {
          if (!error) return resolve(output)
          const reason = /^\w*Error: (.*)$/m.exec(errorOutput)?.[1]
          reject(new Error(reason ?? error.message.split('\n')[0]))
        },
      )
    })
  } finally {
    for (const file of companions) rmSync(file, { force: true })
  }
}
