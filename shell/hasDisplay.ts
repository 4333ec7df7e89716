/** Without a display the same application runs headless. */
export const hasDisplay = (): boolean =>
  process.platform === 'win32' ||
  process.platform === 'darwin' ||
  Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** A Wayland program can neither choose nor read the place of its window; over X11 it does both. */
export const placesWindows = (): boolean =>
  Boolean(process.env.DISPLAY || !process.env.WAYLAND_DISPLAY)
