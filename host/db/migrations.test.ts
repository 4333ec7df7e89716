import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { SqlValue } from '@/common/sql'
import { migratedDatabase } from '@/testing/database'
import { openConnection, type Connection } from './connection'
import { plainDigest } from './initialPasswords'
import { runMigrationsOn } from './migrations'
import { migrations } from './migrations/all'
import { ensureTillNotes } from './tillNotes'

for (const method of ['log', 'warn', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation(() => {})
}

const rows = (db: Connection, sql: string) =>
  db
    .prepare(sql)
    .all()
    .map((row) => Object.values(row))

/** Everything that a schema promises, without the order of columns. */
function schemaOf(db: Connection): Record<string, unknown> {
  const tables = rows(
    db,
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'",
  ).flat() as string[]
  return Object.fromEntries(
    tables.flatMap((table) => [
      ...rows(
        db,
        `SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info('${table}')`,
      ).map(([name, ...column]) => [`${table}.${name}`, column]),
      [
        `${table} references`,
        rows(
          db,
          `SELECT "from", "table", on_delete FROM pragma_foreign_key_list('${table}') ORDER BY 1`,
        ),
      ],
      [
        `${table} indexes and triggers`,
        rows(
          db,
          `SELECT name, sql FROM sqlite_master
            WHERE tbl_name = '${table}' AND type <> 'table' ORDER BY 1`,
        ),
      ],
    ]),
  )
}

const migrationsBefore = (name: string) =>
  migrations.slice(
    0,
    migrations.findIndex(([each]) => each === name),
  )

test('a store of any earlier point in the chain ends with the schema of a new one', () => {
  const db = openConnection(':memory:')
  migrations.forEach(([name], i) => {
    expect(runMigrationsOn(db, migrations.slice(0, i + 1)).executed).toEqual([name])
  })
  expect(runMigrationsOn(db)).toEqual({ total: 66, executed: [] })
  ensureTillNotes(db)
  expect(schemaOf(db)).toEqual(schemaOf(migratedDatabase()))
})

test('migrations whose record was lost run again without harm', () => {
  const db = migratedDatabase()
  const before = schemaOf(db)
  // 001 and 021 lay down what later ones replace; the others are known to be unrepeatable.
  db.exec(
    "DELETE FROM migrations WHERE substr(name, 1, 3) NOT IN ('001', '021', '045', '064', '065')",
  )
  expect(runMigrationsOn(db).executed).toHaveLength(migrations.length - 5)
  expect(schemaOf(db)).toEqual(before)
})

test('a migration that fails leaves nothing of itself, and is the next to run', () => {
  const db = openConnection(':memory:')
  let broken = true
  const set = [
    ['001', () => db.exec('CREATE TABLE first (id)')],
    [
      '002',
      () => {
        db.exec('CREATE TABLE second (id); INSERT INTO first VALUES (1)')
        if (broken) throw new Error('disk is full')
      },
    ],
    ['003', () => db.exec('CREATE TABLE third (id)')],
  ] as const
  expect(() => runMigrationsOn(db, set)).toThrow('disk is full')
  expect(
    rows(db, "SELECT name FROM sqlite_master WHERE name IN ('first', 'second', 'third')"),
  ).toEqual([['first']])
  expect(rows(db, 'SELECT * FROM first')).toEqual([])
  broken = false
  expect(runMigrationsOn(db, set).executed).toEqual(['002', '003'])
})

test('a database of the earlier schema line ends with the same schema', () => {
  const db = openConnection(':memory:')
  runMigrationsOn(db, migrations.slice(0, 1))
  const change = (table: string, edit: (definition: string) => string) => {
    const [[definition]] = rows(db, `SELECT sql FROM sqlite_master WHERE name = '${table}'`)
    const indexes = rows(
      db,
      `SELECT sql FROM sqlite_master WHERE tbl_name = '${table}' AND type = 'index' AND sql <> ''`,
    )
    db.exec(`DROP TABLE ${table}; ${edit(String(definition))}; ${indexes.flat().join(';')}`)
  }
  db.exec('PRAGMA foreign_keys = OFF')
  change('order_items', (definition) =>
    definition
      .replace(/\n\s+order_no [^\n]+/, '')
      .replace(/\n\s+serving_status [^\n]+/, '')
      .replace(
        /CURRENT_TIMESTAMP/,
        'CURRENT_TIMESTAMP, order_no VARCHAR(50), serving_status INTEGER DEFAULT 0, till INTEGER',
      ),
  )
  change('table_reservations', (definition) => definition.replace('REFERENCES members (id)', ''))
  change('dishes', (definition) => definition.replace("DEFAULT 'none'", "DEFAULT 'single'"))
  change('printers', (definition) => definition.replace(/\n\s+device_name [^\n]+/, ''))
  db.exec(`PRAGMA foreign_keys = ON;
    ALTER TABLE dishes ADD COLUMN specs TEXT;
    ALTER TABLE dishes ADD COLUMN printer_id INTEGER;
    CREATE TABLE dish_specifications (id INTEGER PRIMARY KEY, dish_id INTEGER REFERENCES dishes (id));
    CREATE INDEX idx_dish_spec_dish_id ON dish_specifications (dish_id);
    CREATE INDEX idx_orders_status ON orders (status);
    CREATE INDEX idx_refunds_time ON order_item_refunds (refund_time);
    INSERT INTO migrations (name) VALUES ('002_add_private_room_features'), ('003_add_default_print_templates');
    INSERT INTO dishes (id, name, price) VALUES (1, '宫保鸡丁', 32);
    INSERT INTO dish_specifications VALUES (1, 1);
    INSERT INTO orders (id, order_no) VALUES (1, 'A1');
    INSERT INTO order_items (order_id, order_no, dish_id, price, quantity, serving_status, created_at, till)
      VALUES (1, 'A1', 1, 32, 2, 1, '2024-05-01 12:00:00', 7)`)

  expect(runMigrationsOn(db).executed).toHaveLength(migrations.length - 1)
  ensureTillNotes(db)
  expect(
    rows(db, 'SELECT order_no, serving_status, created_at, till, quantity FROM order_items'),
  ).toEqual([['A1', 1, '2024-05-01 12:00:00', 7, 2]])
  const { 'order_items.till': till, ...schema } = schemaOf(db)
  expect(till).toBeDefined()
  const expected = schemaOf(migratedDatabase())
  const different = Object.keys({ ...schema, ...expected }).filter(
    (key) => JSON.stringify(schema[key]) !== JSON.stringify(expected[key]),
  )
  expect(different.sort()).toEqual(['dishes.spec_mode', 'table_reservations references'])
})

/** What a store had written just before these migrations came to it. */
const history = {
  '009_add_temp_dish_placeholder': `
    INSERT INTO members (id, phone, level, level_id, discount, balance) VALUES
      (1, '13800000001', '旧名', 2, 9, 120), (2, '13800000002', '普通', NULL, 0.9, 0);
    INSERT INTO dishes (id, name, price, stock) VALUES (1, '牛肉', 40, 2.5);
    INSERT INTO tables (id, number) VALUES (1, 'A1');
    INSERT INTO orders (id, order_no, member_id, final_amount, status, created_at) VALUES
      (1, 'N1', 1, 35.8, 'completed', '2024-05-01 04:00:00'),
      (2, 'N2', 1, 20, 'partial_refunded', '2024-05-01 05:00:00'),
      (3, 'N3', NULL, 50, 'completed', '2024-05-01 06:00:00');
    INSERT INTO order_items (id, order_id, order_no, dish_id, price, quantity) VALUES
      (1, 1, 'N1', 1, 40, 2.5), (2, 1, 'N1', 1, 40, 1), (9, 1, 'N1', 1, 40, 1);
    DELETE FROM order_items WHERE id = 9;
    INSERT INTO payment_transactions (transaction_no, order_no, pay_method, trade_type, amount, refund_amount)
      VALUES ('RF1', 'N2', 'cash', 'refund', 20, 1.1), ('RF2', 'N2', 'cash', 'refund', 20, 2.2);
    INSERT INTO shift_records (id, employee_id, created_at) VALUES (1, 1, '2024-05-01 01:00:00')`,
  '032_member_level_discount_unify': `
    UPDATE member_levels SET discount = 9.5 WHERE id = 1;
    UPDATE member_levels SET discount = 9 WHERE id = 2`,
  '034_order_items_combo_group': `
    INSERT INTO order_items (id, order_id, combo_id, price, quantity) VALUES
      (10, 1, 'combo_1700', 1, 1), (11, 1, 'comboX1700', 1, 1), (12, 1, 12, 1, 1)`,
  '036_reservation_enhance': `
    INSERT INTO employees (id, username, password, role, permissions) VALUES
      (2, 'manager', 's2$x', '店长', NULL),
      (3, 'cashier', '${plainDigest('cashier-first')}', '收银员', '{"data":["a"]}'),
      (4, 'waiter', 's2$y', '服务员', '{"menus":[]}'),
      (5, 'second', 's2$z', '店长', '["all"]'),
      (6, 'broken', 's2$z', '店长', 'not json')`,
  '041_member_coupon_sync': `
    INSERT INTO sync_config (key, value) VALUES ('storeId', '9007199254740993'), ('deviceNo', '3');
    INSERT INTO coupons (id, name, type, discount_value) VALUES (1, '满减', 'cash', 5);
    INSERT INTO member_coupons (id, member_id, coupon_id, created_at, used_at)
      VALUES (45, 1, 1, '2024-05-01 00:00:00', '2024-05-02 00:00:00')`,
  '046_legacy_refund_backfill': `
    UPDATE orders SET refunded_amount = 10, pay_method = 'cash', refund_time = '2024-05-03 20:00:00'
      WHERE id = 3;
    INSERT INTO orders (id, order_no, final_amount, refunded_amount) VALUES (4, 'N4', 9, 9)`,
  '048_shift_single_open_uk': `
    INSERT INTO shift_records (id, employee_id, status, end_time)
      VALUES (4, 1, 'open', '2024-05-01 09:00:00'), (7, 1, 'open', NULL), (9, 1, 'open', NULL)`,
  '052_voucher_to_coupons_points_deduction': `
    INSERT INTO member_gifts (id, member_id, gift_type, gift_name, gift_value, status) VALUES
      (1, 1, 'voucher', '券', '{"amount":12.5,"valid_days":30}', 0),
      (2, 1, 'voucher', '券', '15', 0),
      (3, 1, 'voucher', '券', 'abc', 0),
      (4, 1, 'voucher', '券', '20', 1)`,
  '056_additional_fee_config_snapshot': `
    INSERT INTO order_additional_fees (id, order_id, order_no, fee_config_id, fee_name, fee_type, amount)
      VALUES (3, 1, 'N1', 1, '', '', 1), (5, 1, 'N1', NULL, '', '', 1),
        (6, 1, 'N1', NULL, '', '', 1), (8, 1, 'N1', 1, '', '', 1)`,
  '058_refund_type_split': `
    INSERT INTO member_transactions (id, member_id, type, amount)
      VALUES (1, 1, 'refund', -50), (2, 1, 'refund', 30), (3, 1, 'refund', NULL)`,
  '064_order_items_stock_deducted': `
    UPDATE order_items SET local_modified = -1, sync_status = 'synced' WHERE id = 1;
    INSERT INTO stock_adjustments
        (dish_id, dish_name, adjust_type, before_stock, adjust_amount, after_stock, reason)
      VALUES (1, '牛肉', 'sale', 5, -2.5, 2.5, '销售-订单N1')`,
}

/** What it had written before it noted which orders were placed. */
const heldOrders = `
    INSERT INTO orders (id, order_no, status, customer_no) VALUES
      (21, 'held', 'pending', NULL), (22, 'called', 'pending', 'A001'), (23, 'cooked', 'pending', ''),
      (24, 'served', 'pending', NULL), (25, 'awaited', 'pending', NULL);
    INSERT INTO order_items (id, order_id, order_no, price, quantity, kitchen_printed, serving_status)
      VALUES (21, 21, 'held', 1, 1, 0, 0), (23, 23, 'cooked', 1, 1, 1, 0),
        (24, 24, 'served', 1, 1, 0, 1), (25, 25, 'awaited', 1, 1, 0, 0);
    INSERT INTO unfinished_work (kind, key, begun_at) VALUES ('kitchen_dish', '25', '');
    UPDATE orders SET local_modified = -1, sync_status = 'synced' WHERE id > 20`

const oldStore = openConnection(':memory:')

beforeAll(() => {
  vi.stubEnv('MENSARO_CASHIER_PASSWORD', 'cashier-first')
  for (const [name, written] of Object.entries(history)) {
    runMigrationsOn(oldStore, migrationsBefore(name))
    oldStore.exec(written)
  }
  runMigrationsOn(oldStore)
  ensureTillNotes(oldStore)
  oldStore.exec(`ALTER TABLE orders DROP COLUMN was_placed; ${heldOrders}`)
  ensureTillNotes(oldStore)
})
afterAll(() => vi.unstubAllEnvs())

test.each<[what: string, sql: string, expected: SqlValue[][]]>([
  [
    'order lines keep their values, and what they took from stock as a quantity',
    'SELECT id, quantity, stock_deducted, local_modified FROM order_items WHERE id < 9',
    [
      [1, 2.5, 2.5, 0],
      [2, 1, 1, 1],
    ],
  ],
  [
    'orders get points for whole yuan, and what their refunds add up to',
    'SELECT points_earned, refunded_amount, updated_at = created_at, local_modified FROM orders WHERE id < 4',
    [
      [35, 0, 1, 1],
      [20, 3.3, 1, 1],
      [0, 10, 1, 1],
    ],
  ],
  [
    'tables are not queued for upload',
    'SELECT local_modified, sync_status FROM tables',
    [[0, 'synced']],
  ],
  [
    'discounts in tenths become fractions, also whole ones',
    'SELECT discount FROM member_levels WHERE id < 4',
    [[0.95], [0.9], [0.9]],
  ],
  [
    'members follow their level, and their balance becomes principal',
    'SELECT level, discount, balance_principal, balance_gift FROM members',
    [
      ['银卡会员', 0.9, 120, 0],
      ['普通', 0.9, 0, 0],
    ],
  ],
  [
    'only real group marks leave the column of the combo',
    'SELECT combo_id, combo_group_id FROM order_items WHERE id BETWEEN 10 AND 12',
    [
      [null, 'combo_1700'],
      ['comboX1700', null],
      [12, null],
    ],
  ],
  [
    'accounts on an initial password must change it',
    'SELECT username FROM employees WHERE must_change_password = 1',
    [['admin'], ['cashier']],
  ],
  [
    'roles get the codes of later versions',
    'SELECT permissions FROM employees ORDER BY id',
    [
      ['["all"]'],
      [
        '{"combo":["combo_create","combo_edit","combo_delete","combo_manage"],' +
          '"system":["manage_employees","manage_settings","view_logs","manage_marketing",' +
          '"manage_inventory","manage_print","manage_online_payment","manage_backup"],' +
          '"data":["view_reports","view_statistics","view_all_orders","export_data","points_exchange"],' +
          '"menus":["menu_statistics","member_delete"]}',
      ],
      ['{"data":["a","points_exchange"],"manage_reservation":true}'],
      ['{"menus":[]}'],
      [
        '["all","manage_reservation","combo_create","combo_edit","combo_delete","combo_manage",' +
          '"manage_employees","manage_settings","view_reports","view_statistics","view_all_orders",' +
          '"export_data","view_logs","manage_marketing","manage_inventory","manage_print",' +
          '"manage_online_payment","points_exchange"]',
      ],
      ['not json'],
    ],
  ],
  [
    'coupons are numbered by store, terminal and row, and vouchers become coupons',
    `SELECT coupon_no, coupon_name, discount_value FROM member_coupons`,
    [
      ['CP90071992547409930300000045', '满减', 5],
      ['CP90071992547409930300000046', '¥12.5抵扣券（充值赠送）', 12.5],
      ['CP90071992547409930300000047', '¥15抵扣券（充值赠送）', 15],
    ],
  ],
  [
    'a voucher that cannot be read stays',
    'SELECT status FROM member_gifts ORDER BY id',
    [[2], [2], [0], [1]],
  ],
  [
    'a refund without a record gets one, unless its pay method is unknown',
    `SELECT transaction_no, amount, refund_amount, refund_time, extra_data FROM payment_transactions
      WHERE transaction_no LIKE 'LEGACY-%'`,
    [
      [
        'LEGACY-N3',
        50,
        10,
        '2024-05-03 20:00:00',
        '{"source":"legacy_backfill","legacy_localtime_fixed":1}',
      ],
    ],
  ],
  [
    'payment records carry their number',
    "SELECT out_trade_no, local_modified FROM payment_transactions WHERE order_no = 'N2'",
    [
      ['RF1', 1],
      ['RF2', 1],
    ],
  ],
  [
    'only the newest shift stays open',
    "SELECT id, status, end_time = '2024-05-01 09:00:00', end_time IS NULL FROM shift_records",
    [
      [1, 'closed', null, 1],
      [4, 'closed', 1, 0],
      [7, 'closed', 0, 0],
      [9, 'open', null, 1],
    ],
  ],
  [
    'an order has each configured fee once',
    'SELECT id FROM order_additional_fees',
    [[5], [6], [8]],
  ],
  [
    'held orders that were placed before are known as such, on this till alone',
    'SELECT order_no, local_modified FROM orders WHERE was_placed = 1',
    [
      ['called', 0],
      ['cooked', 0],
      ['served', 0],
      ['awaited', 0],
    ],
  ],
  [
    'refunds of the ledger are told apart',
    'SELECT type FROM member_transactions ORDER BY id',
    [['balance_refund'], ['order_refund'], ['balance_refund']],
  ],
])('an old store: %s', (_what, sql, expected) => {
  expect(rows(oldStore, sql)).toEqual(expected)
})

test('every write to a synchronised row leaves the right mark', () => {
  const db = migratedDatabase()
  const mark = (table: string) =>
    rows(db, `SELECT local_modified, sync_status FROM ${table} WHERE id = 1`)[0]
  const dirty = [1, 'pending']
  const clean = [0, 'synced']
  db.exec("INSERT INTO tables (id, number) VALUES (1, 'A1')")
  for (const table of ['coupons', 'tables']) {
    expect(mark(table)).toEqual(dirty)
    for (const [value, status, expected] of [
      [-1, 'synced', clean],
      [0, 'synced', dirty],
      [2, 'pending', [2, 'pending']],
      [-2, 'conflict', [-2, 'conflict']],
    ] as const) {
      db.exec(`UPDATE ${table} SET local_modified = ${value}, sync_status = '${status}'`)
      expect(mark(table)).toEqual(expected)
    }
    db.exec(`UPDATE ${table} SET status = 0`)
    expect(mark(table)).toEqual(dirty)
  }

  db.exec(`UPDATE tables SET local_modified = -1, updated_at = 'old';
    UPDATE tables SET status = 1`)
  expect(rows(db, "SELECT updated_at > '2000' AND updated_at < 'old' FROM tables")).toEqual([[1]])

  db.exec(`INSERT INTO dishes (id, name, price, server_id) VALUES (1, 'x', 1, 9007199254740993);
    DELETE FROM dishes`)
  expect(rows(db, 'SELECT data_type, server_id, local_id FROM sync_tombstones')).toEqual([
    ['dish', '9007199254740993', 1],
  ])
})
