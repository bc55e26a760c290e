import { PICKER_KINDS, type ViewRectangle } from '@marnu/maker-shared/webBrowserView'
import type { TellWord } from './words'

/** As wide as the sign in a date field that opens its calendar. */
const SIGN_PX = 30
const MOST_CHOICES = 5000

/** The fields whose choices wait for an answer. */
const asked = new Map<number, HTMLSelectElement | HTMLInputElement>()
let count = 0

const placeOf = (field: Element): ViewRectangle => {
  const { x, y, width, height } = field.getBoundingClientRect()
  return { x, y, width, height }
}

const ask = (field: HTMLSelectElement | HTMLInputElement) => {
  asked.clear()
  asked.set(++count, field)
  return { id: count, place: placeOf(field) }
}

/** Lists, calendars and colours would open in windows of the browser, which nobody sees: the panel shows them instead. */
export function watchChoices(tell: TellWord) {
  const openList = (event: Event, field: HTMLSelectElement) => {
    event.preventDefault()
    field.focus()
    tell({
      type: 'choice',
      ...ask(field),
      kind: 'list',
      chosen: field.selectedIndex,
      choices: [...field.options].slice(0, MOST_CHOICES).map((option) => ({
        label: option.label.slice(0, 500) || ' ',
        group: option.parentElement instanceof HTMLOptGroupElement ? option.parentElement.label : '',
        isDisabled:
          option.disabled || (option.parentElement instanceof HTMLOptGroupElement && option.parentElement.disabled),
      })),
    })
  }
  const listIn = (event: Event): HTMLSelectElement | undefined => {
    const [target] = event.composedPath()
    const list = target instanceof HTMLOptionElement ? target.closest('select') : target
    const isMenu = list instanceof HTMLSelectElement && !list.multiple && list.size < 2 && !list.disabled
    // One that the page draws itself is a part of its picture.
    return isMenu && getComputedStyle(list).appearance !== 'base-select' ? list : undefined
  }
  addEventListener('mousedown', (event) => {
    const list = event.button === 0 && event.isTrusted && !event.defaultPrevented && listIn(event)
    if (list) openList(event, list)
  })
  addEventListener('keydown', (event) => {
    const opens = event.key === ' ' || event.key === 'F4' || (event.altKey && /^Arrow(Up|Down)$/.test(event.key))
    const list = opens && event.isTrusted && !event.defaultPrevented && listIn(event)
    if (list) openList(event, list)
  })
  addEventListener('click', (event) => {
    const [field] = event.composedPath()
    if (!event.isTrusted || event.defaultPrevented || !(field instanceof HTMLInputElement) || field.disabled) return
    const kind = PICKER_KINDS.find((known) => known === field.type)
    const isAtSign = Math.abs(event.clientX - field.getBoundingClientRect().right) < SIGN_PX
    if (!kind || field.readOnly || (kind !== 'color' && !isAtSign)) return
    event.preventDefault()
    const { value, min, max, step } = field
    tell({ type: 'choice', ...ask(field), kind, value, min, max, step })
  })
}

/** What the user has chosen; false where the field is gone or has it already. */
export function answerChoice(id: number, value: string | readonly number[]): boolean {
  const field = asked.get(id)
  asked.delete(id)
  if (!field?.isConnected) return false
  if (field instanceof HTMLSelectElement) {
    const index = Number(value[0])
    if (field.selectedIndex === index) return false
    field.selectedIndex = index
  } else {
    if (field.value === String(value)) return false
    // The page's frameworks watch this very setter.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, String(value))
  }
  field.dispatchEvent(new Event('input', { bubbles: true, composed: true }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
  return true
}
