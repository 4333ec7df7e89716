const MOST_BYTES = 2 * 1024 * 1024

const signatures = [
  [0x89, 0x50, 0x4e, 0x47],
  [0xff, 0xd8, 0xff],
]

/** A file is judged by its first bytes: its name and its type may say anything. */
export async function qrPictureProblem(file: Blob): Promise<string | undefined> {
  if (file.size > MOST_BYTES) return '收款码图片不能超过 2MB'
  const start = new Uint8Array(await file.slice(0, 4).arrayBuffer())
  const isPicture = signatures.some((bytes) => bytes.every((byte, at) => start[at] === byte))
  return isPicture ? undefined : '收款码仅支持 PNG/JPG 图片'
}
