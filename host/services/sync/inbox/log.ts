const TAG = '[OnlineOrderService]'

/** Plain console lines: unlike a module logger's, the ordinary ones reach `app.log` too. */
export const log = {
  info: (message: string) => console.log(`${TAG} ${message}`),
  warn: (message: string, ...details: unknown[]) => console.warn(`${TAG} ${message}`, ...details),
  error: (message: string, error: unknown) => console.error(`${TAG} ${message}`, error),
}
