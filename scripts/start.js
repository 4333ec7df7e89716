import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { followNpm } from './followNpm.js'
import { prepare } from './prepare.js'

// A start at log-in comes from anywhere.
process.chdir(dirname(dirname(fileURLToPath(import.meta.url))))

// At log-in Windows opens a console for Node; the till goes on without it.
if (process.argv.includes('--background')) {
  const script = fileURLToPath(import.meta.url)
  spawn(process.execPath, [script], { detached: true, stdio: 'ignore', windowsHide: true }).unref()
  process.exit()
}

// Many developers have another kind set, and the pages would be sought on the development server.
process.env.NODE_ENV = 'production'
await prepare()
followNpm()
process.setSourceMapsEnabled(true)
await import(new URL('../dist/host/main.js', import.meta.url).href)
