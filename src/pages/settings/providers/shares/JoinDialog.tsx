/*
 * Takes a share link from pasted text or from outside, looks up what it leads to, and sends a
 * request to join. The dialog has three views, chosen by state: the link field until a preview
 * exists, then the consent text, then the pairing code once a request was sent. Both calls to the
 * host run through one wrapper that keeps the busy flag and the error text. While a request is
 * waiting, a subscription closes the dialog as soon as that request is settled.
 */
import type { AskedShare, SharePreview } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../../host'
import { useIsSignedIn } from '../../../stores/account'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { TextArea } from '../../../ui/Field'
import { useDialogExit } from '../../../ui/useDialogExit'
import { useReading } from '../../../ui/useReading'
import styles from '../providers.module.css'
import { describeShareFailure } from './describeShareFailure'

interface JoinDialogProps {
  /** Was opened outside the app; it stands for what would be pasted. */
  readonly link: string | null
  /**
   * Handed to the exit on a normal close and to the dialog for a dismissal.
   */
  readonly onClosed: () => void
}

/** Shows what a link leads to, and asks its owner to be let in. */
export function JoinDialog({ link, onClosed }: JoinDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const isSignedIn = useIsSignedIn()
  const [text, setText] = useState(link ?? '')
  // Set only for an unused link. It replaces the text field, so the text that join sends is the
  // one that was looked up.
  const [preview, setPreview] = useState<SharePreview>()
  // Takes precedence over the preview in what is shown, and its request id starts the wait for an
  // answer.
  const [asked, setAsked] = useState<AskedShare>()
  const [problem, setProblem] = useState<string>()
  const [busy, setBusy] = useState(false)
  const reading = useReading(preview)
  const close = () => exit.close(onClosed)

  // Failures end up as text in the dialog and are not thrown on, which is why callers can drop the
  // promise with void. The old problem is cleared first, so a retry doesn't show a stale message.
  const work = async (step: () => Promise<void>) => {
    setBusy(true)
    setProblem(undefined)
    try {
      await step()
    } catch (failure) {
      setProblem(describeShareFailure(t, failure))
    } finally {
      setBusy(false)
    }
  }
  const look = () =>
    work(async () => {
      const found = await hostBridge.providerShare.preview(text)
      // Leaves before the error below. Of the remaining states, 'used' has its own message and
      // whatever else comes back is reported as expired.
      if (found.state === 'unused') return setPreview(found)
      setProblem(
        t(found.state === 'used' ? 'ipcError.PROVIDER_SHARE_LINK_USED' : 'ipcError.PROVIDER_SHARE_LINK_EXPIRED'),
      )
    })
  // If this fails, the preview stays and the button can be pressed again.
  const join = () => work(async () => setAsked(await hostBridge.providerShare.join(text)))
  // biome-ignore lint/correctness/useExhaustiveDependencies: each link has a dialog of its own.
  useEffect(() => {
    // Runs on mount and again when the sign-in state changes, so a link opened while signed out is
    // looked up once the user has signed in. Pasted text waits for the button.
    if (link && isSignedIn) void look()
  }, [isSignedIn])
  // Whoever is answered meanwhile is told by a notice, also without this dialog.
  useEffect(() => {
    // Without a request there is nothing to wait for, and no subscription is made.
    const requestId = asked?.request.requestId
    if (!requestId) return
    // Other requests can be settled meanwhile, so the id is compared before closing. What
    // onSettled returns serves as the effect's cleanup.
    return hostBridge.providerShare.onSettled(({ request }) => request.requestId === requestId && exit.close(onClosed))
  }, [asked, exit, onClosed])

  const name = preview?.owner.displayName ?? ''
  const next = preview ? (
    <Button variant="primary" busy={busy} reading={reading} onClick={() => void join()}>
      {t('providerShare.received.ask')}
    </Button>
  ) : (
    <Button variant="primary" busy={busy} disabled={!text.trim() || !isSignedIn} onClick={() => void look()}>
      {t('providerShare.received.next')}
    </Button>
  )
  return (
    <Dialog
      exit={exit}
      title={t('providerShare.received.title')}
      onDismissed={onClosed}
      {...(preview && !asked && { reading })}
      actions={
        asked ? (
          <Button onClick={close}>{t('providerShare.received.close')}</Button>
        ) : (
          <>
            <Button onClick={close}>{t('ui.cancel')}</Button>
            {next}
          </>
        )
      }
    >
      {asked ? (
        <div role="status">
          <p>{t('providerShare.received.waiting', { name, code: asked.request.pairingCode })}</p>
          <p className={styles.note}>{t('providerShare.received.waitingHint')}</p>
        </div>
      ) : preview ? (
        <>
          <p>
            {t('providerShare.received.from', { name, provider: preview.providerLabel, computer: preview.deviceName })}
          </p>
          <p className={styles.note}>{t('providerShare.received.consent')}</p>
        </>
      ) : (
        <TextArea
          label={t('providerShare.received.link')}
          hint={t(isSignedIn ? 'providerShare.received.linkHint' : 'providerShare.received.signIn')}
          error={problem}
          autoFocus
          spellCheck={false}
          value={text}
          onValueChange={(typed) => {
            setText(typed)
            // The message was about the earlier text and no longer fits once that changes.
            setProblem(undefined)
          }}
        />
      )}
      {preview && problem && (
        <p role="alert" className={styles.error}>
          {problem}
        </p>
      )}
    </Dialog>
  )
}
