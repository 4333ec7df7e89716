/*
 * Draws the customer's screen from two events of the host. One merges settings into the shared
 * `config` and applies them to the page; the other brings a mode with its data, and the mode picks
 * the function that activates one section and fills it. Dish cards read `config` while they are
 * built, so a change to the dish images shows with the next order update. Without the bridge on
 * `window` nothing is listened to, and only an error is logged.
 */
import { escapeHtml } from '@/common/html'
import { yuanText } from '@/common/money'
import type { Screen } from '@/host/services/customerDisplay/screens'

/**
 * Picks the data of one mode out of the `Screen` union, so a changed screen shows up as a type
 * error in the function that draws it.
 */
type Data<Mode> = Extract<Screen, { mode: Mode }>['data']
type Medium = HTMLImageElement | HTMLVideoElement

const config = {
  fontSize: 'medium',
  themeColor: '#ff6b00',
  backgroundColor: '#000000',
  showDishImages: true,
}

const element = <E = HTMLElement>(id: string) => document.getElementById(id) as E

/** Without a text the line takes no room. */
function write(id: string, text: string | false | undefined) {
  // Callers pass `condition && text`, so a failed condition arrives as `false` and empties the
  // line.
  element(id).textContent = text || ''
  element(id).hidden = !text
}

function showMedium(id: string, address: string | false | null | undefined) {
  const medium = element<Medium>(id)
  medium.hidden = !address
  // A null or false assigned to `src` would become text and be loaded as an address. The former
  // source stays in place, hidden.
  if (address) medium.src = address
}

function switchScreen(id: string) {
  for (const screen of document.querySelectorAll('section'))
    screen.classList.toggle('active', screen.id === id)
  // Out of sight a video would still take the till's processor.
  for (const video of document.querySelectorAll('video')) video.pause()
}

function applyConfig() {
  // The colour that the window began with.
  document.adoptedStyleSheets = []
  // Assigning the whole class name also drops the font class of the former settings.
  document.body.className = `font-${config.fontSize}`
  // An empty text removes the property from the element.
  document.documentElement.style.setProperty('--theme-color', config.themeColor || '')
  document.documentElement.style.setProperty('--background', config.backgroundColor || '')
}

function showIdle({ content }: Partial<Data<'idle'>>) {
  // The switch has to come first: it pauses every video, and setting `src` afterwards loads the
  // chosen one anew.
  switchScreen('idleScreen')
  // A video or image without a path counts as none, and the text takes its place.
  const video = content?.type === 'video' && content.videoPath
  const image = content?.type === 'image' && content.imagePath
  showMedium('idleVideo', video)
  showMedium('idleImage', image)
  const text = element('idleText')
  text.hidden = !!(video || image)
  // Content without a text gets the greeting; without any content the text on the page stays as it
  // was.
  if (content && !text.hidden) text.textContent = content.text || '欢迎光临'
}

/**
 * The result goes into `innerHTML`, so the order's values pass `escapeHtml` first, the image's
 * address included.
 */
const card = (item: Data<'order'>['items'][number]) => `
  <li>
    ${config.showDishImages && item.image ? `<img src="${escapeHtml(item.image)}" alt="">` : ''}
    <div>
      <p class="name">${escapeHtml(item.name)}</p>
      ${item.specifications && `<p class="specifications">${escapeHtml(item.specifications)}</p>`}
      <p class="sum">
        <span>x ${escapeHtml(item.quantity)}</span>
        <span class="amount">${escapeHtml(yuanText(item.subtotal))}</span>
      </p>
    </div>
  </li>`

const total = ({ label, text }: NonNullable<Data<'order'>['totals']>[number]) =>
  `<span>${escapeHtml(label)} <b>${escapeHtml(text)}</b></span>`

function showOrder({ customerNo, totalAmount, totals, items }: Data<'order'>) {
  switchScreen('orderScreen')
  write('customerNo', customerNo && `顾客编号：${customerNo}`)
  write('totalAmount', yuanText(totalAmount))
  // Dishes that are paid as they are need no second total.
  const leading = totals && totals.length > 2 ? totals.slice(0, -1) : []
  // Of three totals the first two appear here; with one or two the line is hidden.
  element('orderTotals').innerHTML = leading.map(total).join('')
  element('orderTotals').hidden = !leading.length
  const list = element('orderItems')
  list.innerHTML = items.map(card).join('')
  // Guests can't scroll, and look for the dish that they have just named.
  list.scrollTop = list.scrollHeight
}

function showPayment({ amount, message, qrCode }: Data<'payment'>) {
  switchScreen('paymentScreen')
  write('paymentAmount', yuanText(amount))
  write('paymentMessage', message || '请支付')
  element('paymentQR').hidden = !qrCode
  showMedium('paymentQRImage', qrCode)
}

function showPaymentComplete({ success, amount, change, message }: Data<'payment-complete'>) {
  switchScreen('paymentCompleteScreen')
  write('completeIcon', success ? '✓' : '✗')
  element('completeIcon').classList.toggle('failed', !success)
  write('completeAmount', yuanText(amount))
  // With a change of 0 `write` gets `false` and hides the line.
  write('completeChange', change > 0 && `找零：${yuanText(change)}`)
  write('completeMessage', message || '支付成功，感谢惠顾！')
}

function showPromotion({ video, image, title, description }: Data<'promotion'>) {
  switchScreen('promotionScreen')
  showMedium('promotionVideo', video)
  // A video goes before an image: when both are given, `false` arrives here and hides the image.
  showMedium('promotionImage', !video && image)
  write('promotionTitle', title)
  write('promotionDescription', description)
}

function showCallNumber({ number, message }: Data<'call-number'>) {
  switchScreen('callNumberScreen')
  write('callNumberValue', number)
  write('callNumberMessage', message || '请到取餐台取餐')
}

function handleUpdate({ mode, data }: Screen) {
  // The mode narrows `data` as well, because both are taken from the same union member. A mode
  // that no case names leaves the screen as it is.
  switch (mode) {
    case 'idle':
      return showIdle(data)
    case 'order':
      return showOrder(data)
    case 'payment':
      return showPayment(data)
    case 'payment-complete':
      return showPaymentComplete(data)
    case 'promotion':
      return showPromotion(data)
    case 'call-number':
      return showCallNumber(data)
  }
}

/**
 * Hides a medium that failed to load; `showMedium` brings its element back with the next address.
 */
function hideBrokenMedium({ target }: Event) {
  const medium = target as Medium
  medium.hidden = true
  if (medium.id === 'paymentQRImage') console.error('二维码图片加载失败')
}

function init() {
  // Load errors don't bubble. Only the capture phase, chosen by `true`, brings them to the
  // document, also for dish images that are inserted later.
  document.addEventListener('error', hideBrokenMedium, true)
  window.mensaro.events.on('customer-screen:config', (_delivery, received) => {
    // Merging keeps the object that the drawing functions read, and settings that were not sent
    // keep their values.
    Object.assign(config, received)
    applyConfig()
  })
  window.mensaro.events.on('customer-screen:update', (_delivery, screen) => handleUpdate(screen))
}

if (window.mensaro) init()
else console.error('客户显示屏无法连接主程序')
