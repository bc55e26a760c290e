/*
 * Picks one of three dialogs for a session's move to another computer. With no move, or a failed
 * one, the user chooses a computer, the host looks at what would go along, and only a successful
 * look lets the move start. Starting doesn't switch the view itself: that happens once
 * useSessionMove reports the move in another stage. From then on progress is shown, and a
 * completed move can be opened. When the move can't be determined, the reason stands alone.
 */
import {
  findMoveFailure,
  type MoveContents,
  type MoveStage,
  type SessionMove,
} from '@marnu/maker-shared/deviceLink/moves'
import { useCallback, useState } from 'react'
import { useNavigate } from 'react-router'
import { bridgeOf, linkedDevices } from '../../host'
import { extractIpcError } from '../../ipcError'
import { sizeLabel } from '../../sizeLabels'
import { describeFailure, type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Dialog } from '../../ui/Dialog'
import { Field } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import { useStore } from '../../ui/useStore'
import { sessionPath } from '../places'
import { useSharedSession } from '../sharedTasks/sharing'
import { showFailure, tellFailure } from '../tellFailure'
import { useHostAnswer } from '../useHostAnswer'
import { visibleText } from '../visibleText'
import styles from './MoveDialog.module.css'
import { computersFor, findMoved, type MoveQuestion, useSessionMove } from './moves'

interface MoveDialogProps extends MoveQuestion {
  readonly onClosed: () => void
}

/** Where a session is to go on, and how far it is on its way there. */
export function MoveDialog(props: MoveDialogProps) {
  const { move, failure } = useSessionMove(props.sessionId)
  // Undefined means that the host has not answered, null that the session goes nowhere. Both are
  // falsy, so this test has to come first, or the choice would appear before a running move is
  // known.
  if (move === undefined) return failure === undefined ? null : <Unknown {...props} failure={failure} />
  if (!move || move.stage === 'failed') return <Choice {...props} last={move} />
  return <Moving {...props} move={move} stage={move.stage} />
}

function Unknown({ title, failure, onClosed }: MoveDialogProps & { readonly failure: string }) {
  const t = useText()
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={t('devices.move.title', { title })}
      width={480}
      onDismissed={onClosed}
      actions={<Button onClick={() => exit.close(onClosed)}>{t('ui.close')}</Button>}
    >
      <p role="alert" className={styles.problem}>
        {failure}
      </p>
    </Dialog>
  )
}

function Choice({ sessionId, title, last, onClosed }: MoveDialogProps & { readonly last: SessionMove | null }) {
  const t = useText()
  const exit = useDialogExit()
  const online = computersFor(sessionId, useStore(linkedDevices))
  // A move that fails while its progress is shown mounts this dialog anew, so its computer is
  // preselected and its reason shown.
  const [chosen, setChosen] = useState(last?.deviceId)
  // The chosen id is only a wish. With b chosen but only a and c online, a is taken; should b come
  // back, it is selected again, as the state still holds it. With nobody online there is no
  // computer and start stays disabled.
  const computer = online.find(({ deviceId }) => deviceId === chosen) ?? online[0]
  const [withPrivateFiles, setWithPrivateFiles] = useState(false)
  const [problem, setProblem] = useState(last?.failure ? t(`devices.move.failure.${last.failure}`) : undefined)
  const [isStarting, setStarting] = useState(false)
  const deviceId = computer?.deviceId
  // The callback changes with the session and the computer. A failed look becomes a value instead
  // of a rejection, because both outcomes must carry the id of the computer they belong to.
  const { answer } = useHostAnswer(
    useCallback(async () => {
      if (!deviceId) return undefined
      const look = bridgeOf(sessionId).sessionMoves.look(sessionId, deviceId)
      return look.then(
        (contents) => ({ deviceId, contents, failure: undefined }),
        (error) => ({ deviceId, contents: undefined, failure: reasonOf(error, t) }),
      )
    }, [sessionId, deviceId, t]),
  )
  // An answer counts only for the computer now selected. After a switch from a to b, the answer
  // for a fails the comparison, so the spinner shows and start is disabled until the one for b
  // arrives.
  const { contents: known, failure } = (answer?.deviceId === deviceId && answer) || {}

  // Only a failure releases the button. After success it stays busy and the fields stay locked
  // until the reported stage replaces this dialog with the progress.
  const start = async () => {
    if (!deviceId) return
    setStarting(true)
    setProblem(undefined)
    try {
      await bridgeOf(sessionId).sessionMoves.start({ sessionId, deviceId, withPrivateFiles })
    } catch (error) {
      setProblem(reasonOf(error, t))
      setStarting(false)
    }
  }
  // Once a start is under way nothing is cancelled here: the call goes by session id alone and
  // could hit the new attempt. Closing doesn't wait for the host.
  const close = () => {
    // It was read.
    if (last?.failure && !isStarting)
      void bridgeOf(sessionId)
        .sessionMoves.cancel(sessionId)
        .catch(() => {}) // it is said again the next time
    onClosed()
  }
  return (
    <Dialog
      exit={exit}
      title={t('devices.move.title', { title })}
      width={480}
      onDismissed={close}
      actions={
        <>
          <Button onClick={() => exit.close(close)}>{t('ui.cancel')}</Button>
          <Button variant="primary" busy={isStarting} disabled={!known} onClick={() => void start()}>
            {t('devices.move.start')}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        {computer ? (
          <Field label={t('devices.move.computer')}>
            {(attributes) => (
              <Select
                {...attributes}
                value={computer.deviceId}
                options={online.map(({ deviceId: value, name }) => ({ value, label: name }))}
                disabled={isStarting}
                onValueChange={setChosen}
              />
            )}
          </Field>
        ) : (
          <p>{t('devices.move.noneOnline')}</p>
        )}
        {known && <Contents sessionId={sessionId} contents={known} />}
        {known?.folder && known.folder.privateFiles.count > 0 && (
          <div>
            <Checkbox
              label={t('devices.move.privateFiles', {
                count: known.folder.privateFiles.count,
                size: roughSize(known.folder.privateFiles.bytes),
              })}
              checked={withPrivateFiles}
              disabled={isStarting}
              onCheckedChange={setWithPrivateFiles}
            />
            <p className={styles.names}>{known.folder.privateFiles.names.map(visibleText).join(', ')}</p>
          </div>
        )}
        {computer && !known && !failure && (
          <p className={styles.looking} role="status">
            <Spinner size={14} />
            {t('devices.move.looking')}
          </p>
        )}
        {failure && (
          <p role="alert" className={styles.problem}>
            {failure}
          </p>
        )}
      </div>
    </Dialog>
  )
}

function Contents({
  sessionId,
  contents: { messageCount, hasMemory, folder },
}: {
  readonly sessionId: string
  readonly contents: MoveContents
}) {
  const t = useText()
  // Counts as 0 until the sharing state is known, which leaves out the line about guests.
  const count = useSharedSession(sessionId).answer?.guests.length ?? 0
  return (
    <section aria-label={t('devices.move.goesAlong')} className={styles.contents}>
      <h3>{t('devices.move.goesAlong')}</h3>
      <ul>
        <li>{t('devices.move.messages', { count: messageCount })}</li>
        <li>{t(hasMemory ? 'devices.move.memory' : 'devices.move.noMemory')}</li>
        {folder && (
          <li>
            {t(`devices.move.folder.${folder.goes}`, { name: visibleText(folder.name), size: roughSize(folder.bytes) })}
          </li>
        )}
      </ul>
      <p>{t('devices.move.stays')}</p>
      {count > 0 && <p>{t('devices.move.guests', { count })}</p>}
    </section>
  )
}

interface MovingProps extends MoveDialogProps {
  readonly move: SessionMove
  readonly stage: Exclude<MoveStage, 'failed'>
}

function Moving({ sessionId, title, move, stage, onClosed }: MovingProps) {
  const t = useText()
  const navigate = useNavigate()
  const exit = useDialogExit()
  // A part of 0 gives the bar no value, which makes it indeterminate; 0.4 fills it to 40 percent,
  // as a progress element without a max counts to 1.
  const { deviceName: name, part, canCancel } = move
  const isThere = stage === 'complete'
  const text = t(`devices.move.stage.${stage}`, { name })
  // The session is looked up before the dialog leaves. If findMoved throws because the session
  // can't be found or claimed yet, the dialog stays open for another try. Navigation comes last,
  // after the exit and onClosed.
  const open = async () => {
    try {
      const id = await findMoved(move)
      exit.close(() => {
        onClosed()
        void navigate(sessionPath(id))
      })
    } catch (error) {
      showFailure(error)
    }
  }
  return (
    <Dialog
      exit={exit}
      title={t('devices.move.title', { title })}
      width={480}
      onDismissed={onClosed}
      actions={
        <>
          {canCancel && (
            <Button onClick={() => void tellFailure(() => bridgeOf(sessionId).sessionMoves.cancel(sessionId))}>
              {t('devices.move.cancel')}
            </Button>
          )}
          {isThere ? (
            <Button variant="primary" onClick={() => void open()}>
              {t('devices.move.open')}
            </Button>
          ) : (
            <Button variant="primary" onClick={() => exit.close(onClosed)}>
              {t('devices.move.hide')}
            </Button>
          )}
        </>
      }
    >
      <div className={styles.body}>
        <p role="status">{text}</p>
        {!isThere && <progress className={styles.progress} aria-label={text} {...(part > 0 && { value: part })} />}
      </div>
    </Dialog>
  )
}

/** Nothing at all would be said of a small file. */
const roughSize = (bytes: number) => sizeLabel(Math.max(bytes, 100_000))

/**
 * Looks for a known move failure in the message that came over IPC, and falls back to the general
 * description when there is none.
 */
function reasonOf(error: unknown, t: Translate): string {
  const failure = findMoveFailure(extractIpcError(error)?.message ?? '')
  return failure ? t(`devices.move.failure.${failure}`) : describeFailure(error)
}
