/*
 * Opens and leaves pages while collecting the errors and warnings of the console, and compares the
 * timers and listeners alive before and after. The tests share one page, one tour and the list of
 * complaints.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from '@/testing/browser/application'
import { startPageTour } from '@/testing/browser/pageTour'
import { addStaff, signInAs } from '@/testing/browser/staff'

let app: RunningApplication
let tour: Awaited<ReturnType<typeof startPageTour>>
const complaints: string[] = []

beforeAll(async () => {
  app = await startApplication()
  await addStaff(app.page)
  tour = await startPageTour(app.page)
  await signInAs(app.page, '老板')
  app.page.on('console', (message) => {
    if (['error', 'warn'].includes(message.type())) complaints.push(message.text())
  })
  await tour.visit('/about')
})
afterAll(() => app?.stop())

test('leaving a page whose code still loads is no error', async () => {
  const { session } = tour
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*/OrdersPage-*.js' }] })
  // Listens before the address changes, or the request could be missed.
  const asked = new Promise((resolve) => session.once('Fetch.requestPaused', resolve))
  await app.page.evaluate(() => void (location.hash = '/orders'))
  await asked
  // Leaves while the code of the orders page is still held back.
  await tour.visit('/logs')
  await session.send('Fetch.disable')
  await tour.loadAllCode()
  await tour.visit('/about')
  // splice empties the list as it reads it, so the next test answers for its own complaints alone.
  expect(complaints.splice(0)).toEqual([])
})

test('no page complains when it is opened and left, or leaves a timer or listener', async () => {
  await tour.loadAllCode()
  await tour.visit('/about')
  const before = await tour.alive()
  for (const route of tour.routes) await tour.visit(route)
  // Back on the page where the count was taken, so that like is compared with like.
  await tour.visit('/about')
  // Time-outs end by themselves.
  await expect.poll(() => tour.aliveSince(before)).toEqual([])
  expect(complaints).toEqual([])
})
