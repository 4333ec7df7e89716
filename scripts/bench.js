import { install } from './install.js'
import { runVitest } from './vitest.js'

install()
// One file after the other, so that none takes the processor from another.
runVitest('bench', '--run', '--no-file-parallelism')
