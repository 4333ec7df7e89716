/** The answer to an order whose number is in the books already. */
export const orderNoTaken = '订单号已存在，本单可能已在其他窗口入账，请核对后再提交'

const taken = '已有相同的记录'
const brokenReference = '关联的记录不存在或仍在使用，请刷新后重试'

/** What the system reports in its own words, as staff would say it, with what to do next. */
const plainWords: [RegExp, string][] = [
  [/database (table )?is locked/, '数据库正忙，请稍后重试'],
  [/database or disk is full/, '磁盘空间不足，请清理磁盘后重试'],
  [
    /attempt to write a readonly database/,
    '数据库暂时无法写入（可能正在还原），请稍后重试；若仍不行，请检查磁盘和文件权限',
  ],
  [/database disk image is malformed/, '数据库文件已损坏，请联系管理员从备份还原'],
  [/UNIQUE constraint failed: orders\.order_no/, orderNoTaken],
  [/UNIQUE constraint failed: \w+\.name$/, `${taken}（名称）`],
  [/UNIQUE constraint failed: .+/, taken],
  [/FOREIGN KEY constraint failed/, brokenReference],
  [/(打开打印机失败: )?connect E[A-Z]+ (\S+)/, '连接不上打印机（$2），请检查电源和网络'],
  [/(打开打印机失败: )?getaddrinfo E[A-Z_]+ (\S+)/, '找不到地址 $2，请检查地址和网络'],
  [
    /(\S+失败: )?(\S+ 超时 \(\d+ms\)|(read|write) E[A-Z]+)/,
    '打印机没有响应，请检查电源、纸张和连接',
  ],
]

export const plainReason = (reason: string): string =>
  plainWords.reduce((text, [pattern, words]) => text.replace(pattern, words), reason)

/** The kind of key that a refused write broke, in the database's words or in ours. */
export function brokenKey(reason: string): 'unique' | 'foreign' | null {
  const plain = plainReason(reason)
  if (plain.includes(taken) || plain.includes(orderNoTaken)) return 'unique'
  return plain.includes(brokenReference) ? 'foreign' : null
}
