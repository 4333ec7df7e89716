const names = new Map([
  ['dish', '菜品'],
  ['category', '菜品分类'],
  ['unit', '单位'],
  ['dish_tag', '菜品标签'],
  ['dish_spec_group', '规格组'],
  ['dish_spec_item', '规格'],
  ['combo_package', '套餐'],
  ['combo_package_item', '套餐菜品'],
  ['activity', '满减活动'],
  ['activity_time_discount', '限时折扣'],
  ['activity_second_half', '第二份半价'],
  ['activity_member_day', '会员日活动'],
  ['activity_full_gift', '满赠活动'],
  ['coupon', '优惠券'],
  ['recharge_gift_rule', '储值赠送'],
  ['points_exchange_item', '积分兑换商品'],
  ['additional_fee_config', '附加费配置'],
  ['order', '订单'],
  ['payment_record', '支付流水'],
  ['order_item_refund', '退菜记录'],
  ['order_item_addition', '加菜记录'],
  ['order_additional_fee', '附加费'],
  ['member', '会员'],
  ['member_level', '会员等级'],
  ['member_gift', '会员赠品'],
  ['points_exchange_record', '积分兑换'],
  ['member_coupon', '会员券'],
  ['member_transaction', '会员流水'],
  ['stock_adjustment', '库存调整'],
  ['stock_check', '盘点单'],
  ['table', '桌台'],
  ['reservation', '预订'],
  ['employee', '员工'],
  ['shift_record', '交班记录'],
])

/** What staff call the rows that the store and head office exchange under this name. */
export const dataTypeName = (type: string): string => names.get(type) ?? type

/** The progress of a pull names types as head office does. */
export const plainProgress = (message: string): string =>
  message.replace(/^应用 (\w+)/, (_, type: string) => `应用 ${dataTypeName(type)}`)
