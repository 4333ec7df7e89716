import { followNpm } from './followNpm.js'
import { prepare } from './prepare.js'

await prepare()
const { createServer } = await import('vite')
await (await createServer()).listen()
// The page server would end the process before the host has closed its database.
process.removeAllListeners('SIGTERM')
process.env.MENSARO_DEV = '1'
followNpm()
process.setSourceMapsEnabled(true)
await import(new URL('../dist/host/main.js', import.meta.url).href)
