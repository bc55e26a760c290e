/*
 * Lists the messages queued for a session and carries out what the user does to them. The rows
 * come from pendingQueue in the session store; changes go back there as promises, and a rejected
 * one ends in showFailure through attempt. Local state holds which row is open as an editor, the
 * news for screen readers and the element that the editor's mention menu is drawn into. Removing,
 * sending, resuming and ending an edit give the focus back to the text.
 */
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { useRef, useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { isGuestIn } from '../../host'
import { composerDrafts, joinDrafts } from '../../stores/composerDrafts'
import { sessionStore, useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import unseen from '../../ui/unseen.module.css'
import { useRowOrder } from '../../ui/useRowOrder'
import { draftOf } from './queuedInput'
import { WaitingInput } from './WaitingInput'
import { WaitingInputEditor } from './WaitingInputEditor'
import styles from './WaitingInputs.module.css'

interface WaitingInputsProps {
  readonly sessionId: string
  /** The pressed buttons vanish: who has used one writes on. */
  readonly focusText: () => void
}

const DRAG_TYPE = 'application/x-marnu-waiting-message'

/** The messages that wait for the agent, in their order. */
export function WaitingInputs({ sessionId, focusText }: WaitingInputsProps) {
  const t = useText()
  const waiting = useSession(sessionId, ({ pendingQueue }) => pendingQueue)
  // Interrupted work has a notice of its own, with the same button.
  const isPaused = useSession(sessionId, ({ queuePaused, continuation }) => queuePaused && !continuation)
  const isEdited = useSession(sessionId, ({ editingIds }) => editingIds.length > 0)
  const isGuest = isGuestIn(sessionId)
  const [editedId, setEditedId] = useState<string>()
  // The open editor puts its save function here; it is null while no row is being edited.
  const saveEdited = useRef<() => void>(null)
  const [news, setNews] = useState('')
  // State rather than a ref: setting it causes a render, through which the editor gets the element
  // for its portal.
  const [menuPlace, setMenuPlace] = useState<HTMLElement | null>(null)
  const attempt = (change: Promise<unknown>) => {
    change.catch(showFailure)
  }
  // The position goes to the store as it is, the place only into the announcement, counted from
  // one. The menu entries use move as well: for the row at index 1 they pass 0 for up and 3 for
  // down, the gap after the next row.
  const { move, rowProps } = useRowOrder({
    dragType: DRAG_TYPE,
    items: waiting,
    idOf: ({ clientId }) => clientId,
    onMove(clientId, position, place) {
      setNews(t('composer.waiting.moved', { place: place + 1, count: waiting.length }))
      attempt(sessionStore.moveQueued(sessionId, clientId, position))
    },
  })
  // Stands after the hooks, since React needs the same hooks on each render, with an empty queue
  // too.
  if (!waiting.length) return null

  /** Says so when the agent has the message already. */
  const unlessTooLate = async (change: Promise<boolean>): Promise<boolean> => {
    const isDone = await change
    if (!isDone) notices.info(t('composer.waiting.tooLate'))
    return isDone
  }
  // When the store answers false, the message is no longer the user's to take back, so neither the
  // notice of removal nor the offer appears.
  const remove = async (input: WrittenInput) => {
    focusText()
    if (!(await unlessTooLate(sessionStore.dropQueued(sessionId, input.clientId)))) return
    const putBack = () => {
      // The draft is read when the offer is taken, not at the removal, so words typed in between
      // are joined in.
      const back = joinDrafts([composerDrafts.get(sessionId), draftOf(input)])
      composerDrafts.setComposerDraft(sessionId, back)
    }
    const offer = isUsersOwn(input) ? { label: t('composer.waiting.putBack'), onSelect: putBack } : undefined
    notices.info(t('composer.waiting.removed'), offer)
  }
  // isHeld is the state before the press, so both lines use its opposite: a held message gives
  // "released" and false.
  const hold = (input: WrittenInput) => {
    setNews(t(input.isHeld ? 'composer.waiting.released' : 'composer.waiting.held'))
    attempt(sessionStore.holdQueued(sessionId, input.clientId, !input.isHeld))
  }
  const sendNow = (input: WrittenInput) => {
    focusText()
    attempt(unlessTooLate(sessionStore.sendQueuedNow(sessionId, input.clientId)))
  }
  const resume = () => {
    focusText()
    attempt(sessionStore.resumeQueue(sessionId))
  }
  const edit = (clientId: string) => {
    // Must come before setEditedId. Saving unsaved text ends the old edit at once, and endEditing
    // sets the id to undefined; the later call wins, so the new row opens. In the reverse order it
    // would close again.
    saveEdited.current?.()
    setEditedId(clientId)
  }
  const endEditing = () => {
    setEditedId(undefined)
    focusText()
  }

  return (
    <>
      <div ref={setMenuPlace} className={styles.menuPlace} />
      <section aria-label={t('composer.waiting.label')} className={styles.waiting}>
        <header className={styles.header}>
          <span role="status">
            {isPaused && isGuest
              ? t('devices.share.paused')
              : t(`composer.waiting.${isPaused ? 'paused' : isEdited || editedId ? 'editing' : 'next'}`)}
          </span>
          {isPaused && !isGuest && (
            <Button size="small" variant="quiet" onClick={resume}>
              {t('composer.waiting.resume')}
            </Button>
          )}
        </header>
        <ol className={styles.list}>
          {waiting.map((input, index) => (
            <li
              key={input.clientId}
              className={styles.row}
              {...rowProps(input.clientId, index, editedId === input.clientId)}
            >
              {editedId === input.clientId ? (
                <WaitingInputEditor
                  sessionId={sessionId}
                  input={input}
                  menuPlace={menuPlace}
                  onEnd={endEditing}
                  saving={saveEdited}
                />
              ) : (
                <WaitingInput
                  sessionId={sessionId}
                  input={input}
                  isFirst={index === 0}
                  isLast={index + 1 === waiting.length}
                  onEdit={() => edit(input.clientId)}
                  onSendNow={() => sendNow(input)}
                  onHold={() => hold(input)}
                  onMoveUp={() => move(input.clientId, index - 1)}
                  onMoveDown={() => move(input.clientId, index + 2)}
                  onRemove={() => attempt(remove(input))}
                />
              )}
            </li>
          ))}
        </ol>
        <p role="status" className={unseen.unseen}>
          {news}
        </p>
      </section>
    </>
  )
}
