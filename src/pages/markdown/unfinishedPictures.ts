import { parseJson } from '@marnu/maker-shared/records'
import { LocalPreference } from '../stores/LocalPreference'

const MAX_KEPT = 100
const UNDERWAY = 'marnu.pictures.underway'

const parse = (stored: unknown): readonly string[] =>
  Array.isArray(stored) ? stored.filter((src) => typeof src === 'string') : []

/** The pictures that have ended a page without a word. */
const blamed = new LocalPreference('marnu.pictures.blamed', parse)

/** What is being drawn. It outlives the page, but not the window: whoever closes that has no picture to blame. */
let underway = parse(readUnderway())
if (underway.length) blamed.set([...new Set([...blamed.getSnapshot(), ...underway])].slice(-MAX_KEPT))
noteUnderway([])

/** Whether the window broke off while it drew this picture. Then it is drawn only when the user asks for it. */
export const isBlamed = (src: string): boolean => blamed.getSnapshot().includes(nameOf(src))
/** Answers false for one that was not blamed. */
export function forgive(src: string): boolean {
  if (!isBlamed(src)) return false
  blamed.set(blamed.getSnapshot().filter((other) => other !== nameOf(src)))
  return true
}

/** To be called before a picture is drawn. The answer says that the window has survived it. */
export function beginDrawing(src: string): () => void {
  const name = nameOf(src)
  const others = () => underway.filter((other) => other !== name)
  noteUnderway([...others(), name].slice(-MAX_KEPT))
  return () => noteUnderway(others())
}

function readUnderway(): unknown {
  try {
    return parseJson(sessionStorage.getItem(UNDERWAY) ?? '')
  } catch {
    return undefined
  }
}

function noteUnderway(names: readonly string[]): void {
  underway = names
  try {
    sessionStorage.setItem(UNDERWAY, JSON.stringify(names))
  } catch {
    // Without room for it no picture is blamed.
  }
}

/** A picture can stand in its own address. */
const nameOf = (src: string) => (src.length > 500 ? `${src.length} ${src.slice(-300)}` : src)

// A page that is left as it should be blames nobody.
window.addEventListener('pagehide', () => noteUnderway([]))
