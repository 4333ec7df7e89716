/** By the value of `tables.status`. */
export const statusLooks = [
  { text: '空闲', tone: 'success' },
  { text: '使用中', tone: 'danger' },
  { text: '已预订', tone: 'warning' },
  { text: '停用', tone: 'info' },
] as const

export const statusLook = (status: number) => statusLooks[status] ?? statusLooks[3]
