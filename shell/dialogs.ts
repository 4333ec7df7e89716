import { execFile, spawnSync, type ChildProcess } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { messageOf } from '@/common/error'
import {
  boxCommand,
  fileCommand,
  type Command,
  type FileDialog,
  type MessageBox,
} from './dialogCommands'
import { hasDisplay } from './hasDisplay'
import { whileBusy } from './runningHost.js'

/**
 * Tests answer dialogs through a file with a list: a path, a button's text, or null to dismiss.
 * Without it and without a display, every dialog counts as dismissed.
 */
function answerWithoutDisplay(...lines: (string | undefined)[]): string {
  console.error(`[对话框] ${lines.filter(Boolean).join('\n')}`)
  const file = process.env.MENSARO_DIALOG_ANSWERS
  if (!file) return ''
  try {
    const [answer, ...later] = JSON.parse(readFileSync(file, 'utf8')) as (string | null)[]
    writeFileSync(file, JSON.stringify(later))
    return answer ?? ''
  } catch {
    return ''
  }
}

const onScreen = () => hasDisplay() && !process.env.MENSARO_DIALOG_ANSWERS

function answerOf(
  { answers = {} }: Command,
  code: unknown,
  stdout: string,
  stderr: string,
): string {
  const answer = code === 0 ? stdout.trim() : answers[Number(code)]
  if (answer === undefined) throw new Error(stderr.trim() || `对话框程序异常退出（${code}）`)
  return answer
}

const open = new Set<ChildProcess>()

/** Dismisses the dialogs that nobody has answered when the application ends. */
export const closeDialogs = (): void => open.forEach((dialog) => dialog.kill())
process.once('exit', closeDialogs)

function show(command: Command): Promise<string> {
  const { program, args, env } = command
  return new Promise((resolve, reject) => {
    const dialog = execFile(program, args, { env, windowsHide: true }, (error, stdout, stderr) => {
      open.delete(dialog)
      if (dialog.killed) return resolve('')
      try {
        resolve(answerOf(command, error ? error.code : 0, stdout, stderr))
      } catch (failure) {
        reject(failure)
      }
    })
    open.add(dialog)
  })
}

/** Blocks until the box is closed; false when this computer can show none. */
function showAndWait(box: MessageBox): boolean {
  const command = onScreen() && boxCommand(box)
  if (!command) return false
  const { program, args, env } = command
  const options = { env, windowsHide: true, encoding: 'utf8' } as const
  const { error, status, stdout, stderr } = whileBusy(() => spawnSync(program, args, options))
  if (error) throw error
  answerOf(command, status, stdout, stderr)
  return true
}

/** Blocks until the box is closed; works at any time, also before there is any window. */
export function showBox(box: Pick<MessageBox, 'type' | 'title' | 'message'>): void {
  if (!showAndWait(box)) answerWithoutDisplay(box.title, box.message)
}

/** Shows what may stand in no log: in a box, or else on the terminal. */
export function showSecret(title: string, message: string): void {
  try {
    if (showAndWait({ title, message })) return
  } catch (error) {
    console.error('弹窗显示失败:', messageOf(error))
  }
  process.stdout.write(`${title}\n${message}\n`)
}

/** The index of the chosen button. */
export async function showMessageBox(box: MessageBox): Promise<number> {
  const command = onScreen() && boxCommand(box)
  const answer = command
    ? await show(command)
    : answerWithoutDisplay(box.title, box.message, box.detail)
  const chosen = (box.buttons ?? ['确定']).indexOf(answer)
  return chosen >= 0 ? chosen : (box.cancelId ?? 0)
}

async function chooseFile(kind: 'Open' | 'Save', options: FileDialog): Promise<string> {
  if (!onScreen()) return answerWithoutDisplay(options.title, options.defaultPath)
  const command = fileCommand(kind, options)
  if (!command) throw new Error('无法打开文件对话框，请先安装 yad')
  return show(command)
}

export async function showOpenDialog(options: FileDialog) {
  const path = await chooseFile('Open', options)
  return { canceled: !path, filePaths: path ? [path] : [] }
}

export async function showSaveDialog(options: FileDialog) {
  const path = await chooseFile('Save', options)
  return { canceled: !path, filePath: path }
}
