import { isRecord } from '../records'

/** What a hand does on another computer's screen. Places are parts of the shown screen, from 0 to 1. */
export type DesktopInput =
  | { readonly kind: 'move'; readonly x: number; readonly y: number }
  | {
      readonly kind: 'button'
      readonly x: number
      readonly y: number
      readonly button: 0 | 1 | 2
      readonly down: boolean
    }
  | { readonly kind: 'scroll'; readonly dx: number; readonly dy: number }
  /** A key by its place, for what is no text: with Ctrl, Alt or the system key, or without a letter. */
  | { readonly kind: 'key'; readonly code: string; readonly down: boolean }
  | { readonly kind: 'text'; readonly text: string }
  /** Every key and button goes up. */
  | { readonly kind: 'release' }

export const MAX_BATCH_EVENTS = 64
export const MAX_TEXT_CHARS = 4096
export const MAX_SCROLL = 2000

const letters = Array.from({ length: 26 }, (_, index) => `Key${String.fromCharCode(65 + index)}`)
const digits = Array.from({ length: 10 }, (_, index) => `Digit${index}`)
const functionKeys = Array.from({ length: 12 }, (_, index) => `F${index + 1}`)
const others = `Enter Escape Tab Space Backspace Delete Insert Home End PageUp PageDown ArrowUp ArrowDown ArrowLeft
  ArrowRight ShiftLeft ControlLeft AltLeft MetaLeft Minus Equal BracketLeft BracketRight Backslash Semicolon Quote
  Backquote Comma Period Slash`.split(/\s+/)

/** Of each modifier only the left one. */
export const KEY_CODES: ReadonlySet<string> = new Set([...letters, ...digits, ...functionKeys, ...others])

const isPart = (value: unknown) => typeof value === 'number' && value >= 0 && value <= 1
const isDelta = (value: unknown) => typeof value === 'number' && Math.abs(value) <= MAX_SCROLL

export function isDesktopInput(value: unknown): value is DesktopInput {
  if (!isRecord(value)) return false
  const { kind, x, y, button, down, dx, dy, code, text } = value
  switch (kind) {
    case 'release':
      return true
    case 'move':
      return isPart(x) && isPart(y)
    case 'button':
      return isPart(x) && isPart(y) && (button === 0 || button === 1 || button === 2) && typeof down === 'boolean'
    case 'scroll':
      return isDelta(dx) && isDelta(dy)
    case 'key':
      return typeof code === 'string' && KEY_CODES.has(code) && typeof down === 'boolean'
    case 'text':
      return typeof text === 'string' && text.length <= MAX_TEXT_CHARS
    default:
      return false
  }
}
