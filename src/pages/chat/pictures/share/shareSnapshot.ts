import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { toDataUrl } from '../../../common/pictures/renderNodeToPng'
import { createPageLogger } from '../../../log'
import { rewriteTextNodes } from './rewriteTextNodes'

const log = createPageLogger('renderer/share-image')

/** What only the page has a use for. */
const CONTROLS = 'footer, [aria-hidden="true"]:empty, [role="status"]'

/** A copy of what stands in the conversation that needs nothing of the page any more but its styles. */
export async function takeSnapshot(message: HTMLElement, place: HTMLElement): Promise<void> {
  const copy = message.cloneNode(true) as HTMLElement
  for (const control of copy.querySelectorAll(CONTROLS)) control.remove()
  place.append(copy)
  hideSecrets(copy)
  await inlineShareImages(copy)
  expandScrollableAreas(copy)
  // The frames around what was wider than the page grow with it.
  copy.style.width = `${copy.scrollWidth}px`
}

/** An image becomes data, or goes: a picture with a hole is better than none. */
export async function inlineShareImages(root: HTMLElement): Promise<void> {
  await Promise.all([...root.querySelectorAll('img')].map(inlineImage))
}

async function inlineImage(image: HTMLImageElement): Promise<void> {
  const source = image.getAttribute('src') ?? ''
  if (!source) return image.remove()
  if (source.startsWith('data:')) return
  const isRelative = !/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(source)
  if (!isRelative && !source.startsWith('blob:')) {
    log.warn('share image: unreachable image source, dropping', source.slice(0, 16))
    return image.remove()
  }
  try {
    const data = await fetchAssetAsDataUrl(source)
    image.loading = 'eager'
    image.removeAttribute('srcset')
    image.src = data
    await image.decode()
  } catch (failure) {
    log.warn('share image: failed to inline image, dropping', failure)
    image.remove()
  }
}

async function fetchAssetAsDataUrl(address: string): Promise<string> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`share image asset fetch failed (${answer.status})`)
  const body = await answer.blob()
  if (!body.type.startsWith('image/')) throw new Error('share image asset is not an image')
  return toDataUrl(body)
}

/** What scrolls on the page is seen whole. All is measured before anything changes. */
function expandScrollableAreas(root: HTMLElement): void {
  const scrolling = [...root.querySelectorAll<HTMLElement>('*')].flatMap((element) => {
    const { overflowX, overflowY } = getComputedStyle(element)
    if (![overflowX, overflowY].some((overflow) => overflow === 'auto' || overflow === 'scroll')) return []
    const { scrollWidth, clientWidth, scrollHeight, clientHeight } = element
    return [{ element, wider: scrollWidth > clientWidth ? scrollWidth : 0, isTaller: scrollHeight > clientHeight }]
  })
  for (const { element, wider, isTaller } of scrolling) {
    element.style.overflow = 'visible'
    if (wider) Object.assign(element.style, { width: `${wider}px`, maxWidth: 'none' })
    if (isTaller) Object.assign(element.style, { height: 'auto', maxHeight: 'none' })
  }
}

/** A picture can't be searched for a key that it gives away. */
function hideSecrets(root: HTMLElement): void {
  for (const block of root.querySelectorAll('p, li, pre, td, th, h1, h2, h3, h4, h5, h6')) {
    const nodes: Text[] = []
    const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
    while (walker.nextNode()) nodes.push(walker.currentNode as Text)
    const text = nodes.map(({ data }) => data).join('')
    const clean = redactSensitiveText(text)
    if (clean !== text) rewriteTextNodes(nodes, clean)
  }
}
