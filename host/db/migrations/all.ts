import type { Connection } from '../connection'

export type Migration = readonly [name: string, up: (db: Connection) => void]

/** Every migration in its order; the names are stored in every database and never change. */
export const migrations: readonly Migration[] = []
