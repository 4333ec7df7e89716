import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/**
 * The full path of a program that the shell would find by its name.
 * @param {string} name
 * @returns {string | undefined}
 */
export const onPath = (name) =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find((path) => existsSync(path))
