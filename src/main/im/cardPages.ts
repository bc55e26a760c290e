import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { InteractiveCard, InteractiveCardButton } from './types'

/** More of them are no list to choose from, and some platforms take no more. */
const MAX_BUTTONS = 25
export const PAGE_BUTTON_ID = 'card:page'
const MAX_TURNED = 500
/** They close every card, and stand on each of its pages. */
const CONTROLS = /^(?:control:(?:exit|back)|project:(?:dialogue|cancel)|ask:multi-submit)$/

/** The buttons of one page of a card; beside those of a longer list, two that turn it. */
export function pageOfButtons(buttons: readonly InteractiveCardButton[], page = 0): readonly InteractiveCardButton[] {
  if (buttons.length <= MAX_BUTTONS) return buttons
  const firstControl = buttons.findLastIndex(({ id }) => !CONTROLS.test(id)) + 1
  const [choices, controls] = [buttons.slice(0, firstControl), buttons.slice(firstControl).slice(3 - MAX_BUTTONS)]
  const size = MAX_BUTTONS - controls.length - 2
  const last = Math.max(0, Math.ceil(choices.length / size) - 1)
  const now = Math.min(Math.max(0, Math.trunc(page) || 0), last)
  const turn = (label: string, to: number): InteractiveCardButton => ({
    ...{ id: PAGE_BUTTON_ID, label, payload: { page: Math.min(Math.max(0, to), last) } },
  })
  return [
    ...choices.slice(now * size, (now + 1) * size),
    turn(`◀ ${now + 1}/${last + 1}`, now - 1),
    turn('▶', now + 1),
    ...controls,
  ]
}

/** To which page each card was turned. It stays there while the same buttons stand on it, whatever they are marked with. */
export function createTurnedPages() {
  const turned = new BoundedMap<string, { readonly choices: string; readonly page: number }>(MAX_TURNED)
  const choicesOf = ({ buttons }: InteractiveCard) => JSON.stringify(buttons.map(({ id, payload }) => [id, payload]))
  return {
    note: (messageId: string, card: InteractiveCard, page: number) =>
      void turned.set(messageId, { choices: choicesOf(card), page }),
    of(messageId: string, card: InteractiveCard): number {
      const { choices, page = 0 } = turned.get(messageId) ?? {}
      return choices === undefined || choices !== choicesOf(card) ? 0 : page
    },
  }
}
