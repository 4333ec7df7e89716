/** The folders of the image store. */
export const ImageCategory = {
  DISHES: 'dishes',
  STORE: 'store',
  CATEGORY: 'category',
  COMBO: 'combo',
  TABLE: 'table',
  LAYOUT: 'layout',
  TEMP: 'temp',
} as const

export type ImageCategory = (typeof ImageCategory)[keyof typeof ImageCategory]
