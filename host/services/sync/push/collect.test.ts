/*
 * Runs pushes from one or two tills against a test office and checks which rows go up, in what
 * form, and which of them still wait afterwards. Each test fills the till's tables with SQL,
 * pushes, and then compares the frames, the office's rows or the till's own marks. In the inserted
 * rows a local_modified of -1 stands for a row with nothing to send, while marks gives 0 for a row
 * that no longer waits. A fresh till already has an employee that is due, which is why that type
 * turns up in tests that never insert one.
 */
import { expect, test } from 'vitest'
import { openTill, tillAndOffice } from '@/testing/till'

/**
 * Both ids lie above 2^53, where a JavaScript number would be rounded, so they are written and
 * compared as text.
 */
const BIG = '1900000000000000001'
const BIGGER = '1900000000000000002'

test('an order goes once and whole when one of its lines is due', async () => {
  const { db, pushed, marks } = await tillAndOffice()
  // Neither order is due itself. Order 1 has lines that are, so it goes up with all three; order 2
  // has no lines and must stay behind.
  db.exec(`
    UPDATE employees SET server_id = 7, local_modified = -1;
    INSERT INTO orders (id, order_no, cashier_id, final_amount, local_modified)
      VALUES (1, 'A', 1, 36.5, -1), (2, 'B', 1, 5, -1);
    INSERT INTO order_items (order_id, order_no, dish_id, price, quantity, local_modified)
      VALUES (1, 'A', ${BIG}, 10, 1, -1), (1, 'A', 0, 9, 0.125, 0), (1, 'A', 0, 1, 1, 0);
    INSERT INTO order_activities (order_no, activity_type, discount_amount) VALUES ('A', 'coupon', 5)`)
  const { order } = await pushed()

  // toMatchObject compares the length of arrays, so this also proves that order 2 was not sent and
  // that no line is lacking.
  expect(order).toMatchObject([
    {
      id: 1,
      operation: 'UPSERT',
      version: 1,
      data: {
        orderNo: 'A',
        finalAmount: 36.5,
        cashierServerId: '7',
        items: [{ dishId: BIG }, { quantity: 0.125 }, { price: 1 }],
        activities: [{ activityType: 'coupon', discountAmount: 5 }],
      },
    },
  ])
  // The quotes belong to the pattern, so cashierServerId passes while a bare serverId does not. A
  // reference without a cloud id has to be absent, not null.
  expect(JSON.stringify(order)).not.toMatch(
    /"(serverId|employeeServerId|syncStatus|localModified|stockDeducted|stockRestored)"/,
  )
  // The line that was not due was marked and settled with the others, because marking goes by the
  // order and not by the single line.
  expect(marks('order_items')).toEqual([0, 0, 0])
  expect(await pushed()).toEqual({})
})

test('a backlog goes 500 at a time, the oldest first', async () => {
  const { db, pushed } = await tillAndOffice()
  // Row i is dated i minutes before 2030, so 501 is the oldest and 1 the newest. The first push
  // takes 501 down to 2 and leaves 1 for the second.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 501)
    INSERT INTO orders (id, order_no, updated_at)
    SELECT i, i, datetime('2030-01-01', -i || ' minutes') FROM n`)
  const { order } = await pushed()
  expect([order.length, order[0].id]).toEqual([500, 501])
  expect((await pushed()).order).toMatchObject([{ id: 1 }])
})

test('500 refused members hold up no other', async () => {
  const { office, db, sync, marks } = await tillAndOffice()
  // Here too the highest id is the oldest: member 501 gets 0 and member 1 gets 500. The first push
  // therefore takes 2 to 501, which are the very ids refused below.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 501)
    INSERT INTO members (id, phone, updated_at) SELECT i, i, 501 - i FROM n`)
  // All 500 failures are named, so the outcome is not in doubt and the refused ids are known one
  // by one.
  office.answer('push', {
    failCount: 500,
    conflicts: { member: Array.from({ length: 500 }, (_, index) => ({ id: index + 2 })) },
  })
  await sync.push(['member'])
  expect(marks('members').filter((mark) => mark === 0)).toEqual([])
  // The refused ones now stand behind, so this push holds member 1 and 499 of them. By age alone
  // it would pick the same 500 again and member 1 would never go.
  await sync.push(['member'])
  expect(marks('members')[0]).toBe(0)
})

test("two tills' deposits are filed apart, and one that was sent keeps its number", async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  for (const { db, sync } of [first, second]) {
    // Both tills hold the same two numbers. DEP1 is still due on each of them, while DEP2 has
    // nothing to send.
    db.exec(`INSERT INTO payment_transactions
        (transaction_no, out_trade_no, order_no, pay_method, amount, local_modified)
      VALUES ('DEP1', 'DEP1', 'RESV1', 'cash', 100, 0), ('DEP2', 'DEP2', 'RESV2', 'cash', 100, -1)`)
    await sync.push()
  }
  expect(office.rows('payment_record').map(({ data }) => data.outTradeNo)).toEqual([
    'DEP1',
    'DEP1-T2',
  ])
  // The new number is also written to the till's own row, but only in out_trade_no. DEP2 keeps its
  // number because it was not due.
  expect(second.rows('SELECT transaction_no, out_trade_no FROM payment_transactions')).toEqual([
    { transaction_no: 'DEP1', out_trade_no: 'DEP1-T2' },
    { transaction_no: 'DEP2', out_trade_no: 'DEP2' },
  ])
})

test('coupons that two tills issued before they were connected stay apart', async () => {
  const { office, ...first } = await tillAndOffice()
  const second = openTill(office)
  for (const [index, { db }] of [first, second].entries()) {
    // The phones differ, so these are two members, yet both coupons have the same local id and the
    // same number.
    db.exec(`
      INSERT INTO members (id, phone) VALUES (1, '${index}');
      INSERT INTO member_coupons (member_id, coupon_id, coupon_no) VALUES (1, 1, 'CP000000000000001')`)
  }
  // A coupon can go only after a pull has brought its member's cloud id, so the members need the
  // first round and the coupons a later one.
  for (let round = 0; round < 2; round++)
    for (const { sync } of [first, second]) await sync.syncCycle()
  // The coupon of the first till keeps its number; the second till's gets one that ends in its
  // local id, 1.
  expect(office.rows('member_coupon').map(({ data }) => data.couponNo)).toEqual([
    'CP000000000000001',
    'CP000420200000001',
  ])
})

test("a member's ledger waits until the pull has brought the member's cloud id", async () => {
  const { office, db, sync, pushed } = await tillAndOffice()
  db.exec(`
    INSERT INTO members (id, phone) VALUES (1, '13800000000');
    INSERT INTO member_transactions (id, member_id, type) VALUES (5, 1, 'recharge');
    INSERT INTO member_gifts (id, member_id, gift_type, gift_name) VALUES (6, 1, 'dish', '米饭');
    INSERT INTO member_coupons (id, member_id, coupon_id) VALUES (123, 1, 1);
    INSERT INTO points_exchange_items (id, name, type, points_required, server_id)
      VALUES (1, '伞', 'gift', 10, ${BIG});
    INSERT INTO points_exchange_records (id, member_id, item_id, points_used) VALUES (8, 1, 1, 10)`)
  // The four records that hang on the member are held back and not sent without an owner. They
  // must stay due, or the push after the pull would not find them.
  expect(Object.keys(await pushed())).toEqual(['member', 'employee'])
  await sync.pull()

  const memberServerId = office.rows('member')[0].id
  const changes = await pushed()
  // Local ids repeat from till to till, so most of these carry the device number beside them. The
  // coupon had no number and gets one that ends in its local id, 123.
  expect(changes).toMatchObject({
    member_transaction: [{ data: { memberServerId, localTransactionId: 5, deviceNo: 1 } }],
    member_gift: [{ data: { memberServerId, localGiftId: 6, deviceNo: 1 } }],
    member_coupon: [{ data: { memberServerId, couponNo: 'CP000420100000123' } }],
    points_exchange_record: [{ data: { memberServerId, localRecordId: 8, itemServerId: BIG } }],
  })
  expect(changes.points_exchange_record[0].data).not.toHaveProperty('deviceNo')
})

test('dishes go by their cloud id or their local one, as text, and with cloud addresses', async () => {
  const { db, pushed, row } = await tillAndOffice()
  // Dish 7 is known to head office, the other is not and has a local id too large for a number.
  // Only dishes/1.png has a cloud address, and the second detail_images is deliberately not JSON.
  db.exec(`
    INSERT INTO cloud_image_map (url, local_path, source_table) VALUES ('http://a/1.png', 'dishes/1.png', 'dishes');
    INSERT INTO dishes (id, name, price, category_id, server_id, image, detail_images) VALUES
      (7, '自建已同步', 1, 1, ${BIG}, 'dishes/1.png', '["dishes/1.png", "dishes/own.png"]'),
      (${BIGGER}, '自建', 1, NULL, NULL, 'dishes/own.png', 'no list')`)
  const [known, own] = (await pushed(['dish'])).dish

  // Within the list each picture is looked up by itself, so one without a cloud address keeps its
  // local path.
  expect(known).toMatchObject({
    id: BIG,
    data: {
      id: '7',
      serverId: BIG,
      categoryId: '1',
      image: 'http://a/1.png',
      detailImages: '["http://a/1.png","dishes/own.png"]',
    },
  })
  expect(Object.keys(known.data).join()).not.toMatch(/localDishId|deviceNo/)
  // Without a cloud id the frame goes by the local one, with the device number to tell tills
  // apart. A null category is still sent, and text that is no list goes up unchanged.
  expect(own).toMatchObject({
    id: BIGGER,
    data: {
      localDishId: BIGGER,
      deviceNo: 1,
      categoryId: null,
      image: 'dishes/own.png',
      detailImages: 'no list',
    },
  })
  // The cloud address is put only into what is sent; the stored row keeps its local path.
  expect(row('SELECT image FROM dishes WHERE id = 7')).toEqual({ image: 'dishes/1.png' })
})

test("a combo goes when it is this store's and head office knows all its dishes", async () => {
  const { db, pushed, marks } = await tillAndOffice()
  // Combo 1 belongs to this store, 42, and its dish has a cloud id. Combo 2 contains dish 2, which
  // has none yet; combo 3 has a cloud id but no store, and combo 4 belongs to store 43.
  db.exec(`
    INSERT INTO dishes (id, name, price, server_id) VALUES (1, '已知', 1, ${BIG}), (2, '新菜', 1, NULL);
    INSERT INTO combo_packages (id, name, price, server_id, store_id)
      VALUES (1, '本店', 1, 11, 42), (2, '含新菜', 1, NULL, NULL), (3, '总部', 1, 13, NULL), (4, '他店', 1, 14, 43);
    INSERT INTO combo_package_items (combo_id, dish_id) VALUES (1, 1), (2, 1), (2, 2)`)
  const { combo_package } = await pushed(['combo_package'])

  expect(combo_package).toMatchObject([
    { id: 1, data: { deviceNo: 1, items: [{ dishServerId: BIG }] } },
  ])
  expect(combo_package[0].data).not.toHaveProperty('storeId')
  // Combos that are held back remain due, and so do both lines of combo 2, although the first of
  // its dishes is known.
  expect(marks('combo_packages')).toEqual([0, 1, 1, 1])
  expect(marks('combo_package_items')).toEqual([0, 1, 1])
})

test('staff go without their lock-out, shifts when closed, counts with all their lines', async () => {
  const { db, pushed } = await tillAndOffice()
  // Shift 2 is still open. The stock check is not due itself and only its second line is, yet both
  // lines have to go.
  db.exec(`
    UPDATE employees SET failed_attempts = 3, server_id = ${BIG};
    INSERT INTO shift_records (id, employee_id, end_employee_id, status) VALUES (1, 1, 1, 'closed'), (2, 1, NULL, 'open');
    INSERT INTO dishes (id, name, price, server_id) VALUES (1, '米饭', 1, 9);
    INSERT INTO stock_adjustments (id, dish_id, dish_name, adjust_type, before_stock, adjust_amount, after_stock)
      VALUES (3, 1, '米饭', 'add', 0, 1, 1);
    INSERT INTO stock_checks (id, check_no, local_modified) VALUES (4, 'PD1', -1);
    INSERT INTO stock_check_items (check_id, dish_id, dish_name, system_stock, local_modified)
      VALUES (4, 1, '米饭', 1, -1), (4, 1, '米饭', 2, 0)`)
  const changes = await pushed()

  expect(changes).toMatchObject({
    employee: [{ id: 1, data: { serverId: BIG, deviceNo: 1 } }],
    shift_record: [{ data: { localShiftId: 1, employeeServerId: BIG, endEmployeeServerId: BIG } }],
    stock_adjustment: [{ data: { localAdjustmentId: 3, dishServerId: '9', deviceNo: 1 } }],
    stock_check: [
      { data: { localCheckId: 4, items: [{ dishServerId: '9' }, { systemStock: 2 }] } },
    ],
  })
  expect(Object.keys(changes.employee[0].data).join()).not.toMatch(/failedAttempts|lockedUntil/)
})

test('what a dead push left marked is sent again, and not taken for delivered', async () => {
  const { db, pushed, rows, marks } = await tillAndOffice()
  // A local_modified of 2 and the status pushing are what a push leaves behind when it ends before
  // settling.
  db.exec(`
    INSERT INTO tables (number, local_modified) VALUES ('A1', 2);
    INSERT INTO sync_tombstones (data_type, server_id, local_id, sync_status)
      VALUES ('dish', '${BIG}', 1, 'pushing'), ('dish', NULL, 2, 'pending')`)
  // Every object inherits a constructor, so a careless lookup by name would accept it as a data
  // type.
  expect(Object.keys(await pushed(['table', 'constructor']))).toEqual(['table'])
  expect(marks('tables')).toEqual([0])

  // The push of tables alone must not have settled the dish's deletion, which still has to go up
  // now.
  const changes = await pushed(['dish', 'employee'])
  // Dish was asked for first but comes last: it has no rows to send, and deletions are collected
  // after the rows of all types.
  expect(Object.keys(changes)).toEqual(['employee', 'dish'])
  expect(changes.dish).toEqual([
    { id: BIG, operation: 'DELETE', data: {}, version: null, updatedAt: expect.any(String) },
  ])
  // The deletion without a cloud id was not sent and stays in the table.
  expect(rows('SELECT local_id FROM sync_tombstones')).toEqual([{ local_id: 2 }])
})

test('a type that cannot be collected keeps no mark and holds no other back', async () => {
  const { db, sync, pushed, marks, reasons } = await tillAndOffice()
  // The missing table makes the collecting of orders fail, while the employee can still go.
  db.exec("INSERT INTO orders (order_no) VALUES ('A'); DROP TABLE order_activities")
  expect(Object.keys(await pushed())).toEqual(['employee'])
  expect(marks('orders')).toEqual([1])
  expect(reasons()).toEqual(['收集本地变更失败: no such table: order_activities'])
  expect(sync.journal.readSyncLog(1)).toMatchObject([{ status: 'partial' }])
})
