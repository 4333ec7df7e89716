import { ElMessage } from 'element-plus'
import { computed, ref, watch } from 'vue'
import { messageOf } from '@/common/error'
import { sameId, type Id } from '@/common/id'
import { localNow } from '@/common/time'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { generateOrderNo } from '@/ui/core/orderNo'
import { autoPrintKitchenOrder, getKitchenPrinter } from '@/ui/core/printing/kitchenTickets'
import { guestsOfOrder } from '@/ui/core/printing/orderData'
import { canTakeOffDish } from '@/ui/core/staff/permissions'
import { getCurrentOperatorId, getCurrentUserId } from '@/ui/core/staff/user'
import { storeOrderOnce } from '@/ui/core/storeOrder'
import { announceTables } from '@/ui/core/tableChanges'
import { refuseTakingOff } from '@/ui/lib/cart/cartOperations'
import { holdsChanges } from '@/ui/lib/cart/orderFace'
import { readLastOrder, reuseOrder } from '@/ui/lib/cart/reuseOrder'
import {
  clearedTooLateMessage,
  clearOrderStatements,
  findMissingChoice,
  holdOrderStatements,
  placeOrderStatements,
  postponedReductionNotice,
  priceToStore,
} from '@/ui/lib/cart/storedCart'
import type { Dish } from '@/ui/lib/menu/dishes'
import { hasCombo } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { orderNoTaken } from '@/ui/lib/plainReason'
import type { OrderMode } from '@/ui/lib/pricing/pricedCart'
import type { StockSettings } from '@/ui/lib/settings/cashierSettings'
import { confirmDeletion } from './confirmDeletion'
import { deleteOpenOrder } from './deleteOpenOrder'
import type { useCart } from './useCart'

/** What becomes of a changed cart that is left: it may also be the wrong moment to leave it. */
export type LeaveAnswer = 'store' | 'drop' | 'stay'
export type StoringStep = '下单' | '挂单'

/** Turns the cart into stored orders that are paid later, and lets go of them again. */
export function useOpenOrders(
  { cart, rules, settled, resetCart, selectTable, switchOrderMode }: ReturnType<typeof useCart>,
  onEdited: () => void,
  askToLeave: (toStore: StoringStep) => Promise<LeaveAnswer> = async () => 'stay',
) {
  /** Two taps, or a tap and a key, must not store the cart twice, nor under an open question. */
  const busy = ref(false)
  /** The cart is on its way into the books or out of them, and takes no edit. */
  const isStoring = ref(false)

  /** Where there is none, no line is ever marked as printed. */
  const hasKitchenPrinter = ref(false)
  watch(
    () => cart.resumedOrderNo,
    async () => (hasKitchenPrinter.value = !!(await getKitchenPrinter())),
  )
  /** An order that was placed goes out again with its changes, or with what the kitchen lacks. */
  const canPlaceOrder = computed(
    () =>
      cart.resumedOrderStatus !== 'confirmed' ||
      holdsChanges(cart) ||
      cart.cartItems.some(
        (line) => line.is_held || (hasKitchenPrinter.value && !line.kitchen_printed),
      ),
  )

  async function exclusively<Done>(
    failure: string,
    action: () => Promise<Done>,
  ): Promise<Done | false> {
    if (busy.value) return false
    busy.value = true
    try {
      return await action()
    } catch (error) {
      return failWithError(failure, error)
    } finally {
      busy.value = false
      isStoring.value = false
    }
  }

  async function store(status: 'confirmed' | 'pending'): Promise<string> {
    isStoring.value = true
    await settled()
    const orderNo = cart.resumedOrderNo ?? (cart.newOrderNo ??= generateOrderNo())
    const { finalAmount } = priceToStore(cart, rules.value)
    const statements = (status === 'confirmed' ? placeOrderStatements : holdOrderStatements)({
      cart,
      rules: rules.value,
      orderNo,
      now: localNow(),
      operatorId: getCurrentOperatorId(),
    })
    try {
      await storeOrderOnce({ orderNo, status, lines: cart.cartItems, finalAmount }, statements)
    } catch (error) {
      if (messageOf(error) === orderNoTaken) cart.newOrderNo = generateOrderNo()
      throw error
    }
    const notice = postponedReductionNotice(cart)
    if (notice) ElMessage.warning(notice)
    return orderNo
  }

  const placeOrder = () =>
    exclusively('下单失败：', async () => {
      const missing = findMissingChoice(cart)
      if (missing) return refuse(missing)
      if (!canPlaceOrder.value) return false
      const orderNo = await store('confirmed')
      const called = cart.currentTable ? '' : `，${await guestsOfOrder(orderNo)}`
      succeed(`下单成功！订单号：${orderNo}${called}`)
      if (cart.currentTable) announceTables()
      void autoPrintKitchenOrder(orderNo)
      resetCart({ partyStays: true })
      return true
    })

  const holdOrder = () =>
    exclusively('挂单失败：', async () => {
      if (!cart.cartItems.length) return refuse('点菜单为空')
      const wasPlaced = cart.resumedIsPlaced
      const orderNo = await store('pending')
      succeed('挂单成功')
      if (wasPlaced) void autoPrintKitchenOrder(orderNo)
      resetCart({ partyStays: true })
      return true
    })

  const leaveOrder = () => resetCart({ partyStays: false })

  /** Whoever has ordered, or arrived and begins to, waits for what is cooked; a held order stays so. */
  function isAwaited() {
    const { resumedOrderNo, resumedIsPlaced, resumedFace, currentTable } = cart
    if (resumedOrderNo) return resumedIsPlaced || !resumedFace?.dishes.length
    return rules.value.seatedTables.some((id) => sameId(id, currentTable?.id))
  }

  /** Whether another order may take the cart's place. Nothing is asked where nothing is lost. */
  async function mayLeave(): Promise<boolean> {
    if (!holdsChanges(cart)) return !busy.value
    const step = isAwaited() ? '下单' : '挂单'
    const answer = await exclusively('', () => askToLeave(step))
    if (answer !== 'store') return answer === 'drop'
    return step === '下单' ? placeOrder() : holdOrder()
  }

  /** The next guest begins with an empty cart, and leaves the party before its order. */
  async function beginWith(next: () => unknown) {
    if (!(await mayLeave())) return
    leaveOrder()
    await next()
  }

  /** Where the order in the cart was taken from; an earlier version has saved carts without a face. */
  function takenTable(): Id | null | undefined {
    const { resumedOrderNo, resumedFace, currentTable } = cart
    return resumedOrderNo && !resumedFace ? currentTable?.id : resumedFace?.table
  }

  /** Parties move on the map of tables, but a takeaway order that was held may still get one. */
  function chooseTable(table: CartTable) {
    const taken = takenTable()
    if (sameId(taken, table.id)) return
    const isForOrder = taken == null && !cart.resumedIsPlaced
    return isForOrder ? selectTable(table) : beginWith(() => selectTable(table))
  }

  function chooseMode(mode: OrderMode) {
    const { resumedOrderNo, resumedIsPlaced, orderMode } = cart
    const isAtTable = takenTable() != null
    const isNextGuest =
      mode === 'takeout' ? isAtTable || orderMode === mode : !isAtTable && resumedIsPlaced
    if (resumedOrderNo && isNextGuest) return beginWith(() => switchOrderMode(mode))
    if (mode !== orderMode) switchOrderMode(mode)
  }

  const clearCart = () =>
    exclusively('清空失败：', async () => {
      const orderNo = cart.resumedOrderNo
      if (!orderNo) return leaveOrder()
      const refusal = refuseTakingOff(cart, cart.cartItems, [], canTakeOffDish)
      if (refusal) return fail('', refusal)
      const question = '当前订单已下单/挂单，清空将取消该订单。是否继续？'
      if (!(await confirmDeletion(orderNo, '清空', question, { title: '确认清空' }))) return
      isStoring.value = true
      try {
        await deleteOpenOrder(
          { orderNo, tableNumber: cart.currentTable?.number },
          clearOrderStatements(orderNo, cart),
        )
      } catch (error) {
        // Closed or changed elsewhere: the order stays, and a cart bound to it could never be left.
        if (messageOf(error) === clearedTooLateMessage) leaveOrder()
        throw error
      }
      resetCart({ partyStays: false, isOrderDeleted: true })
    })

  async function findOrderToReuse() {
    if (!cart.resumedOrderNo && hasCombo(cart.cartItems)) {
      return refuse('已选择套餐，不能再添加其他菜品')
    }
    const userId = getCurrentUserId()
    const order = userId === null ? null : await readLastOrder(dbQuery, userId)
    if (!order) return refuse('未找到可复用的订单')
    if (!order.lines.length) return refuse('该订单没有商品')
    const into = cart.resumedOrderNo ? '新的购物车' : '当前购物车'
    const question = `确定要复用订单 ${order.orderNo} 的 ${order.lines.length} 个商品到${into}吗？`
    return (await confirmAction(question, { title: '复用上一单', type: 'info' })) && order
  }

  async function reuseLastOrder(dishes: Dish[], stock: StockSettings) {
    const failure = '复用上一单失败：'
    const order = await exclusively(failure, findOrderToReuse)
    if (!order) return
    const reuse = () =>
      exclusively(failure, async () => {
        const { added, warnings } = reuseOrder(cart, order, dishes, stock)
        for (const warning of warnings) refuse(warning)
        succeed(`已添加 ${added} 个商品到购物车`)
        onEdited()
      })
    if (cart.resumedOrderNo) await beginWith(reuse)
    else await reuse()
  }

  return {
    busy,
    isStoring,
    canPlaceOrder,
    exclusively,
    placeOrder,
    holdOrder,
    clearCart,
    leaveOrder,
    mayLeave,
    chooseTable,
    chooseMode,
    reuseLastOrder,
  }
}
