/**
 * Builds the statements that write or delete one row of `settings`, each with its parameters;
 * running them is left to the caller. A write to an existing key replaces its value and time.
 */
interface NewSetting {
  type?: string | null
  description?: string | null
}

/** The type and the description go only into a new row. */
export const storeSetting = (
  key: string,
  value: string,
  { type = null, description = null }: NewSetting,
  now: string,
) => ({
  sql: `INSERT INTO settings (key, value, type, description, updated_at) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
  params: [key, value, type, description, now],
})

export const dropSetting = (key: string) => ({
  sql: 'DELETE FROM settings WHERE key = ?',
  params: [key],
})
