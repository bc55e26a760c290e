import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { createTurnedPages, PAGE_BUTTON_ID, pageOfButtons } from '../cardPages'
import type { InteractiveCard } from '../types'

const CALLBACK_REF_PREFIX = 'r:'
const CALLBACK_REF_CAPACITY = 5000
const MAX_LABEL_CHARS = 60
/** Two of this length stand side by side. */
const PAIR_LABEL_CHARS = 16

interface Pressed {
  readonly buttonId: string
  readonly payload: Readonly<Record<string, unknown>>
  /** It turns the pages of this card. */
  readonly turns?: InteractiveCard | undefined
}

/**
 * What a press means stays here: Telegram takes 64 bytes with a button. Buttons of an earlier run of the app don't work any
 * more, and neither do those of very old cards.
 */
export function createButtons(now: () => number = Date.now) {
  const refs = new BoundedMap<string, Pressed>(CALLBACK_REF_CAPACITY)
  const pages = createTurnedPages()
  let counter = 0
  function encode(pressed: Pressed): string {
    const key = now().toString(36) + (++counter).toString(36)
    refs.set(key, pressed)
    return CALLBACK_REF_PREFIX + key
  }
  function keyboard(card: InteractiveCard, page = 0) {
    const rows: { text: string; callback_data: string }[][] = []
    let isPairOpen = false
    for (const { id: buttonId, label, payload = {} } of pageOfButtons(card.buttons, page)) {
      const turns = buttonId === PAGE_BUTTON_ID ? card : undefined
      const button = { text: label.slice(0, MAX_LABEL_CHARS), callback_data: encode({ buttonId, payload, turns }) }
      const isShort = label.length <= PAIR_LABEL_CHARS
      if (isShort && isPairOpen) rows.at(-1)?.push(button)
      else rows.push([button])
      isPairOpen = isShort && !isPairOpen
    }
    return { inline_keyboard: rows }
  }
  return {
    decode: (data = ''): Pressed | undefined =>
      data.startsWith(CALLBACK_REF_PREFIX) ? refs.get(data.slice(CALLBACK_REF_PREFIX.length)) : undefined,
    keyboard,
    /** Of a card that is there already: another page of it, or the one that it shows. */
    keyboardAt(messageId: string, card: InteractiveCard, page = pages.of(messageId, card)) {
      pages.note(messageId, card, page)
      return keyboard(card, page)
    },
  }
}

export type Buttons = ReturnType<typeof createButtons>
