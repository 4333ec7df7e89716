/*
 * Builds the SQLite schema of a restaurant till, from dishes, tables and members to orders,
 * payments, shifts, logs and settings, and then has the starting rows written. The work runs in a
 * fixed order on the one connection passed in: tables first, then indexes, then rows, because the
 * later two need the tables to exist. No transaction is opened and no error is caught here; both
 * are left to the caller, which is how the migration runner calls such a function. The tables are
 * tied together by foreign keys, while some links are plain values with no constraint.
 */
import type { Connection } from '@/host/db/connection'
import { insertDefaultRows } from './defaultRows'

/** Lays down the base schema and the rows that a store needs before anyone has set it up. */
export function up(db: Connection): void {
  // The stage messages show how far a run got: the last one printed names the stage that threw. IF
  // NOT EXISTS lets the statements pass over a table that is already there, but SQLite compares
  // just the name, so an older table with other columns stays as it is. Adding a column to the
  // text below therefore changes newly created databases alone. The runner also skips a name once
  // it is recorded, so a database that has passed this step needs a further migration to receive
  // the change.
  console.log('[Init] 开始初始化数据库...')
  // Some references point forward: table_reservations names members, and member_transactions names
  // employees, before those tables are created. SQLite accepts this because it resolves a parent
  // when rows are written, and it enforces the keys only while foreign_keys is on for the
  // connection. Deleting an order then takes its items, refunds, additions and fees along, and
  // deleting a dish takes its spec groups and, through them, their items. References without
  // CASCADE block instead: a dish used in a combo or an order line cannot be deleted.
  // payment_transactions holds order_no as plain text, so its rows outlive the order.
  db.exec(`
    CREATE TABLE IF NOT EXISTS dish_categories (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(50) NOT NULL,
      parent_id INTEGER DEFAULT 0,
      sort INTEGER DEFAULT 0,
      image VARCHAR(255),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS dishes (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      category_id INTEGER REFERENCES dish_categories (id),
      price DECIMAL(10,2) NOT NULL,
      cost_price DECIMAL(10,2),
      image VARCHAR(255),
      detail_images TEXT,
      spec_mode VARCHAR(20) DEFAULT 'none',
      stock_enabled INTEGER DEFAULT 0,
      stock INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      tags TEXT,
      time_limit TEXT,
      sort INTEGER DEFAULT 0,
      description TEXT,
      unit VARCHAR(20) DEFAULT '份',
      barcode VARCHAR(50),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS dish_spec_groups (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      dish_id INTEGER NOT NULL REFERENCES dishes (id) ON DELETE CASCADE,
      group_name VARCHAR(50) NOT NULL,
      is_required INTEGER DEFAULT 1,
      allow_multi INTEGER DEFAULT 0,
      sort INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS dish_spec_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      group_id INTEGER NOT NULL REFERENCES dish_spec_groups (id) ON DELETE CASCADE,
      item_name VARCHAR(50) NOT NULL,
      price_diff DECIMAL(10,2) DEFAULT 0,
      cost_diff DECIMAL(10,2) DEFAULT 0,
      is_default INTEGER DEFAULT 0,
      sort INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS dish_tags (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(50) NOT NULL UNIQUE,
      color VARCHAR(20) DEFAULT '#409EFF',
      sort INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS combo_packages (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      description TEXT,
      price DECIMAL(10,2) NOT NULL,
      image VARCHAR(255),
      category_id INTEGER REFERENCES dish_categories (id),
      sort INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      allow_marketing INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS combo_package_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      combo_id INTEGER NOT NULL REFERENCES combo_packages (id) ON DELETE CASCADE,
      dish_id INTEGER NOT NULL REFERENCES dishes (id),
      quantity INTEGER DEFAULT 1,
      spec_selections TEXT,
      sort INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS tables (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      number VARCHAR(20) NOT NULL UNIQUE,
      type VARCHAR(20),
      capacity INTEGER,
      shape VARCHAR(20),
      custom_icon VARCHAR(255),
      position_x INTEGER,
      position_y INTEGER,
      width INTEGER DEFAULT 120,
      height INTEGER DEFAULT 120,
      rotation INTEGER DEFAULT 0,
      color VARCHAR(20),
      status INTEGER DEFAULT 0,
      room_fee DECIMAL(10,2),
      service_fee DECIMAL(10,2),
      deposit DECIMAL(10,2),
      is_private_room INTEGER DEFAULT 0,
      min_consumption DECIMAL(10,2) DEFAULT 0,
      service_fee_type VARCHAR(20) DEFAULT 'fixed',
      service_fee_enabled INTEGER DEFAULT 0,
      waiter_id INTEGER,
      require_deposit INTEGER DEFAULT 0,
      allow_reservation INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS table_reservations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      table_id INTEGER NOT NULL REFERENCES tables (id) ON DELETE CASCADE,
      member_id INTEGER REFERENCES members (id),
      phone VARCHAR(20) NOT NULL,
      customer_name VARCHAR(50),
      people_count INTEGER,
      reservation_time DATETIME NOT NULL,
      deposit DECIMAL(10,2),
      status INTEGER DEFAULT 0,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS member_levels (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(20) NOT NULL,
      upgrade_amount DECIMAL(10,2),
      discount DECIMAL(5,2),
      privileges TEXT,
      description TEXT,
      sort INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS members (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      phone VARCHAR(20) UNIQUE NOT NULL,
      name VARCHAR(50),
      gender VARCHAR(10),
      birthday DATE,
      level VARCHAR(20) DEFAULT '普通',
      level_id INTEGER REFERENCES member_levels (id),
      balance DECIMAL(10,2) DEFAULT 0,
      points INTEGER DEFAULT 0,
      total_consume DECIMAL(10,2) DEFAULT 0,
      visit_count INTEGER DEFAULT 0,
      discount DECIMAL(5,2),
      status INTEGER DEFAULT 1,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS member_transactions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members (id) ON DELETE CASCADE,
      type VARCHAR(20) NOT NULL,
      amount DECIMAL(10,2),
      balance DECIMAL(10,2),
      points INTEGER,
      order_id INTEGER,
      employee_id INTEGER REFERENCES employees (id),
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS member_gifts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members (id),
      gift_type VARCHAR(20) NOT NULL,
      gift_name VARCHAR(100) NOT NULL,
      gift_value TEXT,
      source VARCHAR(50),
      status INTEGER DEFAULT 0,
      used_at DATETIME,
      expire_at DATETIME,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS coupons (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      type VARCHAR(20) NOT NULL,
      condition_amount DECIMAL(10,2),
      discount_value DECIMAL(10,2),
      valid_days INTEGER,
      stackable INTEGER DEFAULT 0,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS member_coupons (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members (id) ON DELETE CASCADE,
      coupon_id INTEGER NOT NULL REFERENCES coupons (id) ON DELETE CASCADE,
      status INTEGER DEFAULT 0,
      expire_at DATETIME,
      used_at DATETIME,
      order_id INTEGER,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS recharge_gifts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      recharge_amount DECIMAL(10,2) NOT NULL,
      gift_type VARCHAR(20) NOT NULL,
      gift_value TEXT,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS full_reduce_activities (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      condition_amount DECIMAL(10,2) NOT NULL,
      reduce_amount DECIMAL(10,2) NOT NULL,
      dish_ids TEXT,
      stackable INTEGER DEFAULT 0,
      start_time DATETIME,
      end_time DATETIME,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS employees (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      username VARCHAR(50) UNIQUE NOT NULL,
      password VARCHAR(255) NOT NULL,
      name VARCHAR(50),
      role VARCHAR(20),
      permissions TEXT,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS orders (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_no VARCHAR(50) UNIQUE NOT NULL,
      table_id INTEGER REFERENCES tables (id),
      member_id INTEGER REFERENCES members (id),
      customer_no VARCHAR(20),
      guest_count INTEGER DEFAULT 1,
      original_amount DECIMAL(10,2),
      discount_amount DECIMAL(10,2) DEFAULT 0,
      discount_rate DECIMAL(3,2) DEFAULT 1.0,
      service_fee DECIMAL(10,2) DEFAULT 0,
      wipe_zero_amount DECIMAL(10,2) DEFAULT 0,
      final_amount DECIMAL(10,2),
      received_amount DECIMAL(10,2) DEFAULT 0,
      change_amount DECIMAL(10,2) DEFAULT 0,
      pay_method VARCHAR(50),
      status INTEGER DEFAULT 0,
      is_suspended INTEGER DEFAULT 0,
      employee_id INTEGER REFERENCES employees (id),
      cashier_id INTEGER REFERENCES employees (id),
      operator_id INTEGER REFERENCES employees (id),
      remark TEXT,
      order_time DATETIME,
      pay_time DATETIME,
      refund_time DATETIME,
      refund_operator VARCHAR(50),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      completed_at DATETIME
    );

    CREATE TABLE IF NOT EXISTS order_items (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_id INTEGER NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
      order_no VARCHAR(50),
      dish_id INTEGER NOT NULL REFERENCES dishes (id),
      dish_name VARCHAR(100),
      spec_id INTEGER,
      spec_name VARCHAR(50),
      spec_selections TEXT,
      price DECIMAL(10,2) NOT NULL,
      quantity INTEGER NOT NULL,
      discount DECIMAL(5,2),
      subtotal DECIMAL(10,2),
      is_gift INTEGER DEFAULT 0,
      is_temp INTEGER DEFAULT 0,
      combo_id INTEGER,
      combo_name VARCHAR(100),
      combo_allow_marketing INTEGER DEFAULT NULL,
      status INTEGER DEFAULT 0,
      serving_status INTEGER DEFAULT 0,
      refund_reason VARCHAR(200),
      refund_time DATETIME,
      refund_operator VARCHAR(50),
      is_added INTEGER DEFAULT 0,
      kitchen_printed INTEGER DEFAULT 0,
      kitchen_printed_at DATETIME,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS order_item_refunds (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_id INTEGER NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
      order_item_id INTEGER,
      dish_name VARCHAR(100) NOT NULL,
      quantity INTEGER NOT NULL,
      refund_amount DECIMAL(10,2) NOT NULL,
      cost_amount DECIMAL(10,2) DEFAULT 0,
      cost_price DECIMAL(10,2) DEFAULT 0,
      refund_reason VARCHAR(200),
      is_served INTEGER DEFAULT 0,
      operator VARCHAR(50),
      refund_time DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS order_item_additions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_id INTEGER NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
      dish_id INTEGER,
      dish_name VARCHAR(100) NOT NULL,
      spec_name VARCHAR(50),
      quantity INTEGER NOT NULL,
      price DECIMAL(10,2) NOT NULL,
      operator VARCHAR(50),
      add_time DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS payment_transactions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      transaction_no VARCHAR(64) NOT NULL UNIQUE,
      order_no VARCHAR(32) NOT NULL,
      pay_method VARCHAR(20) NOT NULL,
      trade_type VARCHAR(20),
      amount DECIMAL(10,2) NOT NULL,
      out_trade_no VARCHAR(64),
      trade_no VARCHAR(64),
      qrcode_url TEXT,
      status VARCHAR(20) DEFAULT 'pending',
      pay_time DATETIME,
      refund_amount DECIMAL(10,2) DEFAULT 0,
      refund_no VARCHAR(64),
      refund_time DATETIME,
      payer_info TEXT,
      extra_data TEXT,
      error_msg TEXT,
      operator_id INTEGER,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS additional_fee_configs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(50) NOT NULL,
      fee_type VARCHAR(20) NOT NULL,
      amount DECIMAL(10,2) NOT NULL,
      enabled INTEGER DEFAULT 1,
      apply_to VARCHAR(20) DEFAULT 'all',
      description TEXT,
      sort INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS order_additional_fees (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      order_id INTEGER NOT NULL REFERENCES orders (id) ON DELETE CASCADE,
      fee_config_id INTEGER,
      fee_name VARCHAR(50) NOT NULL,
      fee_type VARCHAR(20) NOT NULL,
      amount DECIMAL(10,2) NOT NULL,
      base_amount DECIMAL(10,2),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS shifts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      shift_no VARCHAR(50) UNIQUE NOT NULL,
      employee_id INTEGER NOT NULL REFERENCES employees (id),
      start_time DATETIME NOT NULL,
      end_time DATETIME,
      status VARCHAR(20) DEFAULT 'active',
      actual_cash DECIMAL(10,2) DEFAULT 0,
      cash_difference DECIMAL(10,2) DEFAULT 0,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS shift_records (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      employee_id INTEGER NOT NULL REFERENCES employees (id),
      shift_type VARCHAR(20),
      cash_amount DECIMAL(10,2),
      total_amount DECIMAL(10,2),
      order_count INTEGER,
      stats_data TEXT,
      remark TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS operation_logs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      employee_id INTEGER REFERENCES employees (id),
      type VARCHAR(20),
      module VARCHAR(50),
      action VARCHAR(50),
      content TEXT,
      details TEXT,
      ip VARCHAR(50),
      ip_address VARCHAR(50),
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS notifications (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      type TEXT NOT NULL,
      title TEXT NOT NULL,
      content TEXT NOT NULL,
      extra_data TEXT,
      is_read INTEGER DEFAULT 0,
      created_at TEXT NOT NULL,
      read_at TEXT
    );

    CREATE TABLE IF NOT EXISTS settings (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      key VARCHAR(100) UNIQUE NOT NULL,
      value TEXT,
      type VARCHAR(20),
      description VARCHAR(255),
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS print_templates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(50) NOT NULL,
      type VARCHAR(20) NOT NULL,
      template_data TEXT,
      is_default INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS printers (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(100) NOT NULL,
      type VARCHAR(20),
      device_name VARCHAR(255),
      config TEXT,
      connection_type VARCHAR(20) DEFAULT 'usb',
      connection_config TEXT,
      print_mode VARCHAR(20) DEFAULT 'html',
      escpos_config TEXT,
      status INTEGER DEFAULT 1,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );

    CREATE TABLE IF NOT EXISTS units (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name VARCHAR(20) NOT NULL UNIQUE,
      sort INTEGER DEFAULT 0,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
  `)

  // Indexes come after the tables because CREATE INDEX fails on a table or column that does not
  // exist. This is also where an older table kept by IF NOT EXISTS would show up: if it lacks a
  // column named below, the statement throws, up ends before the default rows, and the runner logs
  // the migration's name and rethrows. As with tables, an existing index is matched by name alone,
  // and index names are shared across the whole database, so a new index needs a name no other
  // table uses, and changed columns need a drop first.
  console.log('[Init] 开始创建索引...')
  // A composite index also serves filters on its leading columns, which is why order_items has no
  // index on order_id alone: (order_id, status) covers it. For dishes, category_id = 3 AND status
  // = 1 ORDER BY sort can be read straight from (category_id, status, sort) without a sort step,
  // while a filter on status by itself does not start at the first column and has its own index.
  // Columns declared UNIQUE, such as orders.order_no and members.phone, are indexed by SQLite
  // already. Foreign key columns are not, so without indexes like the one on
  // dish_spec_items.group_id a cascading delete would scan the child table.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_dishes_status ON dishes (status);
    CREATE INDEX IF NOT EXISTS idx_dishes_sort ON dishes (sort);
    CREATE INDEX IF NOT EXISTS idx_dishes_category_status_sort ON dishes (category_id, status, sort);
    CREATE INDEX IF NOT EXISTS idx_spec_groups_dish_id ON dish_spec_groups (dish_id);
    CREATE INDEX IF NOT EXISTS idx_spec_items_group_id ON dish_spec_items (group_id);
    CREATE INDEX IF NOT EXISTS idx_dish_tags_status ON dish_tags (status);
    CREATE INDEX IF NOT EXISTS idx_combo_category ON combo_packages (category_id);
    CREATE INDEX IF NOT EXISTS idx_combo_items_combo ON combo_package_items (combo_id);
    CREATE INDEX IF NOT EXISTS idx_combo_items_dish ON combo_package_items (dish_id);
    CREATE INDEX IF NOT EXISTS idx_tables_status ON tables (status);
    CREATE INDEX IF NOT EXISTS idx_tables_type ON tables (type);
    CREATE INDEX IF NOT EXISTS idx_tables_status_type ON tables (status, type);
    CREATE INDEX IF NOT EXISTS idx_reservations_table_id ON table_reservations (table_id);
    CREATE INDEX IF NOT EXISTS idx_reservations_member_id ON table_reservations (member_id);
    CREATE INDEX IF NOT EXISTS idx_reservations_time ON table_reservations (reservation_time);
    CREATE INDEX IF NOT EXISTS idx_reservations_status ON table_reservations (status);
    CREATE INDEX IF NOT EXISTS idx_reservations_phone ON table_reservations (phone);
    CREATE INDEX IF NOT EXISTS idx_reservations_table_time ON table_reservations (table_id, reservation_time);
    CREATE INDEX IF NOT EXISTS idx_members_level ON members (level);
    CREATE INDEX IF NOT EXISTS idx_members_status ON members (status);
    CREATE INDEX IF NOT EXISTS idx_members_created_at ON members (created_at);
    CREATE INDEX IF NOT EXISTS idx_members_total_consume ON members (total_consume);
    CREATE INDEX IF NOT EXISTS idx_members_points ON members (points);
    CREATE INDEX IF NOT EXISTS idx_members_status_level ON members (status, level);
    CREATE INDEX IF NOT EXISTS idx_member_transactions_member_id ON member_transactions (member_id);
    CREATE INDEX IF NOT EXISTS idx_member_transactions_type ON member_transactions (type);
    CREATE INDEX IF NOT EXISTS idx_member_transactions_created_at ON member_transactions (created_at);
    CREATE INDEX IF NOT EXISTS idx_member_transactions_member_created ON member_transactions (member_id, created_at);
    CREATE INDEX IF NOT EXISTS idx_member_coupons_member_id ON member_coupons (member_id);
    CREATE INDEX IF NOT EXISTS idx_member_coupons_coupon_id ON member_coupons (coupon_id);
    CREATE INDEX IF NOT EXISTS idx_member_coupons_status ON member_coupons (status);
    CREATE INDEX IF NOT EXISTS idx_member_coupons_expire_at ON member_coupons (expire_at);
    CREATE INDEX IF NOT EXISTS idx_member_coupons_member_status ON member_coupons (member_id, status);
    CREATE INDEX IF NOT EXISTS idx_employees_role ON employees (role);
    CREATE INDEX IF NOT EXISTS idx_employees_status ON employees (status);
    CREATE INDEX IF NOT EXISTS idx_employees_status_role ON employees (status, role);
    CREATE INDEX IF NOT EXISTS idx_orders_created_at ON orders (created_at);
    CREATE INDEX IF NOT EXISTS idx_orders_table_id ON orders (table_id);
    CREATE INDEX IF NOT EXISTS idx_orders_member_id ON orders (member_id);
    CREATE INDEX IF NOT EXISTS idx_orders_employee_id ON orders (employee_id);
    CREATE INDEX IF NOT EXISTS idx_orders_completed_at ON orders (completed_at);
    CREATE INDEX IF NOT EXISTS idx_orders_status_created ON orders (status, created_at);
    CREATE INDEX IF NOT EXISTS idx_orders_customer_no ON orders (customer_no);
    CREATE INDEX IF NOT EXISTS idx_order_items_status ON order_items (status);
    CREATE INDEX IF NOT EXISTS idx_order_items_created_at ON order_items (created_at);
    CREATE INDEX IF NOT EXISTS idx_order_items_order_status ON order_items (order_id, status);
    CREATE INDEX IF NOT EXISTS idx_order_items_dish_created ON order_items (dish_id, created_at);
    CREATE INDEX IF NOT EXISTS idx_refunds_order_id ON order_item_refunds (order_id);
    CREATE INDEX IF NOT EXISTS idx_refunds_dish_name ON order_item_refunds (dish_name);
    CREATE INDEX IF NOT EXISTS idx_refunds_refund_time ON order_item_refunds (refund_time);
    CREATE INDEX IF NOT EXISTS idx_refunds_dish_name_refund_time ON order_item_refunds (dish_name, refund_time);
    CREATE INDEX IF NOT EXISTS idx_additions_order_id ON order_item_additions (order_id);
    CREATE INDEX IF NOT EXISTS idx_additions_dish_name ON order_item_additions (dish_name);
    CREATE INDEX IF NOT EXISTS idx_additions_add_time ON order_item_additions (add_time);
    CREATE INDEX IF NOT EXISTS idx_additions_dish_id ON order_item_additions (dish_id);
    CREATE INDEX IF NOT EXISTS idx_additions_dish_time ON order_item_additions (dish_id, add_time);
    CREATE INDEX IF NOT EXISTS idx_payment_order_no ON payment_transactions (order_no);
    CREATE INDEX IF NOT EXISTS idx_payment_status ON payment_transactions (status);
    CREATE INDEX IF NOT EXISTS idx_payment_method ON payment_transactions (pay_method);
    CREATE INDEX IF NOT EXISTS idx_payment_created ON payment_transactions (created_at);
    CREATE INDEX IF NOT EXISTS idx_payment_trade_no ON payment_transactions (trade_no);
    CREATE INDEX IF NOT EXISTS idx_order_fees_order ON order_additional_fees (order_id);
    CREATE INDEX IF NOT EXISTS idx_shift_records_employee_id ON shift_records (employee_id);
    CREATE INDEX IF NOT EXISTS idx_shift_records_shift_type ON shift_records (shift_type);
    CREATE INDEX IF NOT EXISTS idx_shift_records_created_at ON shift_records (created_at);
    CREATE INDEX IF NOT EXISTS idx_shift_records_employee_created ON shift_records (employee_id, created_at);
    CREATE INDEX IF NOT EXISTS idx_operation_logs_module ON operation_logs (module);
    CREATE INDEX IF NOT EXISTS idx_operation_logs_action ON operation_logs (action);
    CREATE INDEX IF NOT EXISTS idx_operation_logs_employee_id ON operation_logs (employee_id);
    CREATE INDEX IF NOT EXISTS idx_operation_logs_created_at ON operation_logs (created_at);
    CREATE INDEX IF NOT EXISTS idx_operation_logs_module_created ON operation_logs (module, created_at);
    CREATE INDEX IF NOT EXISTS idx_notifications_is_read ON notifications (is_read);
    CREATE INDEX IF NOT EXISTS idx_notifications_created_at ON notifications (created_at);
    CREATE INDEX IF NOT EXISTS idx_notifications_type ON notifications (type);
  `)

  // Rows inserted from here on take the column defaults above where a column is left out; passing
  // NULL explicitly stores NULL in a column that lacks NOT NULL, not the default.
  // CURRENT_TIMESTAMP is UTC, so a row added at 08:30 in a UTC+8 zone is stamped 00:30. updated_at
  // gets its default on insert, and no trigger here refreshes it, so an UPDATE has to set it.
  // notifications.created_at has no default and must be supplied. SQLite does not enforce declared
  // lengths or scales: 12.345 put in a DECIMAL(10,2) column stays 12.345, so rounding is up to the
  // writer.
  console.log('[Init] 开始插入默认数据...')
  // The same connection is handed on, so these inserts belong to whatever transaction the caller
  // has open, and an exception here leaves up before the name is recorded. Nothing is awaited,
  // neither here nor where the runner calls up, so the work has to finish synchronously: a promise
  // would settle after up had returned, and its rejection would bypass the runner's catch. The
  // columns used there must match the tables created above, and UNIQUE columns such as
  // settings.key, units.name and employees.username reject a second plain insert of the same
  // value.
  insertDefaultRows(db)
  // Reached only when the insert call has returned without throwing; after a failure the log stops
  // at the message that announces the default data.
  console.log('[Init] 默认数据插入完成')
  // Under the runner this prints before the migration's name is inserted into the migrations
  // table, so it reports that up has got through its steps, not that they are recorded. If that
  // insert fails, this line still stands in the log, followed by the runner's failure message. To
  // learn whether a database has passed this step, look in the migrations table rather than at
  // this output.
  console.log('[Init] 数据库初始化完成！')
}
