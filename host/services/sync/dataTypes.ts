/** The names under which head office and the store exchange their rows. */
export const SYNC_DATA_TYPES = {
  MASTER_DATA: [
    'dish',
    'category',
    'combo_package',
    'combo_package_item',
    'unit',
    'dish_tag',
    'dish_spec_group',
    'dish_spec_item',
    'member_level',
  ],
  MARKETING_DATA: [
    'activity',
    'coupon',
    'activity_time_discount',
    'activity_second_half',
    'activity_member_day',
    'activity_full_gift',
    'recharge_gift_rule',
    'points_exchange_item',
  ],
  MEMBER_DATA: [
    'member',
    'member_transaction',
    'member_gift',
    'points_exchange_record',
    'member_coupon',
  ],
  TRANSACTION_DATA: [
    'order',
    'payment_record',
    'order_item_refund',
    'order_item_addition',
    'order_additional_fee',
  ],
  STORE_MASTER_DATA: ['dish'],
  TABLE_DATA: ['table'],
  RESERVATION_DATA: ['reservation'],
  COMBO_DATA: ['combo_package'],
  STAFF_DATA: ['employee', 'shift_record'],
  INVENTORY_DATA: ['stock_adjustment', 'stock_check'],
} as const

/**
 * The groups are joined in the order in which they are named, and that order is the order of the
 * list. Nothing removes duplicates: MASTER_DATA together with COMBO_DATA would give combo_package
 * twice. The result holds plain strings, so a name from it has to pass isTypeOf before it can
 * index one of the table maps.
 */
const typesOf = (...groups: (keyof typeof SYNC_DATA_TYPES)[]): readonly string[] =>
  groups.flatMap((group) => SYNC_DATA_TYPES[group])

/**
 * Member levels stand in the first group and members in the third, so the levels come first.
 * Orders, tables and reservations are in none of these groups. A name in this list need not have a
 * table in TYPE_TO_TABLE_PULL: points_exchange_record has none.
 */
export const PULL_DEFAULT_TYPES = typesOf(
  'MASTER_DATA',
  'MARKETING_DATA',
  'MEMBER_DATA',
  'STAFF_DATA',
  'INVENTORY_DATA',
)

/** Members and staff go first: the rows after them refer to them. */
export const PUSH_DEFAULT_TYPES = typesOf(
  'MEMBER_DATA',
  'STAFF_DATA',
  'TRANSACTION_DATA',
  'STORE_MASTER_DATA',
  'TABLE_DATA',
  'RESERVATION_DATA',
  'COMBO_DATA',
  'INVENTORY_DATA',
)

/**
 * The table can't be worked out from the type's name: activity goes to full_reduce_activities, and
 * activity_second_half to second_half_price. A type that is also in TYPE_TO_TABLE_PUSH has the
 * same table there. additional_fee_config belongs to no group above, so the default pull does not
 * name it.
 */
export const TYPE_TO_TABLE_PULL = {
  dish: 'dishes',
  category: 'dish_categories',
  combo_package: 'combo_packages',
  combo_package_item: 'combo_package_items',
  unit: 'units',
  dish_tag: 'dish_tags',
  dish_spec_group: 'dish_spec_groups',
  dish_spec_item: 'dish_spec_items',
  member_level: 'member_levels',
  activity: 'full_reduce_activities',
  coupon: 'coupons',
  activity_time_discount: 'time_discounts',
  activity_second_half: 'second_half_price',
  activity_member_day: 'member_day_activities',
  activity_full_gift: 'full_gift_activities',
  recharge_gift_rule: 'recharge_gifts',
  points_exchange_item: 'points_exchange_items',
  member: 'members',
  member_transaction: 'member_transactions',
  member_gift: 'member_gifts',
  member_coupon: 'member_coupons',
  employee: 'employees',
  shift_record: 'shift_records',
  stock_adjustment: 'stock_adjustments',
  stock_check: 'stock_checks',
  additional_fee_config: 'additional_fee_configs',
} as const

/** In the order in which the settings list the rows that wait. */
export const TYPE_TO_TABLE_PUSH = {
  order: 'orders',
  payment_record: 'payment_transactions',
  order_item_refund: 'order_item_refunds',
  order_item_addition: 'order_item_additions',
  order_additional_fee: 'order_additional_fees',
  member: 'members',
  member_gift: 'member_gifts',
  points_exchange_record: 'points_exchange_records',
  member_coupon: 'member_coupons',
  member_transaction: 'member_transactions',
  stock_adjustment: 'stock_adjustments',
  stock_check: 'stock_checks',
  dish: 'dishes',
  table: 'tables',
  reservation: 'table_reservations',
  combo_package: 'combo_packages',
  employee: 'employees',
  shift_record: 'shift_records',
  member_level: 'member_levels',
} as const

/** The types whose conflicts a strategy settles. */
export const TYPE_TO_TABLE_CONFLICT = { member: 'members', member_gift: 'member_gifts' } as const

/**
 * Taken from the map's keys, so a new entry there widens the type by itself.
 */
export type PulledType = keyof typeof TYPE_TO_TABLE_PULL
/**
 * Wider than the default push: member_level has a table to push from, but PUSH_DEFAULT_TYPES does
 * not list it.
 */
export type PushedType = keyof typeof TYPE_TO_TABLE_PUSH

/** Names come from outside, and "constructor" is no data type. */
export const isTypeOf = <Types extends object>(map: Types, name: unknown): name is keyof Types =>
  typeof name === 'string' && Object.hasOwn(map, name)
