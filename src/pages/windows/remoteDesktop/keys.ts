import { type DesktopInput, KEY_CODES } from '@marnu/maker-shared/remoteDesktop/inputEvents'

type Key = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'altKey' | 'metaKey' | 'repeat' | 'isComposing' | 'keyCode' | 'getModifierState'
>

const MODIFIER = /^(Shift|Control|Alt|Meta)(Left|Right)$/
/** An input method works on it. */
const BY_INPUT_METHOD = 229

/**
 * What a key does on the other computer. Undefined where it becomes text here first: the other one can have its letters
 * elsewhere. Only what is pressed together with others stays down, so that a bad line repeats nothing for ever.
 */
export function inputOfKey(event: Key, isDown: boolean): readonly DesktopInput[] | undefined {
  const { key, code, ctrlKey, altKey, metaKey } = event
  if (event.isComposing || event.keyCode === BY_INPUT_METHOD || key === 'Dead') return undefined
  if (key === 'AltGraph') return []
  const [, modifier] = MODIFIER.exec(code) ?? []
  if (modifier) return event.repeat ? [] : [{ kind: 'key', code: `${modifier}Left`, down: isDown }]
  const isCommand = (ctrlKey || altKey || metaKey) && !event.getModifierState('AltGraph')
  if (key.length === 1 && !isCommand) return undefined
  if (!isDown) return []
  const place = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : code.replace(/^Numpad(?=Enter$)/, '')
  if (!KEY_CODES.has(place)) return []
  return [true, false].map((down) => ({ kind: 'key', code: place, down }))
}

/** The key that takes what was copied, or copies something. */
export function clipboardUseOf({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): 'copy' | 'paste' | undefined {
  const letter = ctrlKey || metaKey ? key.toLowerCase() : ''
  if (letter === 'v' || (shiftKey && key === 'Insert')) return 'paste'
  return letter === 'c' || letter === 'x' || (ctrlKey && key === 'Insert') ? 'copy' : undefined
}

/** Leads from the other computer's screen back to the buttons of the window. */
export const isWayOut = ({ key, ctrlKey, altKey }: KeyboardEvent): boolean => key === 'Escape' && ctrlKey && altKey
