/** In another locale programs refuse Chinese texts or lose the Chinese names of files. */
export const chineseLocale = () => ({ ...process.env, LANGUAGE: 'zh_CN', LC_ALL: 'C.UTF-8' })
