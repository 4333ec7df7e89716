import { install } from './install.js'
import { runVitest } from './vitest.js'

install()
// Measure the build that the store runs.
process.env.NODE_ENV = 'production'
// One file after the other, so that none takes the processor from another.
runVitest('bench', '--run', '--no-file-parallelism')
