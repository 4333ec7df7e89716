import { writeFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { FileDialog } from '@/shell/dialogCommands'
import { showOpenDialog, showSaveDialog } from '@/shell/dialogs'
import { answerWithMessage } from './answer'

type FileReply =
  | { success: true; filePath: string; fileName: string }
  | { success: false; canceled?: true; message?: string }

const answerPath = (
  failureLabel: string,
  choose: () => Promise<string | undefined>,
): Promise<FileReply> =>
  answerWithMessage<FileReply>(`[IPC] ${failureLabel}`, async () => {
    const filePath = await choose()
    if (!filePath) return { success: false, canceled: true }
    return { success: true, filePath, fileName: basename(filePath) }
  })

export const fileHandlers = {
  'file:select': (options: Omit<FileDialog, 'defaultPath'> = {}) =>
    answerPath('选择文件失败', async () => {
      const { title = '选择文件', filters } = options
      return (await showOpenDialog({ title, filters })).filePaths[0]
    }),
  'file:save': (options: FileDialog & { content?: string | Uint8Array } = {}) =>
    answerPath('保存文件失败', async () => {
      const { title = '保存文件', defaultPath, filters } = options
      const content = options.content ?? ''
      const { filePath } = await showSaveDialog({ title, defaultPath, filters })
      if (!filePath) return undefined
      // Tested first: writing would have emptied the chosen file before it failed.
      if (typeof content !== 'string' && !(content instanceof Uint8Array))
        throw new Error('文件内容必须是文本或字节')
      if (content.length) await writeFile(filePath, content)
      return filePath
    }),
}
