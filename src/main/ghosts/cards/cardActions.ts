import { isGhostCardLink } from '@marnu/maker-shared/ghosts/hosts'
import { MAX_CARD_ACTIONS, MAX_LABEL_CHARS } from './limits'

/** Something in a card that can be pressed. */
export interface GhostCardAction {
  /** "link:3" for a link, by its place among all that can be pressed. */
  readonly id: string
  readonly label: string
  /** What is said to the agent then, in the plug-in's words. */
  readonly prompt?: string
  readonly url?: string
  readonly disabled: boolean
}

export const isCardActionId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w.:-]{1,64}$/.test(value) && !value.startsWith('link:')

const NAMED: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }
const LOOK_AHEAD = 256

/** What can be pressed in a clean card, in its order. */
export function projectGhostCardActions(html: string, mayLink: boolean): readonly GhostCardAction[] {
  // Its styles stand before all else.
  const text = html.split('</style>').at(-1) ?? ''
  const actions: GhostCardAction[] = []
  for (const { index, 0: tag, 1: name = '', 2: attributes = '' } of text.matchAll(/<([a-z][a-z\d]*)(\s[^<>]*)?>/gi)) {
    const read = (attribute: string) => attributeOf(attributes, attribute)
    const action = read('data-ghost-action')
    const link = read('data-ghost-link')
    const isAction = isCardActionId(action)
    if (!isAction && !(mayLink && isGhostCardLink(link))) continue
    const id = isAction ? action : `link:${actions.length}`
    const prompt = isAction ? read('data-ghost-prompt') : undefined
    actions.push({
      id,
      label: read('aria-label') || visibleText(text, index + tag.length, name) || (isAction ? action : (link ?? id)),
      ...(prompt !== undefined && { prompt }),
      ...(!isAction && link !== undefined && { url: link }),
      disabled: /\sdisabled(?:[\s=/]|$)/i.test(attributes.replace(/"[^"]*"/g, '""')),
    })
    if (actions.length === MAX_CARD_ACTIONS) break
  }
  return actions
}

function attributeOf(attributes: string, name: string): string | undefined {
  const value = new RegExp(`(?:^|\\s)${name}="([^"]*)"`, 'i').exec(attributes)?.[1]
  return value === undefined ? undefined : decodeText(value)
}

function visibleText(html: string, start: number, tag: string): string {
  const rest = html.slice(start, start + MAX_LABEL_CHARS * 8)
  const end = rest.toLowerCase().indexOf(`</${tag.toLowerCase()}`)
  const inner = end < 0 ? rest.slice(0, LOOK_AHEAD) : rest.slice(0, end)
  return decodeText(inner.replace(/<[^<>]*>/g, ''))
    .trim()
    .slice(0, MAX_LABEL_CHARS)
}

/** The plain text of what HTML has written in references. One that names no character stays as it is. */
export function decodeText(text: string): string {
  return text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(amp|lt|gt|quot|apos|nbsp));/gi, (whole, decimal, hex, name) => {
    if (name) return NAMED[String(name).toLowerCase()] ?? whole
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    const isCharacter = code >= 1 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff)
    return isCharacter ? String.fromCodePoint(code) : whole
  })
}
