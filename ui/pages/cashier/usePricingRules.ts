import { computed } from 'vue'
import { sameId, type Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { dbQuery } from '@/ui/core/database'
import { useLoad } from '@/ui/core/loading'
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
import type { PricingRules } from '@/ui/lib/pricing/priceCart'

type Offers = Omit<PricingRules, 'feeConfigs'>

/** The offers of a moment; what can't be read stays as it was. */
async function readOffers(before: Offers, moment: Date): Promise<Offers> {
  const offers = { ...before }

  async function load<Name extends keyof Offers>(
    name: Name,
    read: (query: QueryRows, moment: Date) => Promise<Offers[Name]>,
    failure: string,
  ) {
    try {
      offers[name] = await read(dbQuery, moment)
    } catch (error) {
      console.error(failure, error)
    }
  }

  await Promise.all([
    load('fullReduceActivities', loadFullReduceActivities, '加载满减活动失败:'),
    load('timeDiscounts', loadTimeDiscounts, '加载限时折扣失败:'),
    load('secondHalfActivities', loadSecondHalfActivities, '加载第二份半价活动失败:'),
    load('memberDayActivities', loadMemberDayActivities, '加载会员日活动失败:'),
    load('fullGiftActivities', loadFullGiftActivities, '加载满赠活动失败:'),
    load('memberLevels', readLevels, '加载等级列表失败:'),
    load('pointsDeductionConfig', loadPointsDeductionConfig, '加载积分抵扣配置失败:'),
  ])
  return offers
}

/** What carts are priced by. Selling goes on without a promotion, but not without the fees. */
export function usePricingRules() {
  let moment: Date
  let reading: Promise<unknown>
  const offers = useLoad('', (): Promise<Offers> => readOffers(offers.data.value, moment), {
    ...noPromotions(),
    pointsDeductionConfig: { enabled: false, ratio: 100 },
  })
  const fees = useLoad('加载附加费失败：', () => readFeeConfigs(dbQuery), [])

  /** Until it ends, the rules that were read before count. */
  function readRules(asOf: Date) {
    moment = asOf
    reading = Promise.all([offers.load(), fees.load()])
  }
  readRules(new Date())

  /** Throws while the fees can't be read. */
  async function rulesKnown() {
    await reading
    if (!fees.loaded.value) fees.data.value = await readFeeConfigs(dbQuery)
  }

  /** Its gift can't be given now, and must not be promised. */
  function withdrawFullGift(id: Id | null) {
    const { fullGiftActivities, ...others } = offers.data.value
    offers.data.value = {
      ...others,
      fullGiftActivities: fullGiftActivities.filter((activity) => !sameId(activity.id, id)),
    }
  }

  const rules = computed<PricingRules>(() => ({
    ...offers.data.value,
    feeConfigs: fees.data.value,
  }))
  return { rules, rulesKnown, readRules, withdrawFullGift }
}
