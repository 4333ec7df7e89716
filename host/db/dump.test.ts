/*
 * Checks that `writeDump` turns a database file into plain SQL without its secrets, and that
 * `loadDump` restores such a text or refuses one that is damaged or would write to other files.
 * The tests share a temporary folder and a few fixed file names: `dumpOf` overwrites one dump file
 * and returns its text, while `load` runs a script into an emptied place and returns the number of
 * schema objects. They therefore have to run one after another.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { migratedDatabase } from '@/testing/database'
import { openConnection } from './connection'
import { loadDump, writeDump } from './dump'

let folder: string
beforeAll(() => void (folder = mkdtempSync(join(tmpdir(), 'mensaro-dump-'))))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const file = (name: string) => join(folder, name)

async function dumpOf(database: string): Promise<string> {
  await writeDump(database, file('dump.sql'), ['店铺名称: 我的餐厅'])
  return readFileSync(file('dump.sql'), 'utf8')
}

async function load(sql: string, name: string) {
  writeFileSync(file('load.sql'), sql)
  // Starts from nothing, so that tables of an earlier load under the same name cannot affect this
  // one.
  rmSync(file(name), { force: true })
  const db = openConnection(file(name))
  try {
    await loadDump(db, file('load.sql'))
    // Tables, indexes, triggers and views each have a row in `sqlite_master`.
    return db.prepare('SELECT COUNT(*) AS n FROM sqlite_master').get<{ n: number }>()!.n
  } finally {
    // Closes after a refused script too; otherwise the next `load` might be unable to remove the
    // file.
    db.close()
  }
}

test('a dump is plain SQL with exact values and without the secrets', async () => {
  const db = openConnection(file('small.db'))
  // The rows hold values that are easily spoilt on the way: ids above 2^53, a quote with a line
  // break, a blob, the real 5.0, an infinity and a text with a NUL in it.
  db.exec(`
    CREATE TABLE "odd ""name" (id INTEGER PRIMARY KEY, a, b);
    CREATE TABLE sync_config (key TEXT, value TEXT);
    CREATE TABLE payment_gateway_config (merchant TEXT, api_secret TEXT);
    CREATE TABLE settings (key TEXT, value TEXT);
    CREATE INDEX by_a ON "odd ""name" (a);
    INSERT INTO "odd ""name" VALUES (9007199254740993, 'O''Brien;' || char(10) || 'x', X'01AB'),
      (9007199254740994, 5.0, 0.1), (9007199254740995, NULL, 1e300), (9007199254740996, 9e999, 'a' || char(0) || 'b');
    INSERT INTO sync_config VALUES ('secretKey', 'hidden1'), ('storeId', '7');
    INSERT INTO settings VALUES ('sync_token', 'hidden2'), ('sync_secret_key', 'hidden3'), ('store_name', 'A');
    INSERT INTO payment_gateway_config VALUES ('m', 'hidden4')`)
  db.close()
  // 9e999 overflows to infinity again when read, and the text with the NUL goes as the bytes 61 00
  // 62, since a NUL would end the SQL early. None of the texts `hidden1` to `hidden4` may appear,
  // while `storeId` and `store_name` keep their values.
  expect(await dumpOf(file('small.db'))).toBe(`-- 店铺名称: 我的餐厅

PRAGMA foreign_keys = OFF;
BEGIN TRANSACTION;

-- 表: odd "name
DROP TABLE IF EXISTS "odd ""name";
CREATE TABLE "odd ""name" (id INTEGER PRIMARY KEY, a, b);

INSERT INTO "odd ""name" ("id", "a", "b") VALUES (9007199254740993, 'O''Brien;
x', X'01ab');
INSERT INTO "odd ""name" ("id", "a", "b") VALUES (9007199254740994, 5.0, 0.1);
INSERT INTO "odd ""name" ("id", "a", "b") VALUES (9007199254740995, NULL, 1e+300);
INSERT INTO "odd ""name" ("id", "a", "b") VALUES (9007199254740996, 9e999, CAST(X'610062' AS TEXT));

-- 表: sync_config
DROP TABLE IF EXISTS "sync_config";
CREATE TABLE sync_config (key TEXT, value TEXT);

INSERT INTO "sync_config" ("key", "value") VALUES ('secretKey', '');
INSERT INTO "sync_config" ("key", "value") VALUES ('storeId', '7');

-- 表: payment_gateway_config
DROP TABLE IF EXISTS "payment_gateway_config";
CREATE TABLE payment_gateway_config (merchant TEXT, api_secret TEXT);

INSERT INTO "payment_gateway_config" ("merchant", "api_secret") VALUES ('m', '');

-- 表: settings
DROP TABLE IF EXISTS "settings";
CREATE TABLE settings (key TEXT, value TEXT);

INSERT INTO "settings" ("key", "value") VALUES ('sync_token', '');
INSERT INTO "settings" ("key", "value") VALUES ('sync_secret_key', '');
INSERT INTO "settings" ("key", "value") VALUES ('store_name', 'A');

-- 索引
CREATE INDEX by_a ON "odd ""name" (a);

COMMIT;
PRAGMA foreign_keys = ON;`)
})

test('a store comes back from its dump as it was, from several pieces too', async () => {
  const store = migratedDatabase()
  // Quotes, comment openers and a line reading `END;` would mislead a reader that splits
  // statements without following string literals.
  const remark = `'; -- /* "[\``.repeat(9) + '\n;\nEND;\n'
  const insert = store.prepare('INSERT INTO dishes (name, price, remark) VALUES (?, 1.5, ?)')
  // A remark has 9 × 12 + 8 = 116 characters and is repeated 0, 3, 6 up to 597 times, 59,700 in
  // all, which gives about 6.9 million characters.
  for (let i = 0; i < 200; i++) insert.run(`菜${i}`, remark.repeat(i * 3))
  writeFileSync(file('store.db'), store.serialize())
  store.close()
  const dump = await dumpOf(file('store.db'))
  expect(dump.length).toBeGreaterThan(2 ** 22)
  await load(dump, 'restored.db')
  // Compared as a boolean, so that a failure does not print the difference between two texts of
  // several megabytes.
  expect((await dumpOf(file('restored.db'))) === dump).toBe(true)
})

test('a dump that was cut off anywhere raises', async () => {
  const store = migratedDatabase()
  writeFileSync(file('store.db'), store.serialize())
  store.close()
  const dump = await dumpOf(file('store.db'))
  // Each cut ends at or before this point, so none of the shortened scripts contains the COMMIT.
  const end = dump.indexOf('COMMIT;')
  const places = Array.from({ length: 40 }, (_, i) => Math.floor((end * (i + 1)) / 40))
  // `BEGIN TRANSACTION;` is 18 characters long. Only cuts behind it are tried, where a transaction
  // has been opened and not finished.
  for (const place of places.filter((each) => each > dump.indexOf('BEGIN TRANSACTION;') + 18))
    await expect(load(dump.slice(0, place), 'cut.db'), String(place)).rejects.toThrow()
  // Overwrites 4096 characters in the middle with NULs. The length stays the same, so it cannot
  // give the damage away.
  const hole = dump.slice(0, end / 2) + '\0'.repeat(4096) + dump.slice(end / 2 + 4096)
  await expect(load(hole, 'cut.db')).rejects.toThrow('备份文件已损坏')
})

// The forbidden word follows a comment with a semicolon in it, is written in lower case, or stands
// before a comment that is never closed.
test.each([
  "/* ; */ -- ;\n attach 'stolen.db' AS other; CREATE TABLE other.loot (id);",
  "VACUUM INTO 'stolen.db'",
  "VACUUM INTO 'stolen.db' /* ;",
])('a script that goes on with %j is refused before it writes a file', async (statement) => {
  // The full path makes the script aim at the very file whose absence is checked below.
  const script = `CREATE TABLE a (id); ${statement.replace('stolen.db', file('stolen.db'))}`
  await expect(load(script, 'draft.db')).rejects.toThrow('写入其他文件')
  expect(existsSync(file('stolen.db'))).toBe(false)
})

// ATTACH and VACUUM occur here only inside comments and a string, so the script has to pass. The
// trigger's body has a semicolon that does not end the statement.
test('a dump of the sqlite3 program comes back, whatever its texts and comments say', async () => {
  const dump = `PRAGMA foreign_keys=OFF;
    BEGIN TRANSACTION;
    CREATE TABLE orders(id INTEGER PRIMARY KEY, remark /* ATTACH; */);
    /* a */ INSERT INTO orders VALUES(1,'*/ ATTACH ''x'' AS y; VACUUM;');
    CREATE TRIGGER t AFTER INSERT ON orders BEGIN SELECT 1; END;
    COMMIT;
    -- VACUUM`
  // The table and its trigger; an INTEGER PRIMARY KEY adds no index of its own.
  expect(await load(dump, 'orders.db')).toBe(2)
})
