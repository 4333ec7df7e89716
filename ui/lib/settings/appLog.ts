const printerMarks = ['[打印机查找]', '[收银打印]']
const printingWords = [...printerMarks, '打印机:', '开始打印小票', '打印成功', '打印失败']

/** The first that applies. */
const styles = [
  ['danger', ['[ERROR']],
  ['warning', ['[WARN']],
  ['primary', ['[INFO']],
  ['success', ['✓', '成功']],
  ['danger', ['✗', '失败']],
  ['printing', printerMarks],
] as const

const hasAny = (text: string, words: readonly string[]) => words.some((word) => text.includes(word))

/** Empty lines are left out, and the others keep their numbers. */
export const logLines = (content: string) =>
  content
    .split('\n')
    .map((line, index) => ({
      number: index + 1,
      text: line.trim(),
      style: styles.find(([, words]) => hasAny(line, words))?.[0],
    }))
    .filter(({ text }) => text)

/** A search that is no regular expression, as most are while being typed, counts as plain text. */
function matcher(search: string): (text: string) => boolean {
  try {
    const pattern = new RegExp(search, 'i')
    return (text) => pattern.test(text)
  } catch {
    return (text) => text.toLowerCase().includes(search.toLowerCase())
  }
}

export function filterLogLines(lines: ReturnType<typeof logLines>, level: string, search: string) {
  const words = level === 'PRINT' ? printingWords : [`[${level}`]
  const matches = matcher(search)
  return lines.filter(({ text }) => (!level || hasAny(text, words)) && matches(text))
}
