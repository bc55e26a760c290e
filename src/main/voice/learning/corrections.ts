import { diffArrays } from 'diff'
import { spelledWords } from '../comparedWords'
import { joinWords } from '../joinWords'

export type SkipReason = 'empty_text' | 'same_text' | 'formatting_only' | 'large_rewrite'

/** Words that the user has put in the place of others. */
export interface Correction {
  readonly before: string
  readonly after: string
}

const MAX_WORDS = 6
const MAX_CORRECTIONS = 8
/** Who changes more than this has thought of something else to say. */
const LARGEST_SHARE = 0.5
const DIFF_MS = 100

/** What the user has made of words that were said, or why nothing can be learned from it. What was typed besides counts not. */
export function findCorrections(said: string, corrected: string): readonly Correction[] | SkipReason {
  if (!said.trim() || !corrected.trim()) return 'empty_text'
  if (corrected.includes(said.trim())) return 'same_text'
  const old = spelledWords(said)
  const parts = diffArrays([...old], [...spelledWords(corrected)], { timeout: DIFF_MS })
  const removed = parts?.reduce((sum, part) => sum + (part.removed ? part.count : 0), 0) ?? old.length
  if (!parts || removed > Math.max(MAX_WORDS, old.length * LARGEST_SHARE)) return 'large_rewrite'
  const found = parts.flatMap((part, index) => {
    const next = parts[index + 1]
    // What is only added or taken out is no correction of a word.
    if (!part.removed || !next?.added || part.count > MAX_WORDS) return []
    return [{ before: joinWords(part.value), after: joinWords(next.value.slice(0, part.count + MAX_WORDS)) }]
  })
  return found.length ? found.slice(0, MAX_CORRECTIONS) : 'formatting_only'
}
