import Database from 'better-sqlite3'

/** Opens a database file, or one held in memory from the bytes of a file. */
export function openSqlite(source: string | Buffer, options?: Database.Options): Database.Database {
  try {
    return new Database(source, options)
  } catch (error) {
    if (error instanceof Database.SqliteError || error instanceof TypeError) throw error
    // The binding's compiled part is missing or was taken away, as virus scanners do. Its own message
    // lists every place where it has looked.
    throw new Error('SQLite 组件无法加载，请检查软件安装是否完整', { cause: error })
  }
}
