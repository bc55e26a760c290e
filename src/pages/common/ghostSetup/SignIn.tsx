/*
 * Starts a sign-in through the host, waits for its result and shows how it ended. The button stays
 * usable during the wait, so several calls of signIn can overlap; attempt and running keep them
 * apart. A result that the host returns is put into words by describe, while a thrown failure goes
 * to showSetupFailure as a notice.
 */
import type { GhostConnectResult } from '@marnu/maker-shared/channels'
import type { GhostSetupItem } from '@marnu/maker-shared/ghosts/setup'
import { type ReactNode, useState } from 'react'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { visibleText } from '../visibleText'
import styles from './ghostSetup.module.css'
import { showSetupFailure } from './SetupForm'

interface SignInProps {
  readonly ghostKey: string
  readonly revision: number
  readonly actionId: string
  /**
   * Chooses only the caption: anything but 'missing' offers to sign in again, as does a running
   * attempt.
   */
  readonly state: GhostSetupItem['state']
  readonly isMain: boolean
  readonly onDone?: (() => void) | undefined
  /** Beside the buttons. */
  readonly children?: ReactNode
}

/** The rest happens in the user's own browser. Who has closed the page there can begin anew. */
export function SignIn({ ghostKey, revision, actionId, state, isMain, onDone, children }: SignInProps) {
  const t = useText()
  const [attempt, setAttempt] = useState(0)
  // The number of the attempt being waited for, or 0 for none. Click twice and it goes from 1 to
  // 2; when attempt 1 then ends, 2 isn't its own number and the waiting text stays. Only the end
  // of attempt 2 sets it back to 0.
  const [running, setRunning] = useState(0)
  const [fault, setFault] = useState<string>()

  async function signIn() {
    const own = attempt + 1
    setAttempt(own)
    setRunning(own)
    setFault(undefined)
    try {
      const result = await hostBridge.ghostSetup.connect({ ghostKey, actionId, expectedRevision: revision })
      setFault(describe(t, result))
      if (result.status === 'connected') onDone?.()
    } catch (failure) {
      showSetupFailure(t, failure)
    } finally {
      // An attempt that another one has ended says nothing of that one.
      setRunning((now) => (now === own ? 0 : now))
    }
  }

  return (
    <div className={styles.form}>
      {running > 0 && <p role="status">{t('chat.pluginSetup.waiting')}</p>}
      {fault && (
        <p role="alert" className={styles.fault}>
          {fault}
        </p>
      )}
      <div className={styles.buttons}>
        <Button variant={isMain && !running ? 'primary' : 'secondary'} onClick={() => void signIn()}>
          {t(running || state !== 'missing' ? 'chat.pluginSetup.signInAgain' : 'chat.pluginSetup.signIn')}
        </Button>
        {running > 0 && (
          <Button variant="quiet" onClick={() => void hostBridge.ghostSetup.cancelConnect()}>
            {t('chat.pluginSetup.cancel')}
          </Button>
        )}
        {children}
      </div>
    </div>
  )
}

function describe(t: Translate, result: GhostConnectResult): string | undefined {
  if (result.status === 'late') return t('chat.pluginSetup.late')
  if (result.status === 'failed') return t('chat.pluginSetup.failed', { message: visibleText(result.message) })
  // Any other status, 'connected' among them, has no message, which leaves the alert away.
  if (result.status !== 'port_in_use') return undefined
  const { port, program } = result
  return t('chat.pluginSetup.portInUse', { port, program: program ?? t('chat.pluginSetup.anotherProgram') })
}
