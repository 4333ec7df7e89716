import { afterEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { openDiningRoom } from '@/testing/diningRoom'
import { useTables } from './useTables'

afterEach(() => vi.useRealTimers())

test('a map that is left open sees a booking fall due, and asks no more once it is left', async () => {
  vi.useFakeTimers({ now: new Date('2026-03-01 15:59:30') })
  const room = openDiningRoom()
  room.db.exec(`INSERT INTO table_reservations (table_id, phone, reservation_time)
                VALUES (1, '1', '2026-03-01 18:00:00')`)
  const page = effectScope()
  const { tables } = page.run(useTables)!
  const minute = () => vi.advanceTimersByTimeAsync(60_000)
  await vi.advanceTimersByTimeAsync(0)
  expect(tables.value[0].status).toBe(0)
  await minute()
  expect(tables.value[0].status).toBe(2)

  page.stop()
  const reads = vi.spyOn(window.mensaro.db, 'query')
  await minute()
  expect(reads).not.toHaveBeenCalled()
})
