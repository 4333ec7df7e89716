/*
 * Aborts a PDF job while its browser is still starting; the next job must get a new one.
 */
import { expect, test } from 'vitest'
import { renderPdf } from './printBrowser'

test('a page that was stopped ends at once, and does not hold up the next one', async () => {
  const stop = new AbortController()
  const stopped = renderPdf('<p>1', stop.signal)
  stop.abort()
  await expect(stopped).rejects.toThrow()
  expect((await renderPdf('<p>2')).length).toBeGreaterThan(0)
})
