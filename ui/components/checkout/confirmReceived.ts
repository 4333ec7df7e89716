import { confirmAction } from '@/ui/core/dialogs'

/** Asked where the till itself can't know that the guest has paid. */
export const confirmReceived = () =>
  confirmAction('请确认顾客是否已完成支付', {
    title: '确认收款',
    confirm: '已收款',
    autofocus: false,
  })
