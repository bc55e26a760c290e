import type { GlobalKeys } from '../../types'

/** The keys of macOS, by the names that pages give to them, at the numbers that the system gives. */
const MAC_KEYS: Readonly<Record<string, readonly string[]>> = {
  0: 'KeyA KeyS KeyD KeyF KeyH KeyG KeyZ KeyX KeyC KeyV'.split(' '),
  11: 'KeyB KeyQ KeyW KeyE KeyR KeyY KeyT Digit1 Digit2 Digit3 Digit4 Digit6 Digit5 Equal Digit9 Digit7 Minus'.split(
    ' ',
  ),
  28: 'Digit8 Digit0 BracketRight KeyO KeyU BracketLeft KeyI KeyP Enter KeyL KeyJ Quote KeyK Semicolon'.split(' '),
  42: 'Backslash Comma Slash KeyN KeyM Period Tab Space Backquote Backspace'.split(' '),
  53: ['Escape'],
}

const isFunctionKey = (code: string) => /^F([1-9]|1\d|2[0-4])$/.test(code)

/** What the helper calls a key; undefined for one that it doesn't serve. */
function nativeNameOf({ code, fn }: GlobalKeys): string | undefined {
  if (isFunctionKey(code)) return `Function:${code}`
  if (!fn) return undefined
  const [first, codes] = Object.entries(MAC_KEYS).find(([, row]) => row.includes(code)) ?? []
  return codes && `KeyCode:${Number(first) + codes.indexOf(code)}`
}

export const isServedNatively = (keys: GlobalKeys): boolean => keys.isAlone || nativeNameOf(keys) !== undefined

/** Whether just these keys are down. */
export function areNativeKeysPressed(pressed: readonly string[], wanted: GlobalKeys): boolean {
  if (wanted.isAlone) return pressed.length === 1 && pressed[0] === wanted.code
  const keys = pressed.filter((name) => /^(KeyCode|Function):/.test(name))
  const holds = (...names: readonly string[]) => names.some((name) => pressed.includes(name))
  return (
    keys.length === 1 &&
    keys[0] === nativeNameOf(wanted) &&
    holds('Fn') === (wanted.fn ?? false) &&
    holds('MetaLeft', 'MetaRight') === wanted.meta &&
    holds('ControlLeft', 'ControlRight') === wanted.ctrl &&
    holds('AltLeft', 'AltRight') === wanted.alt &&
    holds('ShiftLeft', 'ShiftRight') === wanted.shift
  )
}
