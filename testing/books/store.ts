/*
 * Opens a furnished store for a test run and gives it what the steps share: database access, dice,
 * a separate account of the money and the opening stock. The seed decides both the store's rules
 * and the rolls, so a run can be repeated as long as the steps roll in the same order. The
 * fittings go in first, then the seed's variations, and only then is the opening stock read.
 */
import { vi } from 'vitest'
import { toYuan } from '@/common/money'
import { openDiningRoom } from '@/testing/diningRoom'
import { seededRandom } from '@/testing/random'
import { Money } from './money'

/**
 * Each roll takes one number from `random`, so adding or removing a roll changes all the later
 * ones of that seed.
 */
function diceOf(random: () => number) {
  // Both ends are included, provided `random` stays below 1: `between(1, 3)` at 0.5 gives 1 +
  // floor(1.5) = 2. For an empty list, `between(0, -1)` gives 0, where `pick` finds undefined.
  const between = (least: number, most: number) => least + Math.floor(random() * (most - least + 1))
  return {
    between,
    chance: (share: number) => random() < share,
    // Rolled in whole fen, so the least is 0.01 yuan and never 0.
    yuan: (most: number) => toYuan(between(1, most * 100)),
    /** Undefined from an empty list. */
    pick: <Item>(list: readonly Item[]) => list[between(0, list.length - 1)],
  }
}

/** Odd prices and rates, so that every step has something to round. Head office's ids are text. */
const fittings = `
  INSERT INTO dishes (id, name, price, stock, stock_enabled, is_weight) VALUES
    (1, '牛肉面', 18.8, 30, 1, 0), (2, '米饭', 1.99, 0, 0, 0), (3, '啤酒', 8, 6, 1, 0),
    (4, '烤鸭', 128.55, 20, 1, 0), (9007199254740995, '清蒸鱼', 33.33, 12.345, 1, 1);
  INSERT INTO combo_packages (id, name, price, allow_marketing) VALUES (1, '双人餐', 50, 0);
  INSERT INTO combo_package_items (combo_id, dish_id, quantity) VALUES (1, 1, 2), (1, 3, 1);
  INSERT INTO tables (id, number, capacity, type, service_fee_enabled, service_fee_type, service_fee)
  VALUES (5, 'B1', 8, '包间', 1, 'fixed', 20), (6, 'B2', 8, '包间', 1, 'percentage', 7.5);
  INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to) VALUES
    ('茶位', 'per_guest', 1.5, 'dine_in'), ('服务', 'percentage', 3, 'dine_in'),
    ('打包', 'fixed', 1, 'takeout');
  INSERT INTO members (id, phone, name, level_id, points) VALUES
    (1, '13800000001', '王芳', 1, 0), (2, '13800000002', '李雷', 2, 1234),
    (9007199254740993, '13800000003', '韩梅', 4, 20000);
  INSERT INTO coupons (id, name, type, condition_amount, discount_value, stackable) VALUES
    (61, '十元券', 'cash', 30, 10, 1), (62, '五十元券', 'cash', 0, 50, 0);
  INSERT INTO member_coupons (member_id, coupon_id)
  SELECT m.id, c.id FROM members m, coupons c WHERE c.id > 60;
  INSERT INTO recharge_gifts (recharge_amount, gift_type, gift_value) VALUES
    (50, 'voucher', '{"amount":8}'), (150, 'cash', '{"amount":25.5}'), (250, 'points', '{"points":300}');
  INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount) VALUES ('满减', 100, 12);
  INSERT INTO time_discounts (name, discount_rate, start_time, end_time, scope_type, scope_ids)
  VALUES ('夜宵', 0.85, '21:00', '23:59', 'all', '[]'), ('畅饮', 0.6, '17:00', '20:59', 'dish', '[3]');
  INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids, member_levels)
  VALUES ('贵宾价', 0.7, 'dish', '[4]', '[4]');
  INSERT INTO second_half_price (name, dish_ids) VALUES ('第二份半价', '[1]');
  INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value)
  VALUES ('满赠', 200, 'dish', '{"dish_id":3}');
  UPDATE settings SET value = 'true' WHERE key = 'auto_reduce_stock'`

/**
 * A store with a little of everything that changes a price; odd seeds forbid selling short, and
 * half of them have no reduction of whole orders.
 */
export function openStore(seed: number) {
  const { db, rows, told } = openDiningRoom()
  db.exec(fittings)
  // SQLite stamps rows by the computer's own clock, and not by the one that a test sets.
  db.exec(`CREATE TRIGGER stamp_payment AFTER INSERT ON payment_transactions BEGIN
    UPDATE payment_transactions
    SET created_at = datetime(COALESCE(NEW.refund_time, NEW.pay_time), 'utc') WHERE id = NEW.id;
  END`)
  // Seeds 0 to 3 meet all four combinations: 0 and 1 keep the reductions, 2 and 3 lose them, and 1
  // and 3 forbid selling short.
  const sharesReductions = seed % 4 < 2
  if (!sharesReductions) db.exec('DELETE FROM full_reduce_activities')
  if (seed % 2) db.exec(`UPDATE settings SET value = 'forbid' WHERE key = 'stock_shortage_action'`)
  // Replaces this one call and leaves the others in place. Every caller gets the same customer
  // number.
  Object.assign(window.mensaro.db, {
    generateCustomerNo: async () => ({ success: true, data: { customerNo: 'A0001' } }),
  })
  // Order numbers end in random digits.
  vi.spyOn(Math, 'random').mockImplementation(seededRandom(-seed))

  // The dice have a generator apart from the one behind `Math.random`, so application code that
  // draws random digits does not shift the steps' choices. `sharesReductions` tells callers which
  // kind of store the seed gave.
  return {
    ...{ db, rows, told, sharesReductions },
    dice: diceOf(seededRandom(seed)),
    money: new Money(),
    openingStock: rows<{ name: string; stock: number }>(
      'SELECT name, stock FROM dishes ORDER BY id',
    ),
  }
}

export type Store = ReturnType<typeof openStore>
export type Dice = Store['dice']
