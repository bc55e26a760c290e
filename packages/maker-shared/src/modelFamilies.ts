import type { ModelUse } from './modelUse'

/** A model without what only says by whom, since when or with how much context it is served. */
export function canonicalModelFamilyKey(model: string): string {
  return model
    .trim()
    .toLowerCase()
    .replace(/\[[^[\]]*\]$/, '')
    .trim()
    .replace(/-\d{8}$/, '')
    .replace(/-latest$/, '')
    .replace(/^.*\//, '')
    .replace(/^(?:(?:us|eu)\.)?anthropic\./, '')
    .replaceAll('.', '-')
    .replace(/^claude-/, '')
}

const isClaude = (model: string) => /claude|^(?:opus|sonnet|haiku)\b/i.test(model)

/**
 * The Claude that did most of a turn for which the user had chosen another one; nothing when that one took part. Agents
 * give small jobs to small models.
 */
export function findOtherClaude(chosen: string, uses: readonly ModelUse[]): string | undefined {
  const key = canonicalModelFamilyKey(chosen)
  if (!key || !isClaude(chosen)) return undefined
  const claudes = uses.flatMap(({ model, outputTokens }) => (model && isClaude(model) ? [{ model, outputTokens }] : []))
  const isChosen = ({ model }: { readonly model: string }) => {
    const other = canonicalModelFamilyKey(model)
    return other.startsWith(key) || key.startsWith(other)
  }
  if (claudes.some(isChosen)) return undefined
  return claudes.toSorted((a, b) => b.outputTokens - a.outputTokens)[0]?.model
}
