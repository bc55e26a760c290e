import { matchesWildcards } from '../../foundation/wildcards'
import { splitWords } from './configText'

const WITHOUT_ARGUMENT = new Set(['all', 'canonical', 'final'])
const WITH_ARGUMENT = new Set([
  ...['host', 'originalhost', 'user', 'localuser', 'localnetwork', 'tagged', 'command', 'exec'],
  ...['sessiontype', 'version'],
])

/** Whether a name fits a list of patterns. One that begins with "!" and fits rules it out. */
export function matchesPatternList(name: string, patterns: readonly string[]): boolean {
  const isRuledOut = patterns.some((pattern) => pattern.startsWith('!') && matchesWildcards(name, pattern.slice(1)))
  return !isRuledOut && patterns.some((pattern) => !pattern.startsWith('!') && matchesWildcards(name, pattern))
}

/** False only where the alias alone rules it out: what else a `Match` asks for shows when a connection is made. */
export function matchExpressionMayApplyToAlias(expression: string, alias: string): boolean {
  const words = splitWords(expression)
  for (let at = 0; at < words.length; at++) {
    const criterion = words[at]?.toLowerCase() ?? ''
    if (WITHOUT_ARGUMENT.has(criterion)) continue
    const argument = words[++at]
    if (!WITH_ARGUMENT.has(criterion) || argument === undefined) return true
    if (criterion === 'originalhost' && !matchesPatternList(alias, argument.split(','))) return false
  }
  return true
}
