import type { GhostComposerEntry } from '@marnu/maker-shared/ghosts/views'
import { pluginHref } from '@marnu/maker-shared/references/hrefs'
import * as fuzzysort from 'fuzzysort'
import type { Mention } from '../editor/composerCommands'
import type { MentionMatch } from '../fileMatches'

/** Until somebody types. */
const FIRST = 3
const LEAST_SCORE = 0.5
/** Of two that fit alike, the file is meant more often. */
const WEIGHT = 0.85

export const mentionPlugin = ({ key, manifest: { name } }: GhostComposerEntry): Mention => ({
  ...{ kind: 'plugin', path: pluginHref(key), label: name },
})

/** The plug-ins that a message can name after an at-sign. */
export function findPlugins(plugins: readonly GhostComposerEntry[], query: string): readonly MentionMatch[] {
  const matches = plugins.map((plugin) => ({
    ...{ ...mentionPlugin(plugin), detail: plugin.manifest.description ?? '', score: 0 },
  }))
  if (!query) return matches.slice(0, FIRST)
  const found = fuzzysort.go(query, matches, { key: 'label', threshold: LEAST_SCORE })
  return found.map(({ obj, score }) => ({ ...obj, score: score * WEIGHT }))
}
