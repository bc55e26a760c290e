import type { InteractiveCard } from '../types'

const CALLBACK_REF_PREFIX = 'r:'
const CALLBACK_REF_CAPACITY = 5000
const MAX_LABEL_CHARS = 60
/** Two of this length stand side by side. */
const PAIR_LABEL_CHARS = 16

interface Pressed {
  readonly buttonId: string
  readonly payload: Readonly<Record<string, unknown>>
}

/**
 * What a press means stays here: Telegram takes 64 bytes with a button. Buttons of an earlier run of the app don't work any
 * more, and neither do those of very old cards.
 */
export function createButtons(now: () => number = Date.now) {
  const refs = new Map<string, Pressed>()
  let counter = 0
  function encode(buttonId: string, payload: Pressed['payload']): string {
    const key = now().toString(36) + (++counter).toString(36)
    refs.set(key, { buttonId, payload })
    const [oldest] = refs.keys()
    if (refs.size > CALLBACK_REF_CAPACITY && oldest !== undefined) refs.delete(oldest)
    return CALLBACK_REF_PREFIX + key
  }
  return {
    decode: (data = ''): Pressed | undefined =>
      data.startsWith(CALLBACK_REF_PREFIX) ? refs.get(data.slice(CALLBACK_REF_PREFIX.length)) : undefined,
    keyboard({ buttons }: InteractiveCard) {
      const rows: { text: string; callback_data: string }[][] = []
      let isPairOpen = false
      for (const { id, label, payload = {} } of buttons) {
        const button = { text: label.slice(0, MAX_LABEL_CHARS), callback_data: encode(id, payload) }
        const isShort = label.length <= PAIR_LABEL_CHARS
        if (isShort && isPairOpen) rows.at(-1)?.push(button)
        else rows.push([button])
        isPairOpen = isShort && !isPairOpen
      }
      return { inline_keyboard: rows }
    },
  }
}

export type Buttons = ReturnType<typeof createButtons>
