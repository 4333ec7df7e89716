/*
 * Checks the make-up of order numbers and where the till number comes from. That number is module
 * state: the first test begins before any is set and so expects 00.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { generateOrderNo, refreshDeviceNo, setDeviceNo } from './orderNo'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('date, time, till and two digits, different for every order of a second', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 12, 30, 5) })
  expect(generateOrderNo()).toMatch(/^2026030112300500\d\d$/)
  // Only the last two digits count: 107 gives 07.
  setDeviceNo(107)
  const numbers = Array.from({ length: 100 }, () => generateOrderNo())
  // The clock stands still, so the hundred orders use up every ending from 00 to 99.
  expect(new Set(numbers).size).toBe(100)
  expect(numbers.every((no) => /^2026030112300507\d\d$/.test(no))).toBe(true)
})

test('the till number comes from the host and survives a host that cannot answer', async () => {
  const getStatus = vi.fn(async () => ({ deviceNo: 12 }))
  vi.stubGlobal('window', { mensaro: { sync: { getStatus } } })
  expect(await refreshDeviceNo()).toBe(12)
  getStatus.mockRejectedValue(new Error('gone'))
  expect(await refreshDeviceNo()).toBe(12)
  // The till follows the 14 digits of date and time.
  expect(generateOrderNo().slice(14, 16)).toBe('12')
})
