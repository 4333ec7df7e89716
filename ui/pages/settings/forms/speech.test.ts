/*
 * Drives useSpeech with a fake speech engine and fake timers. withVoices installs the engine,
 * starts useSpeech and hands back the utterances spoken so far, whose end the tests then raise by
 * hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { told } from '@/testing/messages'
import { valuesOf } from '@/ui/lib/settings/fields'
import { callNumberKeys } from '@/ui/lib/settings/keys'
import { useSpeech } from './speech'

vi.mock('element-plus', () => import('@/testing/messages'))

class Utterance {
  onend?: () => void
  onerror?: () => void
  constructor(readonly text: string) {}
}

const english = { name: 'Zira', lang: 'en-US', localService: true }
const chinese = { name: 'Xiaoxiao', lang: 'zh-CN', localService: false }

function withVoices(...voices: object[]) {
  const spoken: Utterance[] = []
  const speechSynthesis = Object.assign(new EventTarget(), {
    getVoices: () => voices,
    speak: (utterance: Utterance) => spoken.push(utterance),
    // Like a browser, cancelling raises the error event of the last utterance, so a handler left
    // in place would show up as a complaint.
    cancel: () => spoken.at(-1)?.onerror?.(),
  })
  vi.stubGlobal('window', { speechSynthesis })
  vi.stubGlobal('SpeechSynthesisUtterance', Utterance)
  // The globals must be stubbed before this, as useSpeech reads them at once. The scope gives
  // onScopeDispose something to attach to, and the 100 ms below let the first look at the voices
  // happen.
  const speech = effectScope().run(useSpeech)!
  vi.advanceTimersByTime(100)
  return { ...speech, spoken }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  [[english, chinese], ['Xiaoxiao (zh-CN) [在线]'], ''],
  [[english], ['Zira (en-US)'], ''],
  [[], [], '未检测到可用的语音引擎，请安装语音包'],
])('Chinese voices are offered, else all (%#)', (present, labels, problem) => {
  const { voices } = withVoices(...present)
  expect(voices.value).toMatchObject({ choices: labels.map((label) => ({ label })), problem })
})

test('a call is repeated after its pause, and a new one ends it without a complaint', async () => {
  const { spoken, testCallNumber } = withVoices(english, chinese)
  const settings = valuesOf(callNumberKeys, {
    call_number_template: '{number}，{number}',
    call_number_voice_name: 'Xiaoxiao',
    call_number_volume: '0',
  })
  const finish = (pause: number) => {
    spoken.at(-1)!.onend!()
    vi.advanceTimersByTime(pause)
  }

  await testCallNumber(settings, 'B7')
  // Just the first placeholder is filled in, and a volume of zero is kept.
  expect(spoken).toMatchObject([{ text: 'B7，{number}', voice: chinese, volume: 0 }])
  // One millisecond short of the pause, so the repeat of B7 is still waiting when the next call
  // comes and has to be dropped.
  finish(799)
  await testCallNumber(settings, '')
  vi.advanceTimersByTime(5000)
  // The full 800 ms bring the second A0001; after that one the plays are used up, and 5000 ms more
  // bring nothing.
  finish(800)
  finish(5000)
  expect(spoken.map(({ text }) => text.split('，')[0])).toEqual(['B7', 'A0001', 'A0001'])
  expect(told).toEqual(['正在播放测试语音', '正在播放测试语音'])
})
