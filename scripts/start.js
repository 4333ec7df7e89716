import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from './build.js'
import { install } from './install.js'

// A start at log-in comes from anywhere.
process.chdir(dirname(dirname(fileURLToPath(import.meta.url))))

install()
build()
process.setSourceMapsEnabled(true)
await import(new URL('../dist/host/main.js', import.meta.url).href)
