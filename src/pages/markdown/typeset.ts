import katex from 'katex'
import 'katex/dist/katex.css'
import { isDeeperThan } from './depth'

const MAX_LENGTH = 10_000
/** A formula with words of its own can grow far beyond its text. */
const MAX_LENGTH_WITH_DEFINITIONS = 1000
const DEFINITION = /\\(?:[gex]?def|(?:re)?newcommand|providecommand|let|futurelet)\b/
/** A page that lays out much deeper formulas ends without a word. */
const MAX_DEPTH = 200

/** Sets a formula. False when it is too long or too deep for that. */
export function typeset(source: string, element: HTMLElement, displayMode: boolean): boolean {
  const hasDefinitions = DEFINITION.test(source)
  if (source.length > (hasDefinitions ? MAX_LENGTH_WITH_DEFINITIONS : MAX_LENGTH)) return false
  const formula = document.createElement('span')
  try {
    katex.render(source, formula, {
      displayMode,
      throwOnError: false,
      errorColor: 'var(--text-danger)',
      strict: 'ignore',
      trust: false,
      maxExpand: hasDefinitions ? 100 : 500,
      maxSize: 30,
    })
  } catch {
    // Too deep for the typesetter itself.
    return false
  }
  if (isDeeperThan(formula, MAX_DEPTH)) return false
  element.replaceChildren(formula)
  return true
}
