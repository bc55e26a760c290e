import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'

/** What can move without changing what a card says or where its buttons are. */
const MOVING_PROPERTIES = new Set([
  ...['opacity', 'transform', 'rotate', 'scale', 'translate', 'filter', 'color', 'background-color', 'border-color'],
  ...['background-position', 'stroke', 'fill', 'stroke-dasharray', 'stroke-dashoffset', 'offset-distance'],
  ...['animation-timing-function'],
])
const KEYFRAMES = /@(?:-[a-z]+-)?keyframes(?![\w-])/gi
const ANIMATION = /(^|[{;])\s?(?:-[a-z]{1,10}-)?animation[\w-]{0,40}\s?:[^;}]*/gi

export interface CleanCss {
  readonly css: string
  /** With animations, where they keep to the rules. */
  readonly animatedCss: string | null
}

/** The styles of a card: they load nothing but pictures of the media store, and leave no element of the page. */
export function cleanCss(text: string): CleanCss {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must go
  const plain = withoutComments(text.replace(/[\x00-\x08\x0b-\x1f\x7f]/g, '').replace(/\s+/g, ' '))
  // A backslash can spell anything, and "</" would end the element in which the styles stand.
  if (/\\|<\/|@import|expression\s?\(/i.test(plain)) return { css: '', animatedCss: null }
  const css = withCleanAddresses(plain)
  const { rest, blocks } = takeKeyframes(css)
  const isAnimated = rest.search(ANIMATION) >= 0 || blocks.length > 0
  const keepsRules = isAnimated && !/!\s?important/i.test(css) && blocks.every(isSoundKeyframes)
  return { css: rest.replace(ANIMATION, '$1'), animatedCss: keepsRules ? css : null }
}

function withoutComments(css: string): string {
  const parts: string[] = []
  let at = 0
  for (let start = css.indexOf('/*'); start >= 0; start = css.indexOf('/*', at)) {
    parts.push(css.slice(at, start))
    const end = css.indexOf('*/', start + 2)
    if (end < 0) return parts.join('')
    at = end + 2
  }
  return parts.join('') + css.slice(at)
}

function withCleanAddresses(css: string): string {
  const parts: string[] = []
  let at = 0
  for (const { index } of css.matchAll(/url\(/gi)) {
    if (index < at) continue
    const end = css.indexOf(')', index)
    const value = css.slice(index + 4, end < 0 ? css.length : end).trim()
    const address = /^(["']).*\1$/s.test(value) ? value.slice(1, -1).trim() : value
    parts.push(css.slice(at, index), parseBlobUrl(address) ? `url("${address}")` : 'none')
    if (end < 0) return parts.join('')
    at = end + 1
  }
  return parts.join('') + css.slice(at)
}

interface Keyframes {
  readonly prelude: string
  /** Null when it has no end. */
  readonly body: string | null
}

function takeKeyframes(css: string): { readonly rest: string; readonly blocks: readonly Keyframes[] } {
  const rest: string[] = []
  const blocks: Keyframes[] = []
  let at = 0
  for (const { index, 0: rule } of css.matchAll(KEYFRAMES)) {
    if (index < at) continue
    rest.push(css.slice(at, index))
    const open = css.indexOf('{', index)
    const close = open < 0 ? -1 : endOfBlock(css, open)
    blocks.push({
      prelude: css.slice(index + rule.length, open < 0 ? css.length : open),
      body: close < 0 ? null : css.slice(open + 1, close),
    })
    at = close < 0 ? css.length : close + 1
    if (close < 0) break
  }
  // What stood on both sides of one must not become a word, or the end of the element.
  return { rest: [...rest, css.slice(at)].join(' ').trim(), blocks }
}

function endOfBlock(css: string, open: number): number {
  let depth = 0
  for (let place = open; place < css.length; place++) {
    if (css[place] === '{') depth++
    else if (css[place] === '}' && --depth === 0) return place
  }
  return -1
}

function isSoundKeyframes({ prelude, body }: Keyframes): boolean {
  if (body === null || /["']/.test(prelude) || /["']/.test(body)) return false
  // Selector blocks, one level deep, and nothing else.
  const parts = body.split('}')
  if (parts.pop()?.trim()) return false
  return parts.every((part) => {
    const [selector, declarations, ...deeper] = part.split('{')
    if (!selector?.trim() || declarations === undefined || deeper.length) return false
    return declarations
      .split(';')
      .filter((one) => one.trim())
      .every((one) => MOVING_PROPERTIES.has((one.split(':', 1)[0] ?? '').trim().toLowerCase()))
  })
}
