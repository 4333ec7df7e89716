import { ElMessage } from 'element-plus'
import { computed, nextTick, reactive, shallowReactive, shallowRef, toRaw, watch } from 'vue'
import { sameId, type Id } from '@/common/id'
import { formatAmount, yuanText } from '@/common/money'
import { localNow } from '@/common/time'
import { fail, failWithError, leaveToStaff, refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbRun } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { useHostEvent } from '@/ui/core/events'
import { generateOrderNo } from '@/ui/core/orderNo'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { canFreeOrder, canTakeOffDish, hasPermission } from '@/ui/core/staff/permissions'
import {
  asNewLine,
  beginNextOrder,
  emptyCart,
  endWithLastDish,
  isLeftOver,
  leaveTable,
  partyOf,
  type CartState,
  type ResumedOrder,
} from '@/ui/lib/cart/cart'
import {
  canRedo,
  canUndo,
  joinGiftStep,
  keepServed,
  newHistory,
  presentStep,
  recordLines,
  redoLines,
  undoLines,
} from '@/ui/lib/cart/cartHistory'
import * as operations from '@/ui/lib/cart/cartOperations'
import { comboLines, readComboItems, refuseCombo } from '@/ui/lib/cart/comboLines'
import { followFreeOrder, setFreeOrder } from '@/ui/lib/cart/freeOrder'
import { applyFullGiftLine, openFullGifts } from '@/ui/lib/cart/fullGift'
import { holdsChanges } from '@/ui/lib/cart/orderFace'
import { isPartySeated, readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import { packCart, packedIn, savedCartKey, unpackCart } from '@/ui/lib/cart/savedCart'
import { resumeOrder } from '@/ui/lib/cart/storedCart'
import { fullGiftQuantity } from '@/ui/lib/marketing/promotionMatches'
import { loadMemberCoupons, type MemberCoupon } from '@/ui/lib/marketing/promotions'
import { rereadAccount } from '@/ui/lib/members/members'
import type { Combo, Dish } from '@/ui/lib/menu/dishes'
import type { SpecData } from '@/ui/lib/menu/specs'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import {
  computeCouponBlockReasons,
  meetsCouponThreshold,
  priceCart,
} from '@/ui/lib/pricing/priceCart'
import { beginningOf } from '@/ui/lib/pricing/pricedCart'
import { dishText } from '@/ui/lib/printing/kitchenTicket'
import { loadCashierSettings } from '@/ui/lib/settings/cashierSettings'
import { readOrder, serveLineStatement, servingState } from '@/ui/lib/tables/tableOrders'
import { usePricingRules } from './usePricingRules'

const orderStates: Record<string, string> = {
  pending: '未结账',
  confirmed: '未结账',
  completed: '已结账',
}

/**
 * The cashier's cart with its live price. `tellEdited` hears of each change of the lines by hand, and
 * `findShortage` says why there is no more of a dish.
 */
export function useCart(
  tellEdited: () => void = () => {},
  findShortage: (line: CartLine, more: number) => string | undefined = () => undefined,
) {
  const cart: CartState = reactive(emptyCart())
  const { rules, rulesKnown, readRules, withdrawFullGift } = usePricingRules()
  const memberCoupons = shallowRef<MemberCoupon[]>([])
  const history = shallowReactive(newHistory())

  function onEdited() {
    if (followFreeOrder(cart)) {
      refuse('新加的菜品不在免单内，照常收费。如需一并免单，请重新点“免单”')
    }
    tellEdited()
  }

  const price = computed(() => {
    const fullGiftActivities = openFullGifts(cart, rules.value.fullGiftActivities)
    return priceCart(cart, { ...rules.value, fullGiftActivities })
  })
  /** Asks the price once for all coupons of the same terms: a member may have dozens. */
  function couponCheck() {
    const answers = new Map<string, boolean>()
    return (coupon: MemberCoupon) => {
      const terms = JSON.stringify([coupon.type, coupon.discount_value, coupon.stackable])
      const priced = () => priceCart({ ...toRaw(cart), selectedCoupon: coupon }, rules.value)
      const lowers = answers.get(terms) ?? !priced().isCouponIdle
      answers.set(terms, lowers)
      return lowers
    }
  }
  const couponBlockReasons = computed(() =>
    computeCouponBlockReasons({
      lowersPrice: couponCheck(),
      coupons: memberCoupons.value,
      eligibleAmount: price.value.marketingEligibleAmount,
      matchedFullReduce: price.value.matchedFullReduce,
      fullReduceTotalAmount: price.value.fullReduceTotalAmount,
      orderDiscountRate: cart.discountRate,
    }),
  )

  watch(
    cart,
    () => {
      if (isLeftOver(cart)) {
        // Or today's order would have yesterday's promotions, and lie in yesterday's books.
        cart.orderTime = localNow()
        readRules(beginningOf(cart))
      }
      const plain = toRaw(cart)
      recordLines(history, plain.cartItems)
      try {
        localStorage.setItem(savedCartKey, packCart(plain, window.mensaro.process.startedAt))
      } catch {
        // A full storage only costs the copy.
      }
    },
    { deep: true },
  )

  watch([() => cart.cartItems.length > 0, () => cart.resumedOrderNo], ([hasLines]) => {
    if (!hasLines) return endWithLastDish(cart)
    cart.newOrderNo ??= generateOrderNo()
    cart.orderTime ??= localNow()
    // The till stays on this page all day, while promotions begin and end, and fees change.
    readRules(beginningOf(cart))
  })

  watch(
    () => cart.currentMember,
    async (member) => {
      memberCoupons.value = []
      if (!member) return
      try {
        const coupons = await loadMemberCoupons(dbQuery, member.id)
        if (cart.currentMember === member) memberCoupons.value = coupons
      } catch (error) {
        console.error('加载会员优惠券失败:', error)
      }
    },
  )

  /** Why the chosen coupon would be used up for nothing. */
  const couponFault = computed(() => {
    const coupon = cart.selectedCoupon
    if (!coupon || !cart.cartItems.length) return ''
    if (!meetsCouponThreshold(coupon, price.value.originalAmount)) {
      return `未满${coupon.condition_amount}元`
    }
    return cart.isFreeOrder || price.value.isCouponIdle ? '用券不再减免' : ''
  })
  function dropIdleCoupon() {
    if (!couponFault.value) return
    ElMessage.warning(
      `${couponFault.value}，已取消优惠券「${cart.selectedCoupon?.name || '优惠券'}」`,
    )
    cart.selectedCoupon = null
  }
  // Under the promotions of the cart before, it may only seem to take nothing off.
  watch(couponFault, (fault) => fault && rulesKnown().then(dropIdleCoupon, () => {}))

  const matchedGift = () => {
    const activity = price.value.matchedFullGift
    return (
      activity && {
        activity,
        quantity: fullGiftQuantity(activity, price.value.marketingEligibleAmount),
      }
    )
  }
  async function giveFullGift(): Promise<void> {
    try {
      const step = presentStep(history)
      const { given, missing } = await applyFullGiftLine(dbQuery, cart, matchedGift)
      await nextTick()
      // Else the guests' display keeps what it shows, which may be the payment of a moment ago.
      if (presentStep(history) !== step) {
        joinGiftStep(history)
        onEdited()
      }
      if (given) succeed(given)
      if (missing) {
        refuse(missing)
        withdrawFullGift(cart.fullGiftId)
        // It may have hidden a smaller one.
        return giveFullGift()
      }
    } catch (error) {
      console.error('读取满赠菜品失败:', error)
    }
  }
  let giftGiven: Promise<void> | undefined
  // Another order in the cart's place may have earned the same one. None is earned before the
  // promotions are read, and a cart that is restored would lose the one that it has.
  watch(
    [
      () => matchedGift()?.activity.id,
      () => matchedGift()?.quantity,
      () => matchedGift() && cart.resumedFace,
    ],
    () => (giftGiven = rulesKnown().then(giveFullGift, giveFullGift)),
  )

  /** Awaited before the cart is stored: an edit of a moment ago may still win or lose a gift. */
  async function settled() {
    // The first dish of a moment ago has them read only then.
    await nextTick()
    await rulesKnown()
    await nextTick()
    await giftGiven
    dropIdleCoupon()
  }

  function addDishToCart({ dish, specData }: { dish: Dish; specData?: SpecData }) {
    operations.addDish(cart, dish, specData ?? null)
    onEdited()
  }

  async function addComboToCart(combo: Combo) {
    const read = await Promise.all([
      readComboItems(dbQuery, combo.id),
      loadCashierSettings(dbQuery),
    ]).catch((error) => failWithError('添加套餐失败：', error))
    if (!read) return
    const [items, settings] = read
    // A second tap while the dishes were being read must not sell the combo twice.
    if (cart.cartItems.length) return
    const refusal = refuseCombo(items, settings.stock)
    if (refusal) return refuse(refusal)
    cart.cartItems.push(...comboLines(combo, items, `combo_${Date.now()}`))
    succeed(`已添加套餐：${combo.name}`)
    onEdited()
  }

  function addTempDish(dish: Pick<CartLine, 'name' | 'price' | 'quantity' | 'remark'>) {
    operations.addTempDish(cart, dish)
    onEdited()
  }

  function setLineQuantity(index: number, quantity: number) {
    const line = cart.cartItems[index]
    const more = quantity - line.quantity
    const refusal =
      (more > 0 && findShortage(line, more)) ||
      operations.setQuantity(cart, line, quantity, {
        takeOff: canTakeOffDish,
        give: hasPermission('gift_dish'),
      })
    if (refusal) return refuse(refusal)
    onEdited()
    return true
  }

  const increaseLineQuantity = (index: number) =>
    setLineQuantity(index, cart.cartItems[index].quantity + 1)

  async function decreaseLineQuantity(tapped: number) {
    const line = operations.findLineToLessen(cart, cart.cartItems[tapped])
    const index = cart.cartItems.indexOf(line)
    if (line.quantity > 1 || line.combo_group_id) setLineQuantity(index, line.quantity - 1)
    else await removeCartLine(index)
  }

  async function removeCartLine(index: number) {
    const line = cart.cartItems[index]
    const lines = operations.linesRemovedWith(cart, line)
    const refusal = operations.refuseTakingOff(cart, lines, [], canTakeOffDish)
    if (refusal) return fail('', refusal)
    const served = lines.find(({ serving_status }) => serving_status === 1)
    if (served) {
      const question = `"${served.name}"已上菜，确定要删除吗？`
      if (!(await confirmAction(question, { title: '删除已上菜菜品' }))) return
    }
    if (line.combo_group_id) {
      const question = `"${line.name}"属于套餐「${line.combo_name}」，删除将整组移除该套餐所有菜品。是否继续？`
      if (!(await confirmAction(question, { title: '整组移除套餐', confirm: '整组移除' }))) return
    }
    operations.removeLines(cart, lines)
    onEdited()
  }

  function toggleLineGift(index: number) {
    if (!hasPermission('gift_dish')) return fail('', operations.needsGiftRight)
    const line = cart.cartItems[index]
    line.is_gift = line.is_gift ? 0 : 1
    delete line.as_free
    succeed(`${line.name} ${line.is_gift ? '已标记为赠送' : '已取消赠送'}`)
    onEdited()
  }

  function applyItemDiscount({ index, discountRate }: { index: number; discountRate: number }) {
    cart.cartItems[index].discount_rate = discountRate
    succeed(`已设置单品${discountRate}折`)
    onEdited()
  }

  function decideFreeOrder(isFreeOrder: boolean) {
    const { isFreeAsTaken } = cart
    setFreeOrder(cart, isFreeOrder)
    // Its steps hold what was free before, which nobody may bring back without the right.
    if (isFreeAsTaken) Object.assign(history, newHistory(toRaw(cart).cartItems))
  }

  async function toggleFreeOrder() {
    if (!canFreeOrder()) return fail('', '您没有免单权限')
    if (cart.isFreeOrder) {
      decideFreeOrder(false)
      return succeed('已取消免单')
    }
    const amount = formatAmount(price.value.originalAmount)
    const question = `确定要对本单进行免单操作吗？\n原价：¥${amount}`
    if (!(await confirmAction(question, { title: '免单确认' }))) return
    decideFreeOrder(true)
    succeed('已设置免单')
  }

  function noteServed(id: Id) {
    keepServed(history, id)
    const line = cart.cartItems.find(({ order_item_id }) => sameId(order_item_id, id))
    if (line) line.serving_status = 1
  }

  /** Dishes are served while the cart is left, and taking them off needs another right then. */
  async function followServing(orderNo: string) {
    const lines = await readOrderLines(dbQuery, orderNo).catch(() => [])
    for (const line of lines) if (servingState(line) === 'served') noteServed(line.id)
  }

  async function markLineServed(index: number) {
    const line = cart.cartItems[index]
    const id = line.order_item_id
    if (id == null) return
    if (!(await confirmAction(`确认将"${line.name}"标记为已上菜？`, { title: '确认上菜' }))) return
    const { sql, params } = serveLineStatement(id)
    const reply = await dbRun(sql, params)
    if (!reply.success || !reply.data.changes) {
      const reason = reply.success ? '该菜品已退或订单已变化，请重新取单' : reply.error
      return fail('上菜标记失败：', reason)
    }
    noteServed(id)
    succeed('上菜成功')
    void tellMissedTickets().catch(console.error)
  }

  function restoreLines(step: typeof undoLines, stepBack: typeof undoLines, notice: string) {
    const lines = step(history)
    if (!lines) return
    const refusal = operations.refuseTakingOff(cart, cart.cartItems, lines, canTakeOffDish)
    if (refusal) {
      stepBack(history)
      return refuse(refusal)
    }
    cart.cartItems = lines
    succeed(notice)
    onEdited()
  }

  function resetCart(party: { partyStays: boolean; isOrderDeleted?: boolean }) {
    const { cartItems, isFreeAsTaken, resumedOrderNo } = toRaw(cart)
    // Its dishes have a stored order, or were eaten: in the next cart they would be cooked and paid
    // for again.
    const mayReturn =
      party.isOrderDeleted && !isFreeAsTaken && !cartItems.some((line) => line.serving_status)
    if (resumedOrderNo)
      Object.assign(history, newHistory(mayReturn ? cartItems.map(asNewLine) : []))
    beginNextOrder(cart, party)
  }

  function takeBack(order: ResumedOrder) {
    resumeOrder(cart, order)
    Object.assign(history, newHistory(toRaw(cart).cartItems))
    onEdited()
  }

  function applyResumedOrder(order: ResumedOrder) {
    takeBack(order)
    succeed('取单成功')
  }

  /**
   * What the cart has beyond its order as it was taken back. After a power cut, or a sale that broke
   * off, that may be stored all the same.
   */
  function unsavedChanges(): string {
    if (!holdsChanges(cart)) return ''
    const added = operations
      .addedSince(cart.cartItems)
      .map(({ line, quantity }) =>
        dishText({ ...line, dish_name: line.name, spec_name: line.spec_text }, quantity),
      )
      .join('、')
    return added ? `可能未保存的菜品请核对后补点：${added}` : '可能未保存的改动请核对后重做'
  }

  /**
   * Changed elsewhere, an order can't be stored from this cart any more. Tells what that costs,
   * unless the cart is so old that the change may be its own.
   */
  async function rereadOrder(id: Id, isOld: boolean) {
    const order = await readResumedOrder(dbQuery, id).catch(() => null)
    const isSame = order && sameId(cart.resumedOrderId, id)
    const unsaved = unsavedChanges()
    if (!isSame || order.updatedAt === cart.resumedUpdatedAt || (isOld && unsaved)) return false
    const party = partyOf(cart) || `订单 ${order.orderNo}`
    takeBack(order)
    if (!unsaved) return false
    leaveToStaff(`${party}：订单已在别处更改，收银台现在显示最新的订单。${unsaved}`)
    return true
  }

  /** The next guests at a table must not begin with the order of those who have paid. */
  async function followParty() {
    const { currentTable, partyOrderNo } = cart
    const waits = () => partyOrderNo === cart.partyOrderNo && !cart.resumedOrderNo
    if (!currentTable || !partyOrderNo || !waits()) return
    const isSeated = await isPartySeated(dbQuery, currentTable.id, partyOrderNo).catch(() => true)
    if (isSeated || !waits()) return
    leaveTable(cart)
    if (cart.cartItems.length) {
      refuse(`桌台 ${currentTable.number} 的客人已结账或离开，请为点菜单中的菜品重新选择桌台`)
    }
  }
  useHostEvent('table:changed', followParty)

  async function restoreCashierCache() {
    const text = localStorage.getItem(savedCartKey)
    if (text === null) return
    const saved = unpackCart(text)
    if (!saved) return localStorage.removeItem(savedCartKey)
    if (saved.isFreeOrder && !canFreeOrder()) {
      saved.isFreeOrder = saved.isFreeAsTaken = !!saved.resumedFace?.isFreeOrder
      if (!saved.isFreeOrder) refuse('您没有免单权限，已取消免单')
    }
    Object.assign(cart, saved)
    onEdited()
    Object.assign(history, newHistory(saved.cartItems))
    if (cart.currentMember) void rereadAccount(dbQuery, cart.currentMember)
    const followed = followParty()
    // The browser writes its storage up to a minute late: a power cut takes the cart back so far.
    const { startedAt, isAfterCut } = window.mensaro.process
    const isOld = isAfterCut && packedIn(text) !== startedAt
    const maybeLost = '断电前一分钟内点的菜可能丢失，请与客人核对并补点'
    if (!saved.cartItems.length && !saved.resumedOrderNo) {
      // It goes by itself, since mostly there was none.
      if (isOld) ElMessage.warning({ message: maybeLost, duration: 10_000, showClose: true })
      return followed
    }
    if (saved.resumedOrderNo) void followServing(saved.resumedOrderNo)
    const warning = isOld ? `。${maybeLost}` : ''

    const orderNo = saved.resumedOrderNo ?? saved.newOrderNo
    const stored = orderNo ? await readOrder(dbQuery, orderNo).catch(() => null) : null
    const isDeleted = !!saved.resumedOrderNo && stored === undefined
    const state = isDeleted ? '已删除' : stored && (orderStates[stored.status] ?? '已关闭')
    const amount = stored ? `${yuanText(stored.final_amount)}，` : ''
    const order = state && `订单 ${orderNo}（${amount}${state}）`
    if (!order || (saved.resumedOrderNo && state === '未结账')) {
      if (stored && (await rereadOrder(stored.id, isOld))) return
      const restored = '已恢复之前的收银数据'
      if (!isOld) return void (saved.cartItems.length && succeed(restored))
      return void leaveToStaff(`${restored}${order ? `：${order}` : ''}${warning}`)
    }
    if (orderNo !== (cart.resumedOrderNo ?? cart.newOrderNo)) return
    const party = partyOf(cart)
    const unsaved = saved.resumedOrderNo ? unsavedChanges() : ''
    resetCart({ partyStays: false })
    Object.assign(history, newHistory())
    onEdited()
    const ended = `${party && `${party}：`}${order}${stored ? '已保存，' : ''}不再恢复`
    const message = ended + (unsaved && `。${unsaved}`) + warning
    if (saved.resumedOrderNo && !unsaved && !isOld) refuse(message)
    else leaveToStaff(message)
  }

  return {
    cart,
    price,
    rules,
    memberCoupons,
    couponBlockReasons,
    canUndo: computed(() => canUndo(history)),
    canRedo: computed(() => canRedo(history)),
    settled,
    addDishToCart,
    addComboToCart,
    addTempDish,
    increaseLineQuantity,
    decreaseLineQuantity,
    setLineQuantity,
    removeCartLine,
    toggleLineGift,
    applyItemDiscount,
    toggleFreeOrder,
    markLineServed,
    applyMember: (member: Parameters<typeof operations.applyMember>[1]) =>
      succeed(operations.applyMember(cart, member)),
    clearMember: () => operations.clearMember(cart),
    selectTable: (table: Parameters<typeof operations.selectTable>[1]) =>
      succeed(operations.selectTable(cart, table)),
    switchOrderMode: (mode: CartState['orderMode']) =>
      succeed(operations.switchOrderMode(cart, mode)),
    undo: () => restoreLines(undoLines, redoLines, '已撤销'),
    redo: () => restoreLines(redoLines, undoLines, '已重做'),
    resetCart,
    applyResumedOrder,
    restoreCashierCache,
  }
}
