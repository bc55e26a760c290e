import { keywordsOf } from '@marnu/maker-shared/textMatches'
import { clearMarks, paintMarks } from './marks'
import { rangesOf, saidIn, showPassage } from './passages'

const MARKED_MS = 6000

let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Opens a session at the message that a search has found, with what was searched for in sight and marked for a while.
 * Answers false when the message can't be reached.
 */
export async function showFoundWords(sessionId: string, clientId: string, query: string): Promise<boolean> {
  const words = wordsOf(query)
  const find = (said: readonly Element[]) => {
    const found = words.map((word) => rangesOf(word)(said))
    return found.find((ranges) => ranges.length) ?? []
  }
  if (!(await showPassage(sessionId, clientId, find, 0))) return false
  const said = saidIn(document, clientId)
  paintMarks(
    words.flatMap((word) => rangesOf(word)(said)),
    undefined,
  )
  clearTimeout(timer)
  timer = setTimeout(clearMarks, MARKED_MS)
  return true
}

/** What says most comes first: texts in quotes as they stand, then the longest word. */
function wordsOf(query: string): readonly string[] {
  const quoted = [...query.matchAll(/["“„]([^"“”„]+)["”]/g)].map(([, text = '']) => text.trim())
  const rest = query.replace(/["“„][^"“”„]+["”]/g, ' ')
  return [...quoted, ...keywordsOf(rest)].filter(Boolean)
}
