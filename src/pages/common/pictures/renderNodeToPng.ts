/** Pixels for each one of the page, as far as the picture doesn't become larger than a canvas can be. */
const SCALE = 2
const MAX_EDGE = 16_000
const MAX_PIXELS = 120_000_000

const XHTML = 'http://www.w3.org/1999/xhtml'

/**
 * Draws a part of the page as it looks there. Its pictures must be data already: what is drawn this way loads nothing.
 */
export async function renderNodeToPng(
  element: HTMLElement,
  { background }: { readonly background: string },
): Promise<Blob> {
  const { scrollWidth: width, scrollHeight: height } = element
  if (!width || !height) throw new Error('there is nothing to draw')
  const address = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(await toSvg(element, width, height))}`
  return renderSvgToPng(address, { width, height, background })
}

/** Draws a picture of lines sharply enough for a fine screen. Its address must be data: only then may it be read back. */
export async function renderSvgToPng(
  address: string,
  { width, height, background }: { readonly width: number; readonly height: number; readonly background: string },
): Promise<Blob> {
  const fitting = Math.min(SCALE, MAX_EDGE / Math.max(width, height), Math.sqrt(MAX_PIXELS / (width * height)))
  const image = new Image()
  image.src = address
  await image.decode()
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.floor(width * fitting))
  canvas.height = Math.max(1, Math.floor(height * fitting))
  const context = canvas.getContext('2d')
  if (!context) throw new Error('canvas unavailable')
  context.fillStyle = background
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return toBlob(canvas, 'image/png')
}

export async function toBlob(canvas: HTMLCanvasElement, type: string, quality?: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality))
  if (!blob) throw new Error('encode failed')
  return blob
}

/** A document of its own, which has the styles of the page and stands at the same place of its theme and language. */
async function toSvg(element: HTMLElement, width: number, height: number): Promise<string> {
  const svg = document.implementation.createDocument('http://www.w3.org/2000/svg', 'svg').documentElement
  for (const { name, value } of document.documentElement.attributes) svg.setAttribute(name, value)
  svg.setAttribute('width', String(width))
  svg.setAttribute('height', String(height))
  const frame = document.createElementNS(svg.namespaceURI, 'foreignObject')
  frame.setAttribute('width', '100%')
  frame.setAttribute('height', '100%')
  const style = document.createElementNS(XHTML, 'style')
  // The picture is taken at the first moment of every animation.
  style.textContent = `${await pageStyles()}\n*, *::before, *::after { animation: none !important; transition: none !important }`
  const body = document.createElementNS(XHTML, 'body')
  for (const { name, value } of document.body.attributes) body.setAttribute(name, value)
  const copy = element.cloneNode(true) as HTMLElement
  copy.style.position = 'static'
  body.append(copy)
  frame.append(style, body)
  svg.append(frame)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: XML has no place for them, and answers can hold them
  return new XMLSerializer().serializeToString(svg).replace(/[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/g, '')
}

async function pageStyles(): Promise<string> {
  const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules])
  const texts = rules.map((rule) => (rule instanceof CSSFontFaceRule ? embedFont(rule) : rule.cssText))
  return (await Promise.all(texts)).join('\n')
}

/** A font that the page uses comes along. */
async function embedFont(rule: CSSFontFaceRule): Promise<string> {
  const property = (name: string) => rule.style.getPropertyValue(name).replace(/^["']|["']$/g, '')
  const isUsed = [...document.fonts].some(
    ({ status, family, weight, style }) =>
      status === 'loaded' &&
      family.replace(/^["']|["']$/g, '') === property('font-family') &&
      weight === (property('font-weight') || 'normal') &&
      style === (property('font-style') || 'normal'),
  )
  const [source, address] = /url\(["']?([^"')]+)["']?\)/.exec(rule.cssText) ?? []
  if (!source || !address) return rule.cssText
  if (!isUsed) return ''
  const font = await fetch(new URL(address, rule.parentStyleSheet?.href ?? document.baseURI))
  return rule.cssText.replace(source, `url("${await toDataUrl(await font.blob())}")`)
}

export function toDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error('the data can’t be read'))
    reader.readAsDataURL(blob)
  })
}
