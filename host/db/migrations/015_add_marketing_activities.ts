/*
 * Creates the tables for marketing: discounts by time, reduced second portions, points exchange,
 * member days and gifts above an amount. The tables come first and their indexes after them, as an
 * index needs its table. Both use IF NOT EXISTS, so a repeated run keeps existing tables and rows,
 * but it also does not bring an existing table up to a changed definition.
 */
import type { Connection } from '@/host/db/connection'
import { logOf, reported } from './helpers'

const log = logOf('015')

/**
 * The keys serve only the log; the SQL carries its own table name, so both have to be changed
 * together. Lists such as weekdays, scope_ids and member_levels are text with the default '[]', an
 * empty JSON array. The time defaults stand in parentheses because SQLite requires that for
 * expressions, and they give local time. updated_at gets its default on insert only, so an update
 * has to set it itself. An exchange record copies the name and type of the item and the points
 * used, so later edits of the item do not alter it.
 */
const tables = {
  time_discounts: `
    CREATE TABLE IF NOT EXISTS time_discounts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      discount_rate REAL NOT NULL,
      start_date TEXT,
      end_date TEXT,
      start_time TEXT,
      end_time TEXT,
      weekdays TEXT DEFAULT '[]',
      scope_type TEXT DEFAULT 'all',
      scope_ids TEXT DEFAULT '[]',
      stackable INTEGER DEFAULT 0,
      member_only INTEGER DEFAULT 0,
      member_levels TEXT DEFAULT '[]',
      priority INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      description TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
  second_half_price: `
    CREATE TABLE IF NOT EXISTS second_half_price (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      dish_ids TEXT NOT NULL DEFAULT '[]',
      category_ids TEXT DEFAULT '[]',
      discount_rate REAL DEFAULT 0.5,
      start_date TEXT,
      end_date TEXT,
      start_time TEXT,
      end_time TEXT,
      weekdays TEXT DEFAULT '[]',
      stackable INTEGER DEFAULT 0,
      member_only INTEGER DEFAULT 0,
      priority INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      description TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
  points_exchange_items: `
    CREATE TABLE IF NOT EXISTS points_exchange_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      type TEXT NOT NULL,
      type_id INTEGER,
      image TEXT,
      points_required INTEGER NOT NULL,
      original_price REAL DEFAULT 0,
      stock INTEGER DEFAULT -1,
      exchanged_count INTEGER DEFAULT 0,
      limit_per_member INTEGER DEFAULT 0,
      limit_per_day INTEGER DEFAULT 0,
      start_date TEXT,
      end_date TEXT,
      member_levels TEXT DEFAULT '[]',
      sort_order INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      description TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
  points_exchange_records: `
    CREATE TABLE IF NOT EXISTS points_exchange_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members (id),
      item_id INTEGER NOT NULL REFERENCES points_exchange_items (id),
      item_name TEXT,
      item_type TEXT,
      points_used INTEGER NOT NULL,
      quantity INTEGER DEFAULT 1,
      status INTEGER DEFAULT 1,
      used_at TEXT,
      order_id INTEGER,
      coupon_id INTEGER,
      remark TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
  member_day_activities: `
    CREATE TABLE IF NOT EXISTS member_day_activities (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      day_type TEXT NOT NULL,
      day_value TEXT NOT NULL,
      discount_type TEXT DEFAULT 'rate',
      discount_value REAL NOT NULL,
      scope_type TEXT DEFAULT 'all',
      scope_ids TEXT DEFAULT '[]',
      member_levels TEXT DEFAULT '[]',
      stackable INTEGER DEFAULT 0,
      priority INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      description TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
  full_gift_activities: `
    CREATE TABLE IF NOT EXISTS full_gift_activities (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      condition_amount REAL NOT NULL,
      gift_type TEXT NOT NULL,
      gift_value TEXT NOT NULL,
      gift_quantity INTEGER DEFAULT 1,
      start_date TEXT,
      end_date TEXT,
      limit_per_order INTEGER DEFAULT 1,
      scope_type TEXT DEFAULT 'all',
      scope_ids TEXT DEFAULT '[]',
      stackable INTEGER DEFAULT 0,
      member_only INTEGER DEFAULT 0,
      priority INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      description TEXT,
      created_at TEXT DEFAULT (datetime('now', 'localtime')),
      updated_at TEXT DEFAULT (datetime('now', 'localtime'))
    );`,
}

export function up(db: Connection): void {
  reported(log, '迁移失败:', () => {
    log('添加营销活动相关表...')
    // Object.entries keeps the order of the map, so points_exchange_items is created before
    // points_exchange_records, which refers to it. A new table that refers to another one fits
    // best after it.
    for (const [table, definition] of Object.entries(tables)) {
      db.exec(definition)
      log(`✓ 创建 ${table} 表`)
    }
    // One exec call runs the whole list of statements. The indexes on start_date and end_date help
    // to find activities by their start, with the end date as the second column; the ones on
    // status help to pick out rows in a given state. The records are indexed by member and by item
    // as well, which also spares a full scan when a referenced member or item is deleted and
    // foreign keys are checked.
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_time_discounts_status ON time_discounts (status);
      CREATE INDEX IF NOT EXISTS idx_time_discounts_dates ON time_discounts (start_date, end_date);
      CREATE INDEX IF NOT EXISTS idx_second_half_price_status ON second_half_price (status);
      CREATE INDEX IF NOT EXISTS idx_second_half_price_dates ON second_half_price (start_date, end_date);
      CREATE INDEX IF NOT EXISTS idx_points_exchange_items_status ON points_exchange_items (status);
      CREATE INDEX IF NOT EXISTS idx_points_exchange_items_type ON points_exchange_items (type);
      CREATE INDEX IF NOT EXISTS idx_points_exchange_records_member ON points_exchange_records (member_id);
      CREATE INDEX IF NOT EXISTS idx_points_exchange_records_item ON points_exchange_records (item_id);
      CREATE INDEX IF NOT EXISTS idx_points_exchange_records_status ON points_exchange_records (status);
      CREATE INDEX IF NOT EXISTS idx_member_day_activities_status ON member_day_activities (status);
      CREATE INDEX IF NOT EXISTS idx_full_gift_activities_status ON full_gift_activities (status);
    `)
    log('✓ 创建索引')
    log('营销活动表迁移完成')
  })
}
