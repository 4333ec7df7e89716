/*
 * Runs a private CUPS service in a temporary folder, whose one printer writes its PostScript to a
 * file. The configuration must be written before the service starts, and the printer added once
 * its socket exists. `picture` waits for the queue to empty, has Ghostscript turn the file into a
 * grey image and gives access to its pixels.
 */
import { execFile, spawn } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { driver } from '@/scripts/testPrinter'

const run = promisify(execFile)

/**
 * A print service of our own with one printer, apart from the computer's real ones. It answers
 * where `CUPS_SERVER` leads.
 */
export async function startVirtualPrinter(name: string) {
  const folder = await mkdtemp(join(tmpdir(), 'mensaro-cups-'))
  const socket = join(folder, 'cups.sock')
  const output = join(folder, 'page.ps')
  // `mkdtemp` opens the folder to its owner alone, and processes of other users have to get in as
  // well.
  await chmod(folder, 0o777)
  const places = ['ServerRoot', 'RequestRoot', 'CacheDir', 'StateDir', 'TempDir']
  for (const place of places) await mkdir(join(folder, place))
  await mkdir(join(folder, 'ServerRoot/ppd'))
  // The service's filters run as a user of their own.
  await chmod(join(folder, 'TempDir'), 0o777)
  const logs = ['AccessLog', 'ErrorLog', 'PageLog']
  await writeFile(
    join(folder, 'files.conf'),
    [
      'FileDevice Yes',
      ...places.map((place) => `${place} ${folder}/${place}`),
      ...logs.map((log) => `${log} ${folder}/${log}`),
    ].join('\n'),
  )
  await writeFile(
    join(folder, 'cupsd.conf'),
    `Listen ${socket}
<Location />
  Allow all
</Location>
<Policy default>
  <Limit All>
    Allow all
  </Limit>
</Policy>
`,
  )
  const service = spawn(
    '/usr/sbin/cupsd',
    ['-f', '-c', join(folder, 'cupsd.conf'), '-s', join(folder, 'files.conf')],
    { stdio: 'ignore' },
  )
  // Waits at most 100 times 50 ms, five seconds, and then goes on either way.
  for (let tries = 0; !existsSync(socket) && tries < 100; tries++) await delay(50)

  const env = { ...process.env, CUPS_SERVER: socket }
  // `-E` has to follow `-p`: there it enables the printer and accepts jobs, while before it would
  // ask for encryption.
  await run('lpadmin', ['-p', name, '-E', '-v', `file://${output}`, '-P', driver], { env })

  return {
    socket,
    /** Waits for the last job and renders it, ten pixels to the millimetre. */
    async picture() {
      while ((await run('lpstat', ['-o'], { env })).stdout) await delay(20)
      const picture = join(folder, 'page.pgm')
      // An inch is 25.4 mm, so 254 dots per inch make 800 pixels of 80 mm.
      const options = ['-q', '-dBATCH', '-dNOPAUSE', '-dSAFER', '-sDEVICE=pgmraw', '-r254']
      await run('gs', [...options, `-sOutputFile=${picture}`, output])
      const data = await readFile(picture)
      // Latin-1 gives one character for each byte, so the header's length is also the offset at
      // which the pixels begin.
      const [header, width, height] = /^P5\s(?:#.*\s)?(\d+) (\d+)\s255\s/.exec(
        data.toString('latin1', 0, 200),
      )!
      const pixels = data.subarray(header.length)
      // One byte per pixel, row after row, 0 being black. `x` must stay below the width, or it
      // reads from the next row.
      const isDark = (x: number, y: number) => pixels[y * Number(width) + x] < 128
      return { width: Number(width), height: Number(height), isDark }
    },
    close() {
      service.kill('SIGKILL')
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
