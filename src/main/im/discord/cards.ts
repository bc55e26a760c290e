/*
 * Turns interactive cards into Discord message bodies, and the custom id of a pressed button back
 * into its meaning. The two directions share state: `encode` stores what is too long for a custom
 * id, and `decode` looks it up. Which card stands under which message is remembered too, so that
 * `turn` can note a new page and `message`, given the same message id, then builds that page.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { createTurnedPages, PAGE_BUTTON_ID, pageOfButtons } from '../cardPages'
import type { ImCardAction, InteractiveCard } from '../types'

const CUSTOM_ID_LIMIT = 100
const REF_PREFIX = 'ref:'
const REF_CACHE_CAPACITY = 5000
const BUTTONS_PER_ROW = 5
const MAX_LABEL_CHARS = 80
const MAX_TITLE_CHARS = 256
export const MAX_DESCRIPTION_CHARS = 4000
const MAX_KNOWN_CARDS = 500
const STYLES = { primary: 1, default: 2, danger: 4 } as const

type Pressed = Pick<ImCardAction, 'buttonId' | 'payload'>

/** What buttons mean. Small meanings travel with them and outlast the app; others stay here. */
export function createCards() {
  const refs = new BoundedMap<string, Pressed>(REF_CACHE_CAPACITY)
  const shown = new BoundedMap<string, InteractiveCard>(MAX_KNOWN_CARDS)
  const pages = createTurnedPages()
  let counter = 0

  // `yes` with an empty payload becomes `{"i":"yes","p":{}}`, 18 characters, and travels whole.
  // Above 100 only a token does; the counter keeps tokens of the same millisecond apart. JSON
  // starts with a brace, so it is never mistaken for a `ref:`.
  function encode(buttonId: string, payload: Pressed['payload']): string {
    const text = JSON.stringify({ i: buttonId, p: payload })
    if (text.length <= CUSTOM_ID_LIMIT) return text
    const token = `${Date.now().toString(36)}-${(++counter).toString(36)}`
    refs.set(token, { buttonId, payload })
    return REF_PREFIX + token
  }

  function decode(customId: string): Pressed | undefined {
    if (customId.startsWith(REF_PREFIX)) return refs.get(customId.slice(REF_PREFIX.length))
    const { i, p } = parseJsonRecord(customId) ?? {}
    return typeof i === 'string' && i ? { buttonId: i, payload: isRecord(p) ? p : {} } : undefined
  }

  return {
    decode,
    /** The page that a press turns to. Of a card of an earlier run nobody knows the others. */
    turn(messageId: string, { buttonId, payload }: Pressed) {
      // `undefined` means an ordinary button, while an object without a card means a page button
      // whose card is forgotten. Callers have to tell the two apart.
      if (buttonId !== PAGE_BUTTON_ID) return undefined
      const card = shown.get(messageId)
      if (card) pages.note(messageId, card, Number(payload.page))
      return { card }
    },
    remember: (messageId: string, card: InteractiveCard) => void shown.set(messageId, card),
    /** It was shown since the start of the app. */
    isKnown: (messageId: string) => shown.has(messageId),
    /** With a `messageId` at the page to which the card there was turned. */
    message(card: InteractiveCard, messageId?: string) {
      const { title, body = '', buttons } = card
      const chosen = pageOfButtons(buttons, messageId === undefined ? 0 : pages.of(messageId, card))
      const components = []
      // Twelve chosen buttons make rows of 5, 5 and 2; none make no row.
      for (let at = 0; at < chosen.length; at += BUTTONS_PER_ROW) {
        const row = chosen.slice(at, at + BUTTONS_PER_ROW).map(({ id, label, type = 'default', payload = {} }) => ({
          ...{ type: 2, style: STYLES[type], label: label.slice(0, MAX_LABEL_CHARS), custom_id: encode(id, payload) },
        }))
        components.push({ type: 1, components: row })
      }
      const embed = {
        ...(title && { title: title.slice(0, MAX_TITLE_CHARS) }),
        description: body.slice(0, MAX_DESCRIPTION_CHARS) || ' ',
      }
      return { content: '', embeds: [embed], components }
    },
  }
}
