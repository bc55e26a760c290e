/*
 * Checks and translates what agents pass before it becomes part of a command for the phone's
 * shell. Each check lists what is allowed and throws an ANDROID_DRIVER_ERROR for the rest, so a
 * value that comes back can go into the command line.
 */
import { AndroidDriverError, type Point, type Screen } from './types'

const refuse = (message: string) => new AndroidDriverError('ANDROID_DRIVER_ERROR', message)

/** Android's codes of its keys, without "KEYCODE_". */
const KEYS: Readonly<Record<string, number>> = {
  ...{ HOME: 3, BACK: 4, APP_SWITCH: 187, MENU: 82, NOTIFICATION: 83, SEARCH: 84, POWER: 26, SLEEP: 223, WAKEUP: 224 },
  ...{ DPAD_UP: 19, DPAD_DOWN: 20, DPAD_LEFT: 21, DPAD_RIGHT: 22, DPAD_CENTER: 23 },
  ...{ VOLUME_UP: 24, VOLUME_DOWN: 25, VOLUME_MUTE: 164, CAMERA: 27, MEDIA_PLAY_PAUSE: 85, MEDIA_NEXT: 87 },
  ...{ MEDIA_PREVIOUS: 88, TAB: 61, SPACE: 62, ENTER: 66, DEL: 67, FORWARD_DEL: 112, ESCAPE: 111 },
  ...{ PAGE_UP: 92, PAGE_DOWN: 93, MOVE_HOME: 122, MOVE_END: 123, CUT: 277, COPY: 278, PASTE: 279 },
}
/**
 * Taken from the table, so the names offered and the keys accepted can't drift apart.
 */
export const KEY_NAMES: readonly string[] = Object.keys(KEYS)

export function keyCodeOf(key: string): number {
  // Case, outer spaces and the prefix don't matter: " keycode_back " becomes BACK and gives 4.
  const name = key
    .trim()
    .toUpperCase()
    .replace(/^KEYCODE_/, '')
  const code = Object.hasOwn(KEYS, name) ? KEYS[name] : undefined
  if (code === undefined) throw refuse(`Unsupported Android key: ${key}`)
  return code
}

/** The phone's shell reads the text: nothing that means something there gets through. */
export function escapeAdbText(text: string): string {
  // Finds the first character that isn't allowed, to name it in the message. The u flag keeps an
  // emoji whole instead of showing half of it.
  const [unsupported] = text.match(/[^a-z\d .,:@/_+=%-]/iu) ?? []
  if (unsupported) throw refuse(`Unsupported character for adb shell input text: ${unsupported}`)
  // Also refuses the empty text, and the few letters beyond ASCII, such as the Kelvin sign, that
  // the pattern above takes for a "k" because it ignores case in Unicode.
  if (!/^[\w .,:@/+=%-]+$/.test(text)) throw refuse('adb shell input text contains unsupported characters.')
  // Has to come before the replacement below, which writes "%s" itself: "two words" becomes
  // "two%swords".
  if (text.includes('%s')) throw refuse('Literal %s is unsupported because Android input text treats it as a space.')
  return text.replaceAll(' ', '%s')
}

export function assertOnScreen({ x, y }: Point, { width, height }: Screen): void {
  // Counted from 0, with the size itself outside: on a width of 1080 the last x is below 1080. NaN
  // and infinite values don't fit either.
  const fits = [x, y].every(Number.isFinite) && x >= 0 && y >= 0 && x < width && y < height
  if (!fits) throw refuse(`The point ${x}, ${y} is not on the screen of ${width} x ${height}`)
}

export function assertPackageName(name: string): void {
  // At least two parts, each beginning with a letter: "com.shop" passes, while "shop" and
  // "com.shop;reboot" don't.
  if (!/^[a-z]\w*(?:\.[a-z]\w*)+$/i.test(name)) throw refuse(`Invalid Android package name: ${name}`)
}

/** A whole name, or one that begins with a dot below its package. The "$" of inner classes means something to the shell. */
export function assertActivityName(name: string): void {
  // Unlike a package, a single part is enough, so "Main", ".Main" and "com.shop.Main" all pass.
  if (!/^\.?[a-z]\w*(?:\.[a-z]\w*)*$/i.test(name)) throw refuse(`Invalid Android activity name: ${name}`)
}
