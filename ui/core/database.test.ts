/*
 * Checks that every database call answers with a failed reply instead of throwing when the host
 * can't be reached.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { dbGet, dbQuery, dbRun, dbTransaction } from './database'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['dbQuery', () => dbQuery('SELECT 1')],
  ['dbGet', () => dbGet('SELECT 1')],
  ['dbRun', () => dbRun('DELETE FROM tables')],
  ['dbTransaction', () => dbTransaction([])],
])('%s answers a failure when the bridge is gone', async (_name, call) => {
  // Without `mensaro`, reading `db` throws before any promise exists; the message names
  // `undefined`, which the expected error looks for.
  vi.stubGlobal('window', {})
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await call()).toEqual({ success: false, error: expect.stringContaining('undefined') })
  expect(error).toHaveBeenCalled()
})
