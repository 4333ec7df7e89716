/** How a failure begins when nobody knows whether the request was carried out. */
export const lostReplies = {
  silence: '请求超时',
  cutOff: '请求失败',
  unreadable: '解析响应失败',
  hostGone: '与主程序的连接已中断',
}

export const isLostReply = (message: string): boolean =>
  Object.values(lostReplies).some((beginning) => message.startsWith(beginning))
