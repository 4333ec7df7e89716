import { beforeEach } from 'vitest'
import { hearWarnings } from './warnings'

/** What the page has said and asked in this test, in order. */
export const told: string[] = []

/** The questions that hold one of these texts are answered with no. */
export const declined: string[] = []

beforeEach(() => void (told.length = declined.length = 0))

const tell = (text: string) => void told.push(text)
hearWarnings(tell)

async function ask(text: string) {
  tell(text)
  if (declined.some((part) => text.includes(part))) throw new Error('cancel')
}

// For `vi.mock('element-plus', () => import('@/testing/messages'))`.
export const ElMessage = { success: tell, warning: tell, error: tell, info: tell }
export const ElMessageBox = { confirm: ask, alert: ask }
