/*
 * Builds the title of the window from its parts and writes it to the document when it changes. The
 * settings take precedence over an open session, and the brand name stands last.
 */
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { useEffect } from 'react'
import { useLocation } from 'react-router'
import { useSession } from '../stores/sessions'
import { sessionActivity } from '../stores/sessions/sessionActivity'
import { useText } from '../texts'
import { useStore } from '../ui/useStore'
import { useOpenSessionId } from './sidebar/useOpenSessionId'

/** Tells the windows apart in the task bar, among the open windows and for a screen reader. */
export function useWindowTitle(): void {
  const t = useText()
  const isInSettings = useLocation().pathname.startsWith('/settings')
  const sessionId = useOpenSessionId() ?? ''
  const name = useSession(sessionId, ({ row }) => row?.title)
  const isWaiting = useStore(sessionActivity, (phases) => phases[sessionId] === 'needs-interaction')
  const parts = isInSettings
    ? [t('settings.title')]
    : [isWaiting && t('sessionList.phases.needs-interaction'), sessionId && (name || t('sessionList.untitled'))]
  // Drops the parts that don't apply. A waiting session "Trip" gives the phase, "Trip" and the
  // brand; once it no longer waits, "Trip" and the brand remain.
  const title = [...parts, BRAND_NAME].filter(Boolean).join(' – ')
  useEffect(() => {
    document.title = title
  }, [title])
}
