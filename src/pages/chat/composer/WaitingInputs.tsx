import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { type DragEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { composerDrafts, joinDrafts } from '../../stores/composerDrafts'
import { sessionStore, useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import unseen from '../../ui/unseen.module.css'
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
  const [editedId, setEditedId] = useState<string>()
  const saveEdited = useRef<() => void>(null)
  const [dropPlace, setDropPlace] = useState<number>()
  const [news, setNews] = useState('')
  const [menuPlace, setMenuPlace] = useState<HTMLElement | null>(null)
  const keepFocus = useKeptFocus(waiting)
  if (!waiting.length) return null

  const attempt = (change: Promise<unknown>) => {
    change.catch(showFailure)
  }
  /** Says so when the agent has the message already. */
  const unlessTooLate = async (change: Promise<boolean>): Promise<boolean> => {
    const isDone = await change
    if (!isDone) notices.info(t('composer.waiting.tooLate'))
    return isDone
  }
  const move = (clientId: string, position: number) => {
    const from = waiting.findIndex((input) => input.clientId === clientId)
    const to = from < position ? position - 1 : position
    if (from < 0 || to === from || to < 0 || to >= waiting.length) return
    keepFocus()
    setNews(t('composer.waiting.moved', { place: to + 1, count: waiting.length }))
    attempt(sessionStore.moveQueued(sessionId, clientId, position))
  }
  const remove = async (input: WrittenInput) => {
    focusText()
    if (!(await unlessTooLate(sessionStore.dropQueued(sessionId, input.clientId)))) return
    const putBack = () => {
      const back = joinDrafts([composerDrafts.get(sessionId), draftOf(input)])
      composerDrafts.setComposerDraft(sessionId, back)
    }
    const offer = isUsersOwn(input) ? { label: t('composer.waiting.putBack'), onSelect: putBack } : undefined
    notices.info(t('composer.waiting.removed'), offer)
  }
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
  const onKeyDown = (event: KeyboardEvent, index: number, clientId: string) => {
    if (!event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    const places: Readonly<Record<string, number>> = {
      ArrowUp: index - 1,
      ArrowDown: index + 2,
      Home: 0,
      End: waiting.length,
    }
    const place = places[event.key]
    if (place === undefined) return
    event.preventDefault()
    move(clientId, place)
  }
  const edit = (clientId: string) => {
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
            {t(`composer.waiting.${isPaused ? 'paused' : isEdited || editedId ? 'editing' : 'next'}`)}
          </span>
          {isPaused && (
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
              data-drop={
                dropPlace === index
                  ? 'before'
                  : dropPlace === waiting.length && index + 1 === dropPlace
                    ? 'after'
                    : undefined
              }
              draggable={editedId !== input.clientId}
              onKeyDown={(event) => editedId !== input.clientId && onKeyDown(event, index, input.clientId)}
              onDragStart={({ dataTransfer }) => {
                dataTransfer.setData(DRAG_TYPE, input.clientId)
                dataTransfer.effectAllowed = 'move'
              }}
              onDragEnd={() => setDropPlace(undefined)}
              onDragOver={(event) => {
                if (!event.dataTransfer.types.includes(DRAG_TYPE)) return
                event.preventDefault()
                setDropPlace(placeUnder(event, index))
              }}
              onDrop={(event) => {
                const clientId = event.dataTransfer.getData(DRAG_TYPE)
                if (!clientId) return
                event.preventDefault()
                setDropPlace(undefined)
                move(clientId, placeUnder(event, index))
              }}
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

/** A row that moves takes the focus along. */
function useKeptFocus(waiting: readonly WrittenInput[]): () => void {
  const focused = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rows move with the list.
  useLayoutEffect(() => {
    const element = focused.current
    focused.current = null
    if (element?.isConnected && document.activeElement !== element) element.focus()
  }, [waiting])
  return () => {
    focused.current = document.activeElement instanceof HTMLElement ? document.activeElement : null
  }
}

/** Before or behind the row that the pointer is over. */
function placeUnder({ currentTarget, clientY }: DragEvent<HTMLElement>, index: number): number {
  const { top, height } = currentTarget.getBoundingClientRect()
  return clientY < top + height / 2 ? index : index + 1
}
