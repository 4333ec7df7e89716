/**
 * Describes how the customer display looks and what it shows while idle, with a full set of
 * defaults: switched off, but with promotions and dish images on and a greeting as text. In the
 * idle content `type` decides which of the optional fields counts.
 */
export interface IdleContent {
  type: 'text' | 'image' | 'video'
  text?: string
  imagePath?: string
  videoPath?: string
}

export interface DisplayConfig {
  enabled: boolean
  /** -1 lets the till choose. */
  displayIndex: number
  /** Seconds after the last order screen; 0 is never. */
  idleTimeout: number
  showPromotions: boolean
  showDishImages: boolean
  fontSize: string
  themeColor: string
  backgroundColor: string
  idleContent: IdleContent
}

export const defaultDisplayConfig: DisplayConfig = {
  enabled: false,
  displayIndex: -1,
  idleTimeout: 30,
  showPromotions: true,
  showDishImages: true,
  fontSize: 'medium',
  themeColor: '#ff6b00',
  backgroundColor: '#000000',
  idleContent: { type: 'text', text: '欢迎光临', imagePath: '', videoPath: '' },
}
