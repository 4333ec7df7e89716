import { computed, shallowReactive } from 'vue'
import type { QueryRows } from '@/common/sql'
import { dbQuery } from '@/ui/core/database'
import { useLoad } from '@/ui/core/loading'
import type { PricingRules } from '@/ui/lib/cart/pricing'
import {
  loadFullGiftActivities,
  loadFullReduceActivities,
  loadMemberDayActivities,
  loadPointsDeductionConfig,
  loadSecondHalfActivities,
  loadTimeDiscounts,
  noPromotions,
} from '@/ui/lib/marketing/promotions'
import { readLevels } from '@/ui/lib/members/levels'
import { readFeeConfigs } from '@/ui/lib/orders/fees'

type Offers = Omit<PricingRules, 'feeConfigs'>

/** What carts are priced by. Selling goes on without a promotion, but not without the fees. */
export function usePricingRules() {
  const offers = shallowReactive<Offers>({
    ...noPromotions(),
    pointsDeductionConfig: { enabled: false, ratio: 100 },
  })
  const fees = useLoad('加载附加费失败：', () => readFeeConfigs(dbQuery), [])

  async function loadOffer<Name extends keyof Offers>(
    name: Name,
    read: (query: QueryRows) => Promise<Offers[Name]>,
    failure: string,
  ) {
    try {
      offers[name] = await read(dbQuery)
    } catch (error) {
      console.error(failure, error)
    }
  }

  const loaded = Promise.all([
    loadOffer('fullReduceActivities', loadFullReduceActivities, '加载满减活动失败:'),
    loadOffer('timeDiscounts', loadTimeDiscounts, '加载限时折扣失败:'),
    loadOffer('secondHalfActivities', loadSecondHalfActivities, '加载第二份半价活动失败:'),
    loadOffer('memberDayActivities', loadMemberDayActivities, '加载会员日活动失败:'),
    loadOffer('fullGiftActivities', loadFullGiftActivities, '加载满赠活动失败:'),
    loadOffer('memberLevels', readLevels, '加载等级列表失败:'),
    loadOffer('pointsDeductionConfig', loadPointsDeductionConfig, '加载积分抵扣配置失败:'),
    fees.load(),
  ])

  /** Throws while the fees can't be read. */
  async function rulesKnown() {
    await loaded
    if (!fees.loaded.value) fees.data.value = await readFeeConfigs(dbQuery)
  }

  const rules = computed<PricingRules>(() => ({ ...offers, feeConfigs: fees.data.value }))
  return { rules, rulesKnown, reloadFees: fees.load }
}
