import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useEffect, useState } from 'react'
import { bridgeOf } from '../host'
import { sessionList } from '../stores/sessions/sessionList'
import { translate, useText } from '../texts'
import { useStore } from '../ui/useStore'

/** What a session is called whose link stands in a pasted text. */
export function nameSession(href: string): string {
  return listedTitle(sessionList.getSnapshot(), parseSessionHref(href)?.sessionId) || translate('sessionList.untitled')
}

/** The same for a link that is shown. The host knows those that the list doesn't hold, such as archived ones. */
export function useSessionName(href: string): string {
  const t = useText()
  const sessionId = parseSessionHref(href)?.sessionId
  const listed = useStore(sessionList, (list) => listedTitle(list, sessionId))
  const [stored, setStored] = useState<string | null>()
  const isAsked = sessionId !== undefined && listed === undefined
  useEffect(() => {
    if (!isAsked) return
    let isCurrent = true
    bridgeOf(sessionId)
      .localDb.sessions.get(sessionId)
      .then(
        (row) => isCurrent && setStored(row?.title ?? null),
        () => isCurrent && setStored(null),
      )
    return () => {
      isCurrent = false
    }
  }, [isAsked, sessionId])
  return isAsked && stored === undefined ? '…' : (listed ?? stored) || t('sessionList.untitled')
}

/** Undefined for a session that is not in the list. */
function listedTitle({ rows }: { readonly rows: readonly SessionRow[] }, sessionId: string | undefined) {
  const row = rows.find(({ id }) => id === sessionId)
  return row && (row.title ?? '')
}
