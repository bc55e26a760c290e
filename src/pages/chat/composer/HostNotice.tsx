/*
 * Tells the user when the SSH host of a session stays unreachable, and offers a decision when the
 * host has a new key. useBrokenLine feeds the current lines and later changes through one handler,
 * which delays bad news and takes it back at once when the line recovers.
 */
import type { HostLine } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge, sessionPlaces } from '../../host'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './WaitingInputs.module.css'

/** Most breaks are over by then. */
const SHOWN_AFTER_MS = 2000

/** The SSH host of the session can't be reached. */
export function HostNotice({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const hostId = useSession(sessionId, ({ row }) => row?.remoteHostId)
  // For a session on another device the host is withheld, so the hook still runs but subscribes to
  // nothing.
  const line = useBrokenLine(sessionPlaces.deviceOf(sessionId) ? undefined : hostId)
  if (!line || !hostId) return null
  return (
    <div className={styles.continuation}>
      <p role="status">{t(line.hasNewKey ? 'sshHosts.newKey.notice' : 'sshHosts.away', { host: hostId })}</p>
      {line.hasNewKey && (
        <Button size="small" onClick={() => void tellFailure(() => hostBridge.sessionHosts.decideOnKey(hostId))}>
          {t('sshHosts.newKey.look')}
        </Button>
      )}
    </div>
  )
}

/** Undefined while it is whole. */
function useBrokenLine(hostId: string | undefined): HostLine | undefined {
  const [broken, setBroken] = useState<HostLine>()
  useEffect(() => {
    // Otherwise the broken line of the previous host would stay up after a switch.
    setBroken(undefined)
    if (!hostId) return
    const { readLines, onLineChanged } = hostBridge.sessionHosts
    let timer: number | undefined
    // Leaving early on the two trying states keeps a running timer and a visible notice. A break
    // at 0 ms with a new try at 500 ms still shows at 2000 ms, unless 'ready' comes first.
    const take = (line: HostLine) => {
      if (line.hostId !== hostId) return
      // It is being tried again just now.
      if (line.status === 'connecting' || line.status === 'authenticating') return
      // At most one timer is pending: a second failure at 1500 ms moves the notice to 3500 ms.
      window.clearTimeout(timer)
      if (line.status === 'ready' || line.status === 'disconnected') setBroken(undefined)
      else timer = window.setTimeout(() => setBroken(line), SHOWN_AFTER_MS)
    }
    const stop = onLineChanged(take)
    // Without an answer nothing is said.
    readLines().then(
      (lines) => lines.forEach(take),
      () => undefined,
    )
    return () => {
      stop()
      window.clearTimeout(timer)
    }
  }, [hostId])
  return broken
}
