import { isRecord } from '@marnu/maker-shared/records'
import { comparedWords } from '../comparedWords'
import type { DictionaryLearningAction } from '../types'

const ACTIONS = ['add_candidate', 'add_entry', 'update_entry'] as const
const MAX_ACTIONS = 8
const MAX_ALIASES = 5
const MAX_TERM_CHARS = 80

/** Terms that are the same but for blanks, marks and capital letters. */
const keyOf = (text: string): string => comparedWords(text).join('')

/** The list in what a model has said, also with words around it; nothing when there is none. */
export function parseDictionaryResponse(text: string): readonly unknown[] | undefined {
  const within = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const json of [text, within]) {
    try {
      const value: unknown = JSON.parse(json)
      return isRecord(value) && Array.isArray(value.actions) ? value.actions : undefined
    } catch {
      // The next one may be whole.
    }
  }
  return undefined
}

interface CorrectedText {
  readonly inserted: string
  readonly corrected: string
}

/** What can be learned: terms that the user has written, and what was heard in their place. */
export function normalizeAdvisorActions(actions: readonly unknown[], text: CorrectedText): DictionaryLearningAction[] {
  const read = actions.slice(0, MAX_ACTIONS).flatMap((given) => readAction(given, text) ?? [])
  return coalesceDictionaryLearningActions(read)
}

function readAction(given: unknown, { inserted, corrected }: CorrectedText): DictionaryLearningAction | undefined {
  if (!isRecord(given)) return undefined
  const action = ACTIONS.find((known) => known === given.action)
  const term = typeof given.term === 'string' ? given.term.replace(/[\p{Cc}\s]+/gu, ' ').trim() : ''
  const isSure = given.confidence === 'high' || given.confidence === 'medium'
  const key = keyOf(term)
  if (!action || !isSure || !key || term.length > MAX_TERM_CHARS || !keyOf(corrected).includes(key)) return undefined
  const heard = Array.isArray(given.aliases) ? given.aliases.filter((alias) => typeof alias === 'string') : []
  const said = keyOf(inserted)
  const aliases = heard.filter((alias) => alias.length <= MAX_TERM_CHARS && said.includes(keyOf(alias)))
  return { action, term, aliases: withoutTwins(aliases, key) }
}

/** One for each term, with all that stands for it. */
function coalesceDictionaryLearningActions(actions: readonly DictionaryLearningAction[]): DictionaryLearningAction[] {
  const merged = new Map<string, DictionaryLearningAction>()
  for (const next of actions) {
    const key = keyOf(next.term)
    const before = merged.get(key)
    const isStronger = before && ACTIONS.indexOf(before.action) >= ACTIONS.indexOf(next.action)
    const aliases = withoutTwins([...(before?.aliases ?? []), ...next.aliases], key)
    merged.set(key, { ...(isStronger ? before : next), aliases })
  }
  return [...merged.values()]
}

function withoutTwins(aliases: readonly string[], termKey: string): readonly string[] {
  const byKey = new Map<string, string>()
  for (const alias of aliases) {
    const key = keyOf(alias)
    if (key && key !== termKey && !byKey.has(key)) byKey.set(key, alias.trim())
  }
  return [...byKey.values()].slice(0, MAX_ALIASES)
}
