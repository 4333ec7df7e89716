/**
 * Ends the application in order when npm is told to end: npm stops only the shell in between, and
 * would leave the application running.
 */
export function followNpm() {
  if (!process.env.npm_lifecycle_event || process.platform === 'win32') return
  // An application that restarts itself has no npm above it.
  delete process.env.npm_lifecycle_event
  const shell = process.ppid
  const look = setInterval(() => {
    if (process.ppid === shell) return
    clearInterval(look)
    process.kill(process.pid, 'SIGTERM')
  }, 500)
  look.unref()
}
