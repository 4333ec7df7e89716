/**
 * A label whose text goes beyond its paper gets all of it smaller, evenly and no more than needed:
 * a cup is made by what its label says. Only the browser knows how the text breaks in its fonts.
 */
export function fitToPaper(label: string): string {
  const page = new DOMParser().parseFromString(label, 'text/html')
  const { body } = page
  const last = body.lastElementChild
  if (!last) return label
  const box = document.createElement('div')
  // As on paper: the fonts also depend on the language of the page around.
  box.style.cssText = 'all: initial; position: fixed; visibility: hidden; overflow-wrap: break-word'
  const smaller = document.createElement('style')
  // In a shadow tree, the label's rules and those around it do not reach each other.
  box.attachShadow({ mode: 'open' }).append(page.querySelector('style')!, smaller, body)
  document.body.append(box)
  try {
    const paperEnd = body.getBoundingClientRect().top + body.clientTop + body.clientHeight
    if (last.getBoundingClientRect().bottom <= paperEnd) return label
    const { offsetWidth: width, offsetHeight: height } = body
    const rule = (zoom: number) =>
      `body { zoom: ${zoom}; width: ${width / zoom}px; height: ${height / zoom}px }`
    let [fitting, tooLarge] = [0.1, 1]
    while (tooLarge - fitting > 0.01) {
      const zoom = (fitting + tooLarge) / 2
      smaller.textContent = rule(zoom)
      // Labels lie a little askew in their printer, so that smaller text keeps its margin.
      if (body.scrollHeight > body.clientHeight) tooLarge = zoom
      else fitting = zoom
    }
    return label.replace('</style>', `${rule(fitting)}</style>`)
  } finally {
    box.remove()
  }
}
