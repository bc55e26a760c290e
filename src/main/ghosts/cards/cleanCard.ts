/*
 * Turns the HTML that a plug-in gives into HTML for a conversation, or into a reason for refusing
 * it. Type, length and number of "<" are checked before the parser sees anything. Then one
 * sanitizing pass rebuilds the attributes of each element, holds them against the lists below, and
 * gathers the style elements into a single one in front. That pass makes the still card. A second
 * pass makes the moving one, if there are animations and all of them keep to the rules.
 */
import { isGhostCardLink } from '@marnu/maker-shared/ghosts/hosts'
import { parseBlobUrl, SERVED_MEDIA_PREFIX } from '@marnu/maker-shared/mediaAddress'
import sanitizeHtml, { type Attributes, type IOptions } from 'sanitize-html'
import { isCardActionId } from './cardActions'
import { cleanCss } from './cleanCss'
import { MAX_CARD_CHARS, MAX_CARD_ELEMENTS } from './limits'

/**
 * With `animatedHtml` null the still `html` is all there is: nothing moves, or some style broke
 * the rules for moving.
 */
export type CleanCard =
  | { readonly ok: true; readonly html: string; readonly animatedHtml: string | null }
  | { readonly ok: false; readonly reason: string }

const DRAWING = ['svg', 'g', 'path', 'circle', 'ellipse', 'line', 'polyline', 'polygon', 'rect', 'text', 'tspan']
/**
 * `style` has to be allowed, or its text would not reach the filter in `render`, which takes the
 * element out again.
 */
const TAGS = [
  ...['div', 'section', 'article', 'header', 'footer', 'figure', 'figcaption', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6'],
  ...['p', 'span', 'strong', 'em', 'b', 'i', 'u', 's', 'small', 'mark', 'sub', 'sup', 'code', 'pre', 'blockquote'],
  ...['br', 'hr', 'wbr', 'ul', 'ol', 'li', 'dl', 'dt', 'dd', 'time', 'kbd', 'details', 'summary', 'progress', 'meter'],
  ...['table', 'caption', 'thead', 'tbody', 'tfoot', 'tr', 'th', 'td', 'img', 'button', 'a', 'style'],
  ...DRAWING,
]
const DRAWN = [
  ...['viewBox', 'd', 'cx', 'cy', 'r', 'rx', 'ry', 'x', 'y', 'x1', 'y1', 'x2', 'y2', 'points', 'transform', 'fill'],
  ...['stroke', 'stroke-width', 'stroke-linecap', 'stroke-linejoin', 'stroke-dasharray', 'opacity', 'text-anchor'],
  ...['width', 'height', 'font-size', 'fill-rule', 'clip-rule'],
]
/**
 * Compared after `cleanAttributes` has run, so what that one sets itself, such as `role` or
 * `data-ghost-link`, must stand here too.
 */
const ON_EVERY_ELEMENT = [
  ...['class', 'id', 'style', 'title', 'dir', 'lang', 'role', 'tabindex', 'aria-label', 'aria-hidden'],
  ...['data-ghost-action', 'data-ghost-prompt', 'data-ghost-link', 'disabled'],
]

/**
 * Attribute names keep their case, since a lower-case `viewBox` would match nothing in `DRAWN`. No
 * list has `href`, so an `a` leads nowhere by itself.
 */
const OPTIONS: IOptions = {
  allowedTags: TAGS,
  allowedAttributes: {
    '*': ON_EVERY_ELEMENT,
    img: ['src', 'alt', 'width', 'height'],
    td: ['colspan', 'rowspan'],
    th: ['colspan', 'rowspan', 'scope'],
    details: ['open'],
    progress: ['value', 'max'],
    meter: ['value', 'max', 'min', 'low', 'high', 'optimum'],
    time: ['datetime'],
    ...Object.fromEntries(DRAWING.map((tag) => [tag, DRAWN])),
  },
  allowedSchemes: ['marnu-media'],
  // What it says is looked at here.
  allowVulnerableTags: true,
  parseStyleAttributes: false,
  parser: { lowerCaseAttributeNames: false },
}

/** The card as it may stand in a conversation: no scripts, no frames, no forms, nothing from the network. */
export function cleanCard(html: unknown, mayLink: boolean): CleanCard {
  if (typeof html !== 'string') return { ok: false, reason: 'html must be a string' }
  if (html.length > MAX_CARD_CHARS) return { ok: false, reason: `html is longer than ${MAX_CARD_CHARS} characters` }
  // An opening and a closing tag have a "<" each, hence the factor of two: 3,999 of them make
  // 4,000 pieces and pass, one more is refused. The limit lets `split` stop there.
  if (html.split('<', MAX_CARD_ELEMENTS * 2 + 1).length > MAX_CARD_ELEMENTS * 2) {
    return { ok: false, reason: `html has more than ${MAX_CARD_ELEMENTS} elements` }
  }
  const still = render(html, mayLink, false)
  const { text, isAnimated, keepsRules } = still
  // Text counts, and so do four elements that show something without any. Styles lose their text
  // here, so a card of nothing but styles and empty boxes is refused.
  if (!sanitizeHtml(text, { allowedTags: ['img', 'svg', 'progress', 'meter'], allowedAttributes: {} }).trim()) {
    return { ok: false, reason: 'html shows nothing' }
  }
  // Starts from the given html again, because `text` has already lost its animations.
  const animatedHtml = isAnimated && keepsRules ? render(html, mayLink, true).text : null
  return { ok: true, html: text, animatedHtml }
}

function render(html: string, mayLink: boolean, isMoving: boolean) {
  let isAnimated = false
  let keepsRules = true
  // Serves style attributes and style elements alike, so both flags speak for the whole card once
  // the pass is over.
  const clean = (css: string): string => {
    const { css: still, animatedCss } = cleanCss(css)
    isAnimated ||= animatedCss !== null
    // One that breaks the rules keeps the whole card still.
    if (animatedCss === null && still !== css && /animation|keyframes/i.test(css)) keepsRules = false
    return isMoving && animatedCss !== null ? animatedCss : still
  }
  const styles: string[] = []
  const body = sanitizeHtml(html, {
    ...OPTIONS,
    transformTags: {
      '*': (tagName, attribs) => ({ tagName, attribs: cleanAttributes(tagName, attribs, mayLink, clean) }),
    },
    exclusiveFilter({ tag, text }) {
      if (tag !== 'style') return false
      styles.push(clean(text))
      return true
    },
  })
  const style = styles.filter(Boolean).join('\n')
  return { text: style ? `<style>${style}</style>${body}` : body, isAnimated, keepsRules }
}

function cleanAttributes(
  tag: string,
  { style, src, ...given }: Attributes,
  mayLink: boolean,
  clean: (css: string) => string,
): Attributes {
  // Taken out here, these come back only on conditions: a prompt needs a known action, a link
  // needs `mayLink`, and an action wins over a link.
  const { 'data-ghost-action': action, 'data-ghost-link': link, 'data-ghost-prompt': prompt, ...others } = given
  const isAction = isCardActionId(action)
  const isLink = !isAction && mayLink && isGhostCardLink(link)
  const css = style && clean(style)
  const picture = src && storedPicture(src)
  // Later entries win, so the `role` and `tabindex` set at the end replace those of the plug-in.
  return {
    ...others,
    ...(css && { style: css }),
    ...(picture && { src: picture }),
    ...(isAction && { 'data-ghost-action': action, ...(prompt && { 'data-ghost-prompt': prompt }) }),
    ...(isLink && { 'data-ghost-link': link }),
    // So that the keyboard gets there, too.
    ...((isAction || isLink) && tag !== 'button' && { role: isLink ? 'link' : 'button', tabindex: '0' }),
  }
}

/** Its pages have pictures below "/media/", and cards may name them like that. */
function storedPicture(src: string): string | undefined {
  // `/media/a.png` leaves `a.png`; a name without the prefix is taken whole. `parseBlobUrl` then
  // decides.
  const name = src.split(SERVED_MEDIA_PREFIX).at(-1) ?? ''
  const address = src.startsWith('marnu-media:') ? src : `marnu-media://blobs/${name}`
  return parseBlobUrl(address) ? address : undefined
}
