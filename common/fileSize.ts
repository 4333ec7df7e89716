/**
 * Turns byte counts into text with two decimals, in fixed megabytes or in the largest unit that
 * fits.
 */
export const MEGABYTE = 1024 * 1024

export const megabytes = (bytes: number): string => (bytes / MEGABYTE).toFixed(2)

const units = ['B', 'KB', 'MB', 'GB']

export function formatFileSize(bytes: number): string {
  if (bytes === 0) return '0 B'
  const step = Math.floor(Math.log(bytes) / Math.log(1024))
  // Below 1 byte the step is negative, and from 1024 ** 4 on it lies past GB; both are held within
  // the list.
  const unit = Math.min(Math.max(step, 0), units.length - 1)
  return `${(bytes / 1024 ** unit).toFixed(2)} ${units[unit]}`
}
