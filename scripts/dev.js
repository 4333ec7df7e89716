import { build } from './build.js'
import { install } from './install.js'

install()
build()
const { createServer } = await import('vite')
await (await createServer()).listen()
process.env.MENSARO_DEV = '1'
process.setSourceMapsEnabled(true)
await import(new URL('../dist/host/main.js', import.meta.url).href)
