/*
 * Times ten payments after one to warm up, each from the relay's push to the message on screen.
 */
import { afterAll, bench } from 'vitest'
import { startOnlineTill } from '@/testing/browser/onlineTill'

const till = await startOnlineTill()
afterAll(till.stop)

async function waitForGuest() {
  await till.checkOut('微信')
  await till.showCode()
  await till.findButton('手动确认收款')
}

bench(
  'from the relay’s push to "支付成功！" on screen (goal: under 200 ms)',
  async () => {
    till.relay.pay(till.relay.orders.at(-1)!.orderNo)
    await till.says('支付成功！')
  },
  {
    time: 0,
    iterations: 10,
    warmupTime: 0,
    warmupIterations: 1,
    throws: true,
    // The hooks run around an iteration and outside its time: a code is on screen before it, and
    // the sale is finished after it.
    setup(task) {
      task.opts.beforeEach = waitForGuest
      task.opts.afterEach = async () => void (await till.says('结账成功'))
    },
  },
)
