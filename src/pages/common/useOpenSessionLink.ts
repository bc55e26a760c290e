/*
 * Resolves an href to a session and perhaps one of its messages, and checks the session's row in
 * its own bridge's local database before opening it, so a dead link ends in a notice.
 */
import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'
import { useCallback } from 'react'
import { bridgeOf } from '../host'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { showFailure } from './tellFailure'
import { useOpenMessage } from './useOpenMessage'

/** Follows a link to a session or to one of its messages. */
export function useOpenSessionLink(): (href: string) => void {
  const openMessage = useOpenMessage()
  return useCallback(
    (href) => {
      const target = parseSessionHref(href)
      if (!target) return
      const { sessionId, messageClientId } = target
      bridgeOf(sessionId)
        .localDb.sessions.get(sessionId)
        .then((row) => {
          // A missing row counts as deleted. Without a message id, only the session is opened.
          if (!row || row.status === 'deleted') notices.info(translate('composer.mention.deleted'))
          else openMessage(sessionId, messageClientId ?? undefined)
        }, showFailure)
    },
    [openMessage],
  )
}
