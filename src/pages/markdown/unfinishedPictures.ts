import { LocalPreference } from '../stores/LocalPreference'

const MAX_KEPT = 100

const parse = (stored: unknown): readonly string[] =>
  Array.isArray(stored) ? stored.filter((src) => typeof src === 'string') : []

/** What was being drawn when a page came to an end without a word. It outlives that page. */
const underway = new LocalPreference('marnu.pictures.underway', parse, { followOtherWindows: false })
const blamed = new Set(underway.getSnapshot())

/** Whether the window broke off while it drew this picture. Then it is drawn only when the user asks for it. */
export const isBlamed = (src: string): boolean => blamed.has(nameOf(src))
export const forgive = (src: string): boolean => blamed.delete(nameOf(src))

/** To be called before a picture is drawn. The answer says that the window has survived it. */
export function beginDrawing(src: string): () => void {
  const name = nameOf(src)
  const others = () => underway.getSnapshot().filter((other) => other !== name)
  underway.set([...others(), name].slice(-MAX_KEPT))
  return () => underway.set(others())
}

/** A picture can stand in its own address. */
const nameOf = (src: string) => (src.length > 500 ? `${src.length} ${src.slice(-300)}` : src)

// A window that closes as it should blames nobody; what broke an earlier one stays known.
window.addEventListener('pagehide', () => underway.set([...blamed]))
