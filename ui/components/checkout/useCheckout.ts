import { ElMessage } from 'element-plus'
import { computed, reactive, ref } from 'vue'
import { messageOf } from '@/common/error'
import { roundTo } from '@/common/money'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { generateOrderNo } from '@/ui/core/orderNo'
import type { PaymentChannel } from '@/ui/core/paymentGateway'
import { autoPrintKitchenOrder } from '@/ui/core/printing/kitchenTickets'
import { promptPrintReceipt } from '@/ui/core/printing/receipts'
import { addLog } from '@/ui/core/staff/operationLog'
import { getCurrentOperatorId, getCurrentOperatorName } from '@/ui/core/staff/user'
import { storeOrderOnce } from '@/ui/core/storeOrder'
import { announceTables } from '@/ui/core/tableChanges'
import { tellUnbooked } from '@/ui/core/unbookedPayments'
import { buildCheckoutStatements } from '@/ui/lib/checkout/checkoutSql'
import { readClaims } from '@/ui/lib/checkout/claims'
import { giftValue, planFullGift } from '@/ui/lib/checkout/fullGiftPlan'
import { findObstacle } from '@/ui/lib/checkout/obstacles'
import { findOrderChange } from '@/ui/lib/checkout/order'
import type { AppliedDeposit, OnlinePayment, SaleMember } from '@/ui/lib/checkout/sale'
import { readCheckoutSettings, type CheckoutSettings } from '@/ui/lib/checkout/settings'
import { readCouponTemplate } from '@/ui/lib/members/coupons'
import { rereadAccount } from '@/ui/lib/members/members'
import { orderAllDishes } from '@/ui/lib/orders/kitchenRecord'
import { isStoredAs, type WrittenOrder } from '@/ui/lib/orders/orderRows'
import type { PayMethod } from '@/ui/lib/payMethods'
import { orderNoTaken } from '@/ui/lib/plainReason'
import { parseAmountInput } from '@/ui/lib/quantity'
import { readOrderDeposit, type Deposit } from '@/ui/lib/tables/deposits'
import { readOrder } from '@/ui/lib/tables/tableOrders'
import type { CheckoutRequest } from './request'

export interface PaidOnline {
  channel: PaymentChannel
  amount: number
  /** Null when the cashier vouched for the payment and the gateway knows none. */
  payment: OnlinePayment | null
}

/** Nobody hands over this much: it is a pay code, typed by a scanner too slow to be known as one. */
const tooMuchCash = 1_000_000

/**
 * One opening of the checkout. It works on the request as it was when it opened, and owns its
 * inputs, its running flag and a payment already made online.
 */
export function useCheckout(request: CheckoutRequest, onDone: (orderNo: string) => void) {
  const settings = ref<CheckoutSettings>()
  const deposit = ref<Deposit | null>(null)
  const { memberInfo } = request
  const account = memberInfo && reactive({ ...memberInfo })
  const payMethod = ref<PayMethod>(memberInfo && request.finalAmount > 0 ? 'balance' : 'cash')
  const remark = ref('')
  const submitting = ref(false)
  const paid = ref<PaidOnline | null>(null)
  /** Without its deposit the guest would pay that part twice, so this opening takes no money. */
  let depositFailure: string | undefined
  let committed = false
  let hasLeft = false
  let paymentSent = false
  let newOrderNo = request.newOrderNo ?? generateOrderNo()
  let customerNo: string | null = null

  const finalAmount = roundTo(request.finalAmount)
  const depositApplyAmount = computed(() =>
    roundTo(Math.min(Number(deposit.value?.deposit ?? 0), finalAmount)),
  )
  const depositExcess = computed(() =>
    roundTo(Math.max(0, Number(deposit.value?.deposit ?? 0) - finalAmount)),
  )
  const amountDue = computed(() => roundTo(finalAmount - depositApplyAmount.value))
  const balance = computed(() => roundTo(account?.balance))

  const cashText = ref(String(Math.ceil(finalAmount)))
  const cashReceived = computed(() => roundTo(parseAmountInput(cashText.value)))
  const isCash = computed(() => !paid.value && payMethod.value === 'cash')
  const change = computed(() =>
    cashReceived.value < tooMuchCash
      ? Math.max(0, roundTo(cashReceived.value - amountDue.value))
      : 0,
  )

  /** Who counts out money does not pay from the balance, though it was proposed. */
  function takeCash(text: string) {
    payMethod.value = 'cash'
    cashText.value = text
  }

  const canSubmit = computed(() => {
    if (paid.value) return true
    if (payMethod.value === 'cash') return cashReceived.value >= amountDue.value
    if (amountDue.value <= 0) return false
    return payMethod.value !== 'balance' || balance.value >= amountDue.value
  })

  async function loadDepositInfo() {
    if (!request.resumedOrderNo) return
    try {
      deposit.value = (await readOrderDeposit(dbQuery, request.resumedOrderNo)) ?? null
    } catch (error) {
      depositFailure = `读取押金信息失败：${messageOf(error)}，请重新打开结账`
      return void fail('', depositFailure)
    }
    if (!deposit.value) return
    cashText.value = String(Math.ceil(amountDue.value))
    if (amountDue.value <= 0 && payMethod.value !== 'cash') {
      payMethod.value = 'cash'
      ElMessage.info('押金已全额覆盖消费金额，实收 0 元，请用现金通道完成结账')
    }
  }

  /** Before it the amount to pay may still change. */
  const ready = Promise.all([
    readCheckoutSettings(dbQuery).then((loaded) => (settings.value = loaded)),
    loadDepositInfo(),
    account && rereadAccount(dbQuery, account),
  ])

  const orderNoToPay = () => request.resumedOrderNo ?? newOrderNo

  const soldOrder = (): WrittenOrder => ({
    orderNo: orderNoToPay(),
    status: 'completed',
    lines: request.cartItems,
    finalAmount,
  })

  /** Whether the order can still be paid from here, asked before money moves outside the till. */
  async function mayTakePayment(): Promise<boolean> {
    const { resumedOrderNo, resumedUpdatedAt = null } = request
    await ready
    if (depositFailure) return fail('', depositFailure)
    try {
      if (resumedOrderNo || !(await isStoredAs(dbQuery, soldOrder()))) {
        const obstacle =
          (resumedOrderNo && (await findOrderChange(dbQuery, resumedOrderNo, resumedUpdatedAt))) ||
          (await findObstacle(dbQuery, await readClaims(dbQuery, request, settings.value!)))
        return !obstacle || fail('', obstacle)
      }
    } catch (error) {
      return failWithError('读取订单失败：', error)
    }
    // A press whose answer was lost has booked it: only what follows a sale is left to do.
    await submitCheckout()
    return false
  }

  /** A takeaway order that was placed or held first is called like any other. */
  const isCalledWithoutNumber = async () =>
    !request.tableInfo && !(await readOrder(dbQuery, request.resumedOrderNo!))?.customer_no

  async function drawCustomerNo(): Promise<string | null> {
    const type = request.reservationInfo ? 'reservation' : request.memberInfo ? 'member' : 'walk_in'
    const reply = await window.mensaro.db.generateCustomerNo(type)
    return reply.success ? reply.data.customerNo : null
  }

  async function planGift(member: SaleMember | null) {
    const activity = request.fullGiftActivity
    if (!activity) return null
    const couponId = giftValue(activity).coupon_id
    const template =
      activity.gift_type === 'coupon' && couponId
        ? await readCouponTemplate(dbQuery, couponId)
        : null
    return planFullGift(activity, !!member && !member.missing, template ?? null)
  }

  const appliedDeposit = (): AppliedDeposit | null =>
    deposit.value && {
      reservationId: deposit.value.id,
      applied: depositApplyAmount.value,
      excess: depositExcess.value,
      payMethod: deposit.value.deposit_pay_method,
    }

  /** Writes the sale. After the commit printing goes on by itself, and the next sale can begin. */
  async function submitCheckout(online?: PaidOnline) {
    if (online) {
      // A code may have been paid after the cashier had given it up.
      if (hasLeft || paid.value || submitting.value || committed) return tellUnbooked(online)
      paid.value = online
    }
    if (submitting.value) return
    if (committed) return refuse('本次结账已完成，请勿重复提交')
    if (isCash.value && cashReceived.value >= tooMuchCash) {
      cashText.value = ''
      return refuse('实收金额须小于100万元；扫付款码请先打开「扫码盒子」')
    }
    submitting.value = true
    try {
      await ready
      if (depositFailure) throw new Error(depositFailure)
      const order = soldOrder()
      const { orderNo } = order
      const isResume = !!request.resumedOrderNo
      if (!isResume || (await isCalledWithoutNumber())) customerNo ??= await drawCustomerNo()
      const claims = await readClaims(dbQuery, request, settings.value!)
      const { member } = claims
      const gift = await planGift(member)
      const statements = buildCheckoutStatements({
        ...request,
        ...claims,
        orderNo,
        isResume,
        operatorId: getCurrentOperatorId(),
        operatorName: getCurrentOperatorName(),
        tableId: request.tableInfo?.id ?? null,
        customerNo,
        finalAmount,
        finalRemarkText: [remark.value.trim(), gift?.remark].filter(Boolean).join('；'),
        paymentMethod: request.isFreeOrder ? 'free' : (paid.value?.channel ?? payMethod.value),
        amountDue: amountDue.value,
        finalReceived: isCash.value ? cashReceived.value : amountDue.value,
        finalChange: isCash.value ? change.value : 0,
        onlinePayment: paid.value?.payment ?? null,
        deposit: appliedDeposit(),
        additionalFees: request.additionalFees ?? [],
        activityAttribution: (request.activityAttribution ?? []).filter(
          ({ activity_type }) => activity_type !== 'fullgift' || !gift?.isWithheld,
        ),
        fullGift: gift?.gift ?? null,
      })
      const isNewPayment = !paymentSent
      paymentSent = !!paid.value
      const dishes = orderAllDishes(orderNo, remark.value.trim())
      if ((await storeOrderOnce(order, [...statements, ...dishes])) === 'found') {
        ElMessage.warning('本单此前已入账，请勿重复收款')
        if (isNewPayment && paid.value) tellUnbooked(paid.value)
      }

      committed = true
      succeed('结账成功！')
      if (member?.missing) {
        ElMessage.warning(
          `会员 ${request.memberInfo?.name} 档案已不存在，本单积分与累计消费未记账，请人工处理`,
        )
      }
      if (gift?.notice) ElMessage({ type: gift.notice.type, message: gift.notice.text })
      if (gift?.remark) {
        void addLog({
          module: '营销管理',
          action: '满赠礼品',
          content: `订单${orderNo} 满赠活动「${request.fullGiftActivity?.name}」${gift.remark}`,
        })
      }
      announceTables()
      void autoPrintKitchenOrder(orderNo)
      onDone(orderNo)
      void promptPrintReceipt(orderNo, { labels: settings.value!.auto_print_label })
    } catch (error) {
      // Any other failure keeps the number: an answer that was lost may be that of a sale that stands.
      if (messageOf(error) === orderNoTaken) newOrderNo = generateOrderNo()
      failWithError('结账失败：', error)
      if (account) void rereadAccount(dbQuery, account)
    } finally {
      submitting.value = false
    }
  }

  /** A payment that reached no order must not be forgotten with the dialog. */
  function leave() {
    hasLeft = true
    // Only now may the cart's price follow the points that the member really has.
    if (memberInfo) Object.assign(memberInfo, account)
    if (paid.value && !committed) tellUnbooked(paid.value)
  }

  return {
    ready,
    payMethod,
    remark,
    submitting,
    paid,
    balance,
    finalAmount,
    deposit,
    depositApplyAmount,
    depositExcess,
    amountDue,
    cashText,
    change,
    takeCash,
    canSubmit,
    orderNoToPay,
    mayTakePayment,
    submitCheckout,
    leave,
  }
}
