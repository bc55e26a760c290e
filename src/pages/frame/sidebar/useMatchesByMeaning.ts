import type { ConversationMatch } from '@marnu/maker-shared/channels'
import { useEffect, useMemo, useState } from 'react'
import { hostBridge } from '../../host'
import type { ConversationSearchState, SearchScope } from '../../stores/sessions/ConversationSearch'

/** Only then the typing is over: each question goes to a service. */
const PAUSE_MS = 500
const MIN_QUERY_CHARS = 3

/** Below what holds the words, the sessions in which the same was said in others. */
export function useMatchesByMeaning(found: ConversationSearchState, scope: SearchScope): ConversationSearchState {
  const { query, results } = found
  const [alike, setAlike] = useState<{ readonly query: string; readonly matches: readonly ConversationMatch[] }>()
  useEffect(() => {
    if (query.length < MIN_QUERY_CHARS) return
    let isWanted = true
    const ask = async () => {
      const request = { query, includeArchived: true, ...scope }
      // What holds the words is there in any case.
      const matches = await hostBridge.semanticSearch.find(request).catch(() => [])
      if (isWanted) setAlike({ query, matches })
    }
    const timer = setTimeout(() => void ask(), PAUSE_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [query, scope])
  return useMemo(() => {
    const known = new Set(results.map(({ session }) => session.id))
    const more = alike?.query === query ? alike.matches.filter(({ session }) => !known.has(session.id)) : []
    return more.length ? { ...found, results: [...results, ...more] } : found
  }, [found, query, results, alike])
}
