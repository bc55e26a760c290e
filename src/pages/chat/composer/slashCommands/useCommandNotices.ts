import { useEffect } from 'react'
import { bridgeOf } from '../../../host'
import { notices } from '../../../ui/notices'

/** Tells what became of a command that leaves no trace in the conversation. */
export function useCommandNotices(sessionId: string): void {
  useEffect(
    () =>
      bridgeOf(sessionId).maker.onCommandNotice((notice) => {
        if (notice.sessionId === sessionId) notices.info(notice.text)
      }),
    [sessionId],
  )
}
