import { computed } from 'vue'
import { sameId, type Id } from '@/common/id'
import { dbQuery } from '@/ui/core/database'
import { useHostEvent } from '@/ui/core/events'
import { useLoad } from '@/ui/core/loading'
import { loadPointsDeductionConfig, noPromotions } from '@/ui/lib/marketing/promotions'
import { readFeeConfigs } from '@/ui/lib/orders/fees'
import type { PricingRules } from '@/ui/lib/pricing/priceCart'
import { promotionReaders, readSeatedTables, type Readers } from '@/ui/lib/pricing/pricingRules'

type Offers = Omit<PricingRules, 'feeConfigs' | 'seatedTables'>

const offerReaders: Readers<Offers> = {
  ...promotionReaders,
  pointsDeductionConfig: loadPointsDeductionConfig,
}

const failures: Record<keyof Offers, string> = {
  fullReduceActivities: '加载满减活动失败:',
  timeDiscounts: '加载限时折扣失败:',
  secondHalfActivities: '加载第二份半价活动失败:',
  memberDayActivities: '加载会员日活动失败:',
  fullGiftActivities: '加载满赠活动失败:',
  memberLevels: '加载等级列表失败:',
  pointsDeductionConfig: '加载积分抵扣配置失败:',
}

/** The offers of a moment; what can't be read stays as it was. */
async function readOffers(before: Offers, moment: Date): Promise<Offers> {
  const offers = { ...before }
  await Promise.all(
    Object.entries(offerReaders).map(async ([name, read]) => {
      try {
        Object.assign(offers, { [name]: await read(dbQuery, moment) })
      } catch (error) {
        console.error(failures[name as keyof Offers], error)
      }
    }),
  )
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
  const seated = useLoad('加载桌台订单失败：', () => readSeatedTables(dbQuery), [])
  useHostEvent('table:changed', () => void seated.load())

  /** Until it ends, the rules that were read before count. */
  function readRules(asOf: Date) {
    moment = asOf
    reading = Promise.all([offers.load(), fees.load(), seated.load()])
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
    seatedTables: seated.data.value,
  }))
  return { rules, rulesKnown, readRules, withdrawFullGift }
}
