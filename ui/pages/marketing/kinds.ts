import type { Tone } from '@/ui/lib/format'
import type { Attribution } from '@/ui/lib/marketing/promotions'
import type { RuleKind } from '@/ui/lib/marketing/rules'

/** What each kind is called: on its tab, in titles and the log, and where one is deleted. */
export const kindNames: Record<RuleKind, { tab: string; name: string; label: string }> = {
  coupons: { tab: '优惠券', name: '优惠券', label: '优惠券' },
  recharge: { tab: '储值赠送', name: '储值赠送', label: '储值赠送规则' },
  fullreduce: { tab: '满减活动', name: '满减活动', label: '满减活动' },
  timediscount: { tab: '限时折扣', name: '限时折扣', label: '限时折扣' },
  secondhalf: { tab: '第二份半价', name: '第二份半价', label: '第二份半价活动' },
  memberday: { tab: '会员日', name: '会员日活动', label: '会员日活动' },
  fullgift: { tab: '满赠活动', name: '满赠活动', label: '满赠活动' },
}

export const promotionTags: Record<Attribution['activity_type'], { label: string; tone: Tone }> = {
  fullreduce: { label: '满减', tone: 'success' },
  timediscount: { label: '限时折扣', tone: 'danger' },
  secondhalf: { label: '第二份半价', tone: 'warning' },
  memberday: { label: '会员日', tone: 'primary' },
  fullgift: { label: '满赠', tone: 'info' },
  coupon: { label: '优惠券', tone: 'primary' },
}
