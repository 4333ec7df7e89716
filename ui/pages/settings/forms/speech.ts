/*
 * Lists the speech voices, plays a test call with its repeats, and opens the folder with the voice
 * packages. A test call checks for support, stops what is running and then speaks; each utterance
 * that ends sets a timer for the next play. The utterance and the timer are shared within one
 * useSpeech, so stop can end a call both while it sounds and during its pause.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { fail, refuse, succeed } from '@/ui/core/actions'
import type { Values } from '@/ui/lib/settings/fields'
import type { callNumberKeys } from '@/ui/lib/settings/keys'
import { attempt } from '@/ui/pages/settings/attempt'

type CallSettings = Values<typeof callNumberKeys>

/**
 * A problem is named when the interface is missing or throws. An empty list carries none here, and
 * the callers word that case themselves.
 */
function checkSpeechSupport(): { voices: SpeechSynthesisVoice[]; problem?: string } {
  if (!window.speechSynthesis) return { voices: [], problem: '浏览器不支持语音合成' }
  try {
    return { voices: window.speechSynthesis.getVoices() }
  } catch (error) {
    console.error('初始化语音列表失败:', error)
    return { voices: [], problem: '语音合成初始化失败，可能是系统不支持' }
  }
}

function listVoices() {
  const { voices, problem } = checkSpeechSupport()
  // Matches zh-CN and zh-TW, and zh-HK by its zh. Without a match all voices are offered.
  const chinese = voices.filter(({ lang }) => /zh|CN|TW/.test(lang))
  return {
    choices: (chinese.length ? chinese : voices).map(({ name, lang, localService }) => ({
      name,
      label: `${name} (${lang})${localService ? '' : ' [在线]'}`,
    })),
    problem: voices.length ? '' : (problem ?? '未检测到可用的语音引擎，请安装语音包'),
  }
}

/** The machine's voices, and a test call that ends with the page. */
export function useSpeech() {
  const voices = shallowRef<ReturnType<typeof listVoices>>({ choices: [], problem: '' })
  const refreshVoiceList = () => void (voices.value = listVoices())
  // Browsers may load their voices late and answer with an empty list at first, so the look is
  // delayed and repeated on voiceschanged.
  const firstLook = setTimeout(refreshVoiceList, 100)
  window.speechSynthesis?.addEventListener('voiceschanged', refreshVoiceList)

  /** Held here because one that nothing refers to may be collected before it tells its end. */
  let speaking: SpeechSynthesisUtterance | undefined
  let nextPlay: ReturnType<typeof setTimeout> | undefined

  function stop() {
    // During the pause the utterance is over and just this timer would start the next play.
    clearTimeout(nextPlay)
    if (!speaking) return
    // Cancelling raises its error event.
    speaking.onend = speaking.onerror = null
    speaking = undefined
    window.speechSynthesis.cancel()
  }

  // The plays left include this one: 3 leads to plays with 3, 2 and 1. The answer tells that
  // speaking was begun, not that it ended well.
  function speak(text: string, settings: CallSettings, playsLeft: number): boolean {
    // Voices are looked up for each play. A name that is no longer among them gives null, which
    // leaves the choice to the browser by language.
    const { voices } = checkSpeechSupport()
    try {
      speaking = Object.assign(new SpeechSynthesisUtterance(text), {
        lang: 'zh-CN',
        rate: settings.call_number_rate,
        pitch: settings.call_number_pitch,
        volume: settings.call_number_volume,
        voice: voices.find(({ name }) => name === settings.call_number_voice_name) ?? null,
      })
      speaking.onerror = () => fail('', '语音播放失败，可能是系统语音引擎不兼容')
      speaking.onend = () => {
        if (playsLeft <= 1) return
        const pause = settings.call_number_repeat_interval
        nextPlay = setTimeout(() => speak(text, settings, playsLeft - 1), pause)
      }
      window.speechSynthesis.speak(speaking)
      return true
    } catch (error) {
      console.error('语音合成失败:', error)
      return fail('', '语音合成失败，Windows 7 系统可能不完全支持此功能')
    }
  }

  const testCallNumber = (settings: CallSettings, number: string) =>
    attempt('语音功能异常，当前系统可能不支持语音播报：', async () => {
      const { voices, problem } = checkSpeechSupport()
      if (problem) return fail('', problem)
      if (!voices.length) return refuse('未检测到可用的语音引擎，请确保系统已安装语音包')
      // Without this the new call would queue behind the running one, and the reference to the old
      // one would be lost.
      stop()
      // The function keeps dollar signs in the number literal; as a plain string, A$$1 would be
      // read out as A$1. Later placeholders stay as they are.
      const text = settings.call_number_template.replace('{number}', () => number || 'A0001')
      return speak(text, settings, settings.call_number_repeat_count) && succeed('正在播放测试语音')
    })

  onScopeDispose(() => {
    clearTimeout(firstLook)
    window.speechSynthesis?.removeEventListener('voiceschanged', refreshVoiceList)
    stop()
  })

  return { voices, refreshVoiceList, testCallNumber }
}

export async function openSpeechFolder() {
  try {
    const reply = await window.mensaro.shell.openPath(`${await window.mensaro.getAppPath()}/speech`)
    // A refused reply is told as a missing folder, while a thrown error asks the user to open it
    // by hand.
    if (!reply.success) return refuse('语音包文件夹不存在，请检查软件安装是否完整')
    succeed('已打开语音包文件夹，请按顺序安装：先安装 SpeechPlatformRuntime.msi，再安装中文语音包')
  } catch (error) {
    console.error('打开文件夹失败:', error)
    fail('', '打开文件夹失败，请手动打开软件安装目录下的 speech 文件夹')
  }
}
