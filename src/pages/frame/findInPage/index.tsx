import { useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { useAppShortcut } from '../../common/shortcuts'
import { bridgeOf } from '../../host'
import { useStore } from '../../ui/useStore'
import { usePaneInUse } from '../panes/PaneUse'
import { FindBar } from './FindBar'
import { FindStore } from './FindStore'
import { messagesInSight } from './passages'

const finding = new FindStore(
  (sessionId, request) => bridgeOf(sessionId).localDb.conversations.find(sessionId, request),
  messagesInSight,
)

/** The bar that looks for a text in a conversation. It belongs into the view of that conversation, above it. */
export function FindInConversation({ recordId }: { readonly recordId: string }) {
  const isOpen = useStore(finding, (state) => state.recordId === recordId)
  const isPaneInUse = usePaneInUse()
  const field = useRef<HTMLInputElement>(null)
  useAppShortcut('find-in-page', ({ target }) => {
    // The editor of files and web pages have a search of their own.
    if (!isPaneInUse() || (target instanceof Element && target.closest('.cm-editor, [data-has-find]'))) return false
    flushSync(() => finding.open(recordId))
    field.current?.focus()
    field.current?.select()
    return true
  })
  useEffect(
    () => () => {
      if (finding.getSnapshot().recordId === recordId) finding.close()
    },
    [recordId],
  )
  return isOpen && <FindBar ref={field} finding={finding} recordId={recordId} />
}
