/*
 * Checks the queue that `inTurn` keeps for one device: a task that loses patience is skipped
 * without letting others past the running one, and a failed task does not block its successor.
 */
import { expect, test } from 'vitest'
import { inTurn } from './turns'

test('a job that waits too long never runs, and those behind it still wait for the first', async () => {
  const ran: string[] = []
  // Replaced once the first task starts, which happens only after `inTurn` has waited for its
  // turn.
  let finish = () => {}
  const first = inTurn('printer', () => new Promise<void>((resolve) => (finish = resolve)))
  await expect(inTurn('printer', async () => ran.push('impatient'), 5)).rejects.toThrow(
    '打印机正忙',
  )
  const third = inTurn('printer', async () => ran.push('third'))
  // Gives the third task time to start too early, which the empty list then rules out.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(ran).toEqual([])
  finish()
  await Promise.all([first, third])
  expect(ran).toEqual(['third'])
})

test('a failed job lets the next one through', async () => {
  const failed = inTurn('printer', () => Promise.reject(new Error('out of paper')))
  const next = inTurn('printer', async () => 'printed')
  await expect(failed).rejects.toThrow('out of paper')
  expect(await next).toBe('printed')
})
