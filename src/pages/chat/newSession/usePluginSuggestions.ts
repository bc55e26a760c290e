import type { GhostSuggestions } from '@marnu/maker-shared/ghosts/views'
import { useCallback, useMemo } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { inUse } from '../../stores/inUse'
import { useStore } from '../../ui/useStore'

const MOST = 2

/** First tasks for plug-ins, once the user has some of his own. */
export function usePluginSuggestions() {
  const hasPlugins = useStore(inUse(), ({ plugins }) => plugins)
  const ask = useCallback(async () => (hasPlugins ? await hostBridge.ghosts.suggestions() : undefined), [hasPlugins])
  const { answer } = useHostAnswer(ask, hostBridge.ghosts.onChanged)
  return useMemo(() => (answer ? pickSuggestions(answer) : []), [answer])
}

/** One of each plug-in: of the new one first, then of those that were used last. */
export function pickSuggestions({ sources, recentKeys, newKey }: GhostSuggestions) {
  const order = [newKey, ...recentKeys]
  const placeOf = (key: string) => (order.includes(key) ? order.indexOf(key) : order.length)
  return sources
    .filter(({ isEnabled }) => isEnabled)
    .toSorted((a, b) => placeOf(a.key) - placeOf(b.key))
    .flatMap(({ key, name, items: [first] = [] }) => (first ? [{ key, name, ...first }] : []))
    .slice(0, MOST)
}
