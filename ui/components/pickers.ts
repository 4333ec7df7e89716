/** A calendar that fits neither under its field nor above it lies over it, not beyond the window. */
export const insideWindow = {
  modifiers: [{ name: 'preventOverflow', options: { altAxis: true, tether: false, padding: 8 } }],
}
