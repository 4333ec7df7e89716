import { resolve, sep } from 'node:path'

/** Whether a path that came from a page is the folder itself or lies in it. */
export function isPathSafe(target: string | undefined, base: string): boolean {
  if (!target || !base) return false
  const [path, folder] = [resolve(target), resolve(base)]
  return path === folder || path.startsWith(folder + sep)
}
