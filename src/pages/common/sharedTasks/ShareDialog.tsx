/*
 * Shows a dialog with up to two parts: the guests of a session, if one is given, and a form for
 * joining somebody else's. Guests works through the bridge of its session and reads the guests
 * again after each successful change. Joining goes through hostBridge, records the joined session
 * and then has the dialog close before it navigates. Failures among the guests go to showFailure,
 * while those of joining appear at the field.
 */
import { DEEP_LINK_URL_PREFIX } from '@marnu/maker-shared/brandIdentity'
import type { IpcErrorCode } from '@marnu/maker-shared/ipcErrors'
import type { TextKey } from '@marnu/maker-shared/texts'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { bridgeOf, hostBridge, linkedDevices, sessionPlaces } from '../../host'
import { extractIpcError } from '../../ipcError'
import { CopyButton } from '../../markdown'
import { useSession } from '../../stores/sessions'
import { describeFailure, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { sessionPath } from '../places'
import { showFailure } from '../tellFailure'
import { visibleText } from '../visibleText'
import styles from './ShareDialog.module.css'
import { type SharingTask, useSharedSession } from './sharing'

interface ShareDialogProps extends SharingTask {
  readonly onClosed: () => void
}

/** Lets others into a session, or the user into one of theirs. */
export function ShareDialog({ session, link, onClosed }: ShareDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // Joining hands over its navigation instead of running it, so that the exit comes first, then
  // onClosed, then the new page.
  const join = (open: () => void) =>
    exit.close(() => {
      onClosed()
      open()
    })
  return (
    <Dialog
      exit={exit}
      title={session ? t('devices.share.title', { title: session.title }) : t('devices.share.join')}
      width={480}
      onDismissed={onClosed}
    >
      <div className={styles.body}>
        {session && <Guests sessionId={session.id} />}
        <Joining link={link} hasTitle={!session} onJoined={join} />
      </div>
    </Dialog>
  )
}

function Guests({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  // While the session's row isn't known this is false, and no warning shows.
  const hasFullAccess = useSession(sessionId, ({ row }) => row?.permissionMode === 'bypassPermissions')
  const { answer, read } = useSharedSession(sessionId)
  // The link is kept with the members present when it was made. If that was only member a and the
  // guests are now a and b, b isn't in the list and the link disappears. Somebody leaving doesn't
  // hide it.
  const [made, setMade] = useState<{ readonly link: string; readonly guests: readonly string[] }>()
  const [news, setNews] = useState('')
  const [isBusy, setBusy] = useState(false)
  // Runs one change at a time as far as the buttons go, which are busy or disabled meanwhile. It
  // catches failures itself, so callers can ignore the promise and the busy state ends either way.
  const attempt = async (work: () => Promise<void>) => {
    setBusy(true)
    try {
      await work()
      // Skipped when the work fails, as the jump to the catch comes first.
      await read()
    } catch (failure) {
      showFailure(failure)
    }
    setBusy(false)
  }
  // The session may live on another device, so its own bridge is used and not hostBridge.
  const { sharedTasks } = bridgeOf(sessionId)
  const guests = answer?.guests ?? []
  // Whoever has come in since has used it up.
  const invitation = made && guests.every(({ memberId }) => made.guests.includes(memberId)) ? made.link : ''
  const invite = () =>
    attempt(async () => {
      const link = await sharedTasks.invite(sessionId)
      // These are the guests from the render in which the button was clicked. Somebody who comes
      // in while the link is being made is therefore missing here, and counts as new.
      setMade({ link, guests: guests.map(({ memberId }) => memberId) })
    })
  const remove = (memberId: string, name: string) =>
    attempt(async () => {
      await sharedTasks.removeGuest(sessionId, memberId)
      setNews(t('devices.share.removed', { name }))
    })
  const end = () =>
    attempt(async () => {
      await sharedTasks.end(sessionId)
      // Has to be cleared by hand: with no guests left, the check with every holds for an empty
      // list and would keep the old link on show.
      setMade(undefined)
      setNews(t('devices.share.ended'))
    })
  return (
    <>
      <p>{t('devices.share.text')}</p>
      {hasFullAccess && <p className={styles.warning}>{t('devices.share.fullAccess')}</p>}
      {invitation && (
        <div className={styles.link}>
          <TextField
            label={t('devices.share.link')}
            readOnly
            value={invitation}
            onValueChange={() => {}}
            onFocus={({ currentTarget }) => currentTarget.select()}
          />
          <CopyButton text={invitation} />
        </div>
      )}
      <div className={styles.actions}>
        <Button variant={invitation ? 'secondary' : 'primary'} busy={isBusy} onClick={() => void invite()}>
          {t(invitation ? 'devices.share.another' : 'devices.share.makeLink')}
        </Button>
        {answer && (
          <Button disabled={isBusy} onClick={() => void end()}>
            {t('devices.share.end')}
          </Button>
        )}
      </div>
      <section aria-label={t('devices.share.guests')} className={styles.guests}>
        <h3>{t('devices.share.guests')}</h3>
        {guests.length === 0 && <p className={styles.nobody}>{t('devices.share.nobody')}</p>}
        <ul>
          {guests.map(({ memberId, name }) => (
            <li key={memberId}>
              <span>{visibleText(name)}</span>
              <Button
                size="small"
                disabled={isBusy}
                aria-label={t('devices.share.removeName', { name: visibleText(name) })}
                onClick={() => void remove(memberId, visibleText(name))}
              >
                {t('devices.share.remove')}
              </Button>
            </li>
          ))}
        </ul>
        <p role="status">{news}</p>
      </section>
    </>
  )
}

interface JoiningProps {
  readonly link: string | undefined
  /** The dialog says already what it is about. */
  readonly hasTitle: boolean
  /**
   * Takes what should happen once the dialog is closed.
   */
  readonly onJoined: (open: () => void) => void
}

function Joining({ link = '', hasTitle, onJoined }: JoiningProps) {
  const t = useText()
  const navigate = useNavigate()
  // The link is only the starting text; the user can change it, and a later value of the prop
  // doesn't replace it.
  const [typed, setTyped] = useState(link)
  const [problem, setProblem] = useState<string>()
  const [isJoining, setJoining] = useState(false)
  // The steps depend on each other: joining yields the ids of device and session, the fresh list
  // makes the device known to linkedDevices, and sessionPlaces learns where the session lives
  // before its page is opened.
  const join = async () => {
    setJoining(true)
    setProblem(undefined)
    try {
      const { joined } = hostBridge.sharedTasks
      const { deviceId, sessionId } = await joined.join(typed.trim())
      linkedDevices.takeJoined(await joined.list())
      sessionPlaces.begin(deviceId, sessionId)
      onJoined(() => void navigate(sessionPath(sessionId)))
    } catch (failure) {
      setProblem(reasonOf(failure, t))
      // Only a failure ends the busy state. After success the button stays busy while the dialog
      // closes, so the link isn't sent twice.
      setJoining(false)
    }
  }
  return (
    <form
      className={styles.joining}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault()
        if (typed.trim()) void join()
      }}
    >
      {!hasTitle && <h3>{t('devices.share.join')}</h3>}
      <div className={styles.link}>
        <TextField
          label={t('devices.share.joinLink')}
          value={typed}
          error={problem}
          placeholder={`${DEEP_LINK_URL_PREFIX}shared-task/join?…`}
          onValueChange={setTyped}
        />
        <Button type="submit" variant={hasTitle ? 'primary' : 'secondary'} busy={isJoining} disabled={!typed.trim()}>
          {t('devices.share.joinButton')}
        </Button>
      </div>
    </form>
  )
}

/**
 * Failures of joining that have words of their own. It is partial on purpose of type: a code
 * without an entry falls back to describeFailure.
 */
const REASONS: Readonly<Partial<Record<IpcErrorCode, TextKey>>> = {
  INVALID_PARAMS: 'devices.share.failure.invalid',
  REGION_MISMATCH: 'devices.share.failure.region',
  NOT_FOUND: 'devices.share.failure.used',
  SHARED_TASK_SELF_JOIN: 'devices.share.failure.self',
  SHARED_TASK_GUEST_LIMIT: 'devices.share.failure.full',
}

/**
 * NOT_FOUND, for example, gives the text of 'devices.share.failure.used'. An error without a code,
 * or with one not listed in REASONS, gets the general description.
 */
function reasonOf(failure: unknown, t: Translate): string {
  const { code } = extractIpcError(failure) ?? {}
  const reason = code && REASONS[code]
  return reason ? t(reason) : describeFailure(failure)
}
