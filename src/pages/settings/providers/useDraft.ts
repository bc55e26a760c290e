import { useState } from 'react'
import { appSession, ownerKey } from '../../stores/appSession'

const drafts = new Map<string, unknown>()

/**
 * What was typed into a form stays in this page's memory until the form is done, so that neither Escape nor a look at another
 * page loses it. It is never stored.
 */
export function useDraft<Draft extends object>(form: string, initial: Draft) {
  const key = `${ownerKey(appSession.getSnapshot())} ${form}`
  const [draft, setDraft] = useState(() => (drafts.get(key) as Draft | undefined) ?? initial)
  const change = (part: Partial<Draft>) => {
    const next = { ...draft, ...part }
    drafts.set(key, next)
    setDraft(next)
  }
  return { draft, change, forget: () => drafts.delete(key) }
}
