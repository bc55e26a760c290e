import type { DesktopInput } from './inputEvents'

/** Whoever holds a key or a button says so again and again. Of whom nothing is heard for so long, all of them go up. */
export const HOLD_LIMIT_MS = 2500

/** Keeps in `held` which keys and buttons are down. False for what presses nothing. */
export function noteHeld(held: Set<string>, event: DesktopInput): boolean {
  if (event.kind === 'release') {
    held.clear()
    return true
  }
  if (event.kind !== 'key' && event.kind !== 'button') return false
  const name = event.kind === 'key' ? event.code : String(event.button)
  if (event.down) held.add(name)
  else held.delete(name)
  return true
}
