/**
 * Describes two printer brands as plain data, from USB ids and name patterns to tests and fault
 * lists. Faults common to both brands come from one shared constant and three small builders,
 * which take the port, encoding or last remedy of the brand, while the fifth fault is written out
 * in each brand's own list. Both lists hold the same usbTrouble object, so changing it through one
 * brand would change the other. The only other logic is brandBefore: with the word 打印机 it gives
 * "XPrinter 打印机" but "GPrinter 佳博打印机", since \w matches no Chinese character.
 */
interface UsbModel {
  vendorId: number
  productId: number
  name: string
}

export interface Trouble {
  title: string
  causes: string[]
  remedies: string[]
  /** The remedies need the maker's driver. */
  linksDriver?: true
}

/**
 * These are the keys of a brand's tests. A brand offers a test by having its key there, so
 * xprinter, without drawer, has no test of the cash drawer.
 */
export type WizardTest = 'basic' | 'advanced' | 'drawer'

/** All in which the wizards of two brands differ. */
export interface Brand {
  name: string
  chineseName: string
  /** What running text calls the brand. */
  longName: string
  site: string
  /** The first is the usual one. */
  brandUsbIds: UsbModel[]
  /** The least number of digits in which a found USB id is written. */
  idDigits: number
  /**
   * Neither brand's pattern has the g flag. With it, test() would remember where it stopped, and
   * the same name could match in one call and fail in the next.
   */
  systemNames: RegExp
  portHint: string
  ports?: string[]
  /** The tests that it offers, with their descriptions. */
  tests: Partial<Record<WizardTest, string>>
  /**
   * Each title carries its own number, so the order here has to follow the titles, and an entry
   * put in between means renumbering those after it.
   */
  troubles: Trouble[]
}

const usbTrouble: Trouble = {
  title: '1. 检测不到 USB 打印机',
  causes: ['USB 线未插好或已损坏', '打印机未开机', '驱动未安装', 'USB 接口故障'],
  remedies: [
    '重新插拔或更换 USB 线',
    '确认打印机电源已打开',
    '安装厂家最新的驱动',
    '换一个 USB 接口',
  ],
  linksDriver: true,
}

/**
 * The ports are ready text for the middle of a sentence, so a brand with two passes '9100 和 6001'
 * rather than a list.
 */
const networkTrouble = (ports: string, lastRemedy: string): Trouble => ({
  title: '2. 网络打印机连接失败',
  causes: ['IP 地址有误', '网络不通', '被防火墙拦截'],
  remedies: [
    '打印网络配置页，核对 IP 地址',
    '用 ping 命令确认能连通打印机',
    `在防火墙中放行端口 ${ports}`,
    '确认打印机和电脑在同一网络',
    lastRemedy,
  ],
})

const garbledTrouble = (encoding: string, lastRemedy: string): Trouble => ({
  title: '3. 打印乱码或不打印',
  causes: ['字符编码不一致', '打印模式不对', '纸张规格不对', '指令集不兼容'],
  remedies: [
    '在 ESC/POS 和 HTML 两种打印模式之间切换',
    '核对纸张规格，确认打印机支持 ESC/POS 指令',
    `确认打印机的字符编码为 ${encoding}`,
    lastRemedy,
  ],
})

const slowTrouble = (title: string, cause: string, lastRemedy: string): Trouble => ({
  title,
  causes: ['USB 传输慢', '打印内容复杂', cause],
  remedies: ['改用网络连接', '换到 USB 3.0 接口', '简化打印内容', lastRemedy],
})

/**
 * The pair 0x0483 and 0x5743 also stands in the list of gprinter, so these ids alone do not tell
 * the two brands apart.
 */
export const xprinter: Brand = {
  name: 'XPrinter',
  chineseName: '芯烨',
  longName: 'XPrinter',
  site: 'https://www.xprinter.net',
  brandUsbIds: [
    { vendorId: 0x0483, productId: 0x070b, name: 'XPrinter USB 热敏打印机' },
    { vendorId: 0x0483, productId: 0x5743, name: 'XPrinter Thermal' },
    { vendorId: 0x154f, productId: 0x154f, name: 'XPrinter POS' },
    { vendorId: 0x0fe6, productId: 0x811e, name: 'XPrinter Label' },
  ],
  idDigits: 0,
  systemNames: /xprinter|芯烨/i,
  portHint: 'XPrinter 默认端口: 9100',
  tests: {
    basic: '打印简单的测试页面，包含文本和基本格式',
    advanced: '测试二维码、条码、图片等高级功能',
  },
  troubles: [
    usbTrouble,
    networkTrouble('9100', '重启打印机的网络模块'),
    garbledTrouble('GBK 或 UTF-8', '联系技术支持，获取该型号的配置'),
    slowTrouble('4. USB 打印速度很慢', 'USB 驱动过旧', '更新 USB 驱动'),
    {
      title: '5. 切纸不正常',
      causes: ['刀片磨损或卡纸', '纸张过厚', '切纸指令不匹配'],
      remedies: [
        '断电后清理刀片',
        '换用标准厚度的热敏纸',
        '确认打印机支持切纸指令',
        '联系售后维修',
      ],
    },
  ],
}

/**
 * In systemNames, gp- is tied neither to the start of a name nor to its case, so "Office GP-80"
 * matches as well.
 */
export const gprinter: Brand = {
  name: 'GPrinter',
  chineseName: '佳博',
  longName: 'GPrinter 佳博',
  site: 'https://www.gainscha.com',
  brandUsbIds: [
    { vendorId: 0x0483, productId: 0x5720, name: 'GPrinter USB 热敏打印机' },
    { vendorId: 0x0483, productId: 0x5740, name: 'GPrinter Thermal' },
    { vendorId: 0x0483, productId: 0x5743, name: 'GPrinter Label 标签机' },
    { vendorId: 0x0416, productId: 0x5011, name: 'GPrinter POS' },
    { vendorId: 0x0416, productId: 0xaabb, name: 'GPrinter Portable 便携' },
  ],
  idDigits: 4,
  systemNames: /gprinter|gainscha|佳博|gp-/i,
  portHint: '佳博常用端口: 9100, 6001',
  ports: ['标准端口: 9100', '佳博专用端口: 6001'],
  tests: { basic: '打印简单的测试页面', advanced: '测试二维码、条码', drawer: '测试蜂鸣器和钱箱' },
  troubles: [
    usbTrouble,
    networkTrouble('9100 和 6001', '改用端口 6001 再试'),
    garbledTrouble('GBK', '使用佳博的调试工具检查打印机设置'),
    slowTrouble('4. 打印速度慢', '打印浓度过高', '调整打印浓度和速度设置'),
    {
      title: '5. 钱箱不开启',
      causes: ['钱箱线未插好', '钱箱供电不足', '钱箱驱动电压设置不对'],
      remedies: [
        '检查钱箱线是否插在打印机的钱箱接口',
        '检查钱箱电源',
        '核对钱箱驱动电压设置',
        '更换钱箱线',
      ],
    },
  ],
}

/** The brand in front of a Chinese word: only Latin letters keep a blank from it. */
export const brandBefore = ({ longName }: Brand, word: string): string =>
  /\w$/.test(longName) ? `${longName} ${word}` : longName + word
