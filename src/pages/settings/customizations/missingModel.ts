import type { ProviderView } from '@marnu/maker-shared/channels'
import { withoutContextMark } from '@marnu/maker-shared/modelCatalog'

/** What a definition can say in the place of a model. Every provider has something that stands for these. */
const RANKS = ['inherit', 'default', 'best', 'opus', 'opusplan', 'sonnet', 'haiku', 'fable']
const MAX_SUGGESTIONS = 3
const MAX_SCORED = 200
const MAX_STEMS = 8

type Offer = Pick<ProviderView, 'connected' | 'suspended' | 'models'>

/**
 * Models to take instead, when a subagent of Claude Code asks for one that no provider has. Claude's models are answered by
 * the session's own where there is no Claude.
 */
export function findReplacements(asked: string, providers: readonly Offer[]): readonly string[] | undefined {
  const model = withoutContextMark(asked.trim())
  const offered = providers
    .filter(({ connected, suspended }) => connected && !suspended)
    .flatMap(({ models }) => models['claude-code'] ?? [])
    .map(({ id }) => id)
  const isOffered = offered.some((id) => withoutDate(id) === withoutDate(model))
  if (!model || !offered.length || isOffered || RANKS.includes(model.toLowerCase())) return undefined
  if (isClaude(model) && !offered.some(isClaude)) return undefined
  return suggestModelIds(model, [...new Set(offered)])
}

/** "claude-haiku-5" and "claude-haiku-5-20261001" are one model. */
const withoutDate = (id: string) => withoutContextMark(id).replace(/-\d{8}$/, '')

const isClaude = (id: string) => /(^|\/)claude-/.test(id)

/** Those of the same maker first, then those with a word in common. */
function suggestModelIds(asked: string, offered: readonly string[]): readonly string[] {
  const text = asked.slice(0, MAX_SCORED).toLowerCase()
  const maker = text.slice(0, text.indexOf('/') + 1)
  const stems = (text.match(/[a-z]{3,}/g) ?? []).filter((stem) => `${stem}/` !== maker).slice(0, MAX_STEMS)
  const rank = (id: string) => {
    const name = id.toLowerCase()
    if (maker && name.startsWith(maker)) return 0
    return stems.some((stem) => name.includes(stem)) ? 1 : 2
  }
  return offered.toSorted((a, b) => rank(a) - rank(b)).slice(0, MAX_SUGGESTIONS)
}
