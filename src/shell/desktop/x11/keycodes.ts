/** From the key with the number 9 on, in the order in which the display numbers them: the names that pages give to them. */
const ROWS = [
  'Escape Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal Backspace',
  'Tab KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight Enter',
  'ControlLeft KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote Backquote',
  'ShiftLeft Backslash KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash ShiftRight',
  'NumpadMultiply AltLeft Space CapsLock F1 F2 F3 F4 F5 F6 F7 F8 F9 F10',
]

const OTHERS: Readonly<Record<string, number>> = {
  ...{ F11: 95, F12: 96, Home: 110, ArrowUp: 111, PageUp: 112, ArrowLeft: 113, ArrowRight: 114 },
  ...{ End: 115, ArrowDown: 116, PageDown: 117, Insert: 118, Delete: 119, MetaLeft: 133 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${13 + index}`, 191 + index])),
}

const KEYCODES: ReadonlyMap<string, number> = new Map([
  ...ROWS.join(' ')
    .split(' ')
    .map((code, index) => [code, 9 + index] as const),
  ...Object.entries(OTHERS),
])

/** The number of a physical key. */
export const keycodeOf = (code: string): number | undefined => KEYCODES.get(code)
