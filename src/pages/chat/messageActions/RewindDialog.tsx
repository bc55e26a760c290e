/*
 * Asks the user to confirm going back to before one of their messages. While a run or background
 * tasks go on, the main button stops them, the run first. Once the session is idle, an effect
 * fetches a preview of the messages and files concerned, and only with that can the user confirm.
 * Confirming makes a draft from the previewed messages and rewinds through composerDrafts.
 * Refusals and errors stay in the dialog as a fault; success closes it through onDone.
 */
import type { RefusedHistoryChange, RewindPreview } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { useEffect, useState } from 'react'
import { FileNames } from '../../common/FileNames'
import { visibleText } from '../../common/visibleText'
import { bridgeOf } from '../../host'
import { composerDrafts } from '../../stores/composerDrafts'
import { sessionStore, useSession } from '../../stores/sessions'
import { describeFailure, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import { useReading } from '../../ui/useReading'
import { draftFrom } from './draftFrom'
import { hasWork } from './isBusy'
import styles from './messageActions.module.css'

interface RewindDialogProps {
  readonly sessionId: string
  readonly message: SessionMessage
  /** Closed without a change. */
  readonly onClosed: () => void
  /**
   * Called after a successful rewind, in place of onClosed.
   */
  readonly onDone: () => void
}

/** Says what leaves the conversation, and lets the user decide about the files. */
export function RewindDialog({ sessionId, message, onClosed, onDone }: RewindDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const { clientId } = message
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  // Kept apart from isRunning because work can outlast the run, as background tasks do, and the
  // rewind has to wait for that too.
  const isWorking = useSession(sessionId, hasWork)
  const tasks = useSession(sessionId, (state) => state.tasks)
  const [preview, setPreview] = useState<RewindPreview>()
  const [takesFilesBack, setTakesFilesBack] = useState(true)
  const [isBusy, setBusy] = useState(false)
  const [fault, setFault] = useState('')

  useEffect(() => {
    // New work can change what the preview says, so it is dropped, and fetched again once the work
    // has ended.
    if (isWorking) return setPreview(undefined)
    let isCurrent = true
    bridgeOf(sessionId)
      .history.previewRewind({ sessionId, clientId })
      .then(
        (found) => isCurrent && setPreview(found),
        (failure: unknown) => isCurrent && setFault(describeFailure(failure)),
      )
    // A late answer for another message, or from before new work began, is ignored. Otherwise it
    // could bring back a preview that was just dropped.
    return () => {
      isCurrent = false
    }
  }, [sessionId, clientId, isWorking])

  const reading = useReading(preview)
  const goBack = async ({ files, messages }: RewindPreview) => {
    setBusy(true)
    setFault('')
    try {
      // The box starts out ticked and isn't even shown without files, so the list decides as well:
      // ticked with 0 files gives false.
      const request = { sessionId, clientId, takesFilesBack: takesFilesBack && files.length > 0 }
      // The draft is finished before takeBack is called, so if making it fails, nothing has been
      // rewound yet. The rewind is passed as a function, which leaves its moment to takeBack.
      const result = await composerDrafts.takeBack(request, await draftFrom(messages), () =>
        bridgeOf(sessionId).history.rewind(request),
      )
      if (result.kind === 'done') {
        notices.success(t('chat.rewind.dialog.done'))
        // isBusy stays true on this path, so the button doesn't look ready again while the dialog
        // closes.
        return exit.close(onDone)
      }
      // A refusal arrives as a result, not as an exception. The dialog stays open with the reason,
      // and the user can try again.
      setFault(describeRefusal(result, t))
    } catch (failure) {
      setFault(describeFailure(failure))
    }
    setBusy(false)
  }
  // Both stop buttons go through here. Success needs no step of its own: the session's state
  // changes in the store, and the dialog is drawn anew from it.
  const attempt = (work: Promise<unknown>) => {
    setFault('')
    work.catch((failure: unknown) => setFault(describeFailure(failure)))
  }
  const stop = () => attempt(sessionStore.stop(sessionId))
  // Empty during a run, so that the run is stopped first. With tasks a and b this is [] while
  // isRunning holds and ['a', 'b'] afterwards, which swaps one stop button for the other.
  const taskIds = isRunning ? [] : Object.keys(tasks)
  // All stops are sent at once. The first that fails shows its fault, but doesn't hold back the
  // others.
  const stopTasks = () => attempt(Promise.all(taskIds.map((taskId) => sessionStore.stopTask(sessionId, taskId))))

  // The panel with the status role stays in place while its content changes, so that screen
  // readers can announce each new state.
  return (
    <Dialog
      exit={exit}
      title={t('chat.rewind.dialog.title')}
      onDismissed={onClosed}
      reading={reading}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('ui.cancel')}</Button>
          {isRunning ? (
            <Button variant="primary" onClick={stop}>
              {t('chat.rewind.dialog.stop')}
            </Button>
          ) : taskIds.length > 0 ? (
            <Button variant="primary" onClick={stopTasks}>
              {t('chat.rewind.dialog.stopBackground')}
            </Button>
          ) : (
            <Button
              variant="primary"
              busy={isBusy}
              disabled={!preview || isWorking}
              reading={reading}
              onClick={() => preview && void goBack(preview)}
            >
              {t('chat.rewind.dialog.confirm')}
            </Button>
          )}
        </>
      }
    >
      <div className={styles.panel} role="status">
        {isRunning && (
          <>
            <p>{t('chat.rewind.dialog.runningNotice')}</p>
            <p className={styles.secondary}>{t('chat.rewind.dialog.runningQueueNotice')}</p>
          </>
        )}
        {isWorking && !isRunning && (
          <p>{t(taskIds.length ? 'chat.rewind.dialog.backgroundNotice' : 'chat.messageActionBar.deleteBusy')}</p>
        )}
        {!isWorking && !preview && !fault && (
          <p className={styles.calculating}>
            <Spinner size={14} /> {t('chat.rewind.dialog.calculating')}
          </p>
        )}
        {preview && (
          <p>
            {preview.messageCount === 1
              ? t('chat.rewind.dialog.oneMessage')
              : t('chat.rewind.dialog.messages', { count: preview.messageCount })}
          </p>
        )}
      </div>
      {preview && (
        <RewindFiles preview={preview} takesFilesBack={takesFilesBack} onTakesFilesBack={setTakesFilesBack} />
      )}
      {fault && (
        <p role="alert" className={styles.fault}>
          {fault}
        </p>
      )}
    </Dialog>
  )
}

interface RewindFilesProps {
  readonly preview: RewindPreview
  readonly takesFilesBack: boolean
  readonly onTakesFilesBack: (takesFilesBack: boolean) => void
}

/**
 * Keeps the files that can be taken back, which the checkbox governs, apart from those that stay
 * as they are whatever the user picks.
 */
function RewindFiles({ preview, takesFilesBack, onTakesFilesBack }: RewindFilesProps) {
  const t = useText()
  const { files, stayingFiles, lacksFiles, mayLackFiles, wasCutOff } = preview
  // That nothing changed may be said only when the lists are known to be complete. With no files
  // but wasCutOff set, the hint at the end is shown instead.
  if (!files.length && !stayingFiles.length && !lacksFiles && !mayLackFiles && !wasCutOff) {
    return <p className={styles.secondary}>{t('chat.rewind.dialog.noChanges')}</p>
  }
  return (
    <>
      {files.length > 0 && (
        <>
          <Checkbox
            label={t('chat.rewind.dialog.takeFilesBack')}
            checked={takesFilesBack}
            onCheckedChange={onTakesFilesBack}
          />
          <div className={styles.files}>
            <FileNames files={files} />
          </div>
        </>
      )}
      {stayingFiles.length > 0 && (
        <>
          <p className={styles.secondary}>{t('chat.rewind.dialog.stayingFiles')}</p>
          <div className={styles.files}>
            <FileNames files={stayingFiles} />
          </div>
        </>
      )}
      {lacksFiles && <p className={styles.secondary}>{t('chat.turnChanges.incomplete')}</p>}
      {mayLackFiles && <p className={styles.secondary}>{t('chat.turnChanges.unwatched')}</p>}
      {wasCutOff && <p className={styles.secondary}>{t('chat.rewind.dialog.cutOff')}</p>}
    </>
  )
}

/**
 * The keys have to match the reasons of a refusal: describeRefusal looks them up without a
 * fallback. The const assertion keeps the values as exact text keys for the translation.
 */
const REFUSALS = {
  busy: 'chat.messageActionBar.deleteBusy',
  'files-changed': 'chat.rewind.dialog.filesChanged',
  'files-busy': 'chat.rewind.dialog.filesBusy',
  'files-failed': 'chat.rewind.dialog.filesFailed',
} as const

/**
 * The names go into the text as one string: ['a.ts', 'b.ts'] is joined to "a.ts, b.ts" before
 * visibleText gets it.
 */
const describeRefusal = ({ reason, files }: RefusedHistoryChange, t: Translate) =>
  t(REFUSALS[reason], { files: visibleText(files.join(', ')) })
