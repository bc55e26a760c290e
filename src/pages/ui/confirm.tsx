/*
 * Lets any code ask a yes-or-no question and await the answer. `confirm` appends the question to a
 * module-wide store and returns a promise; the host, which must be mounted for anything to appear,
 * draws the oldest question as an alert dialog. The button pressed, or an abort signal, calls the
 * question's `answer`, which removes it from the store and settles the promise, and the next
 * question moves up.
 */
import { AlertDialog } from 'radix-ui'
import type { ReactNode } from 'react'
import { useText } from '../texts'
import { Button } from './Button'
import styles from './Dialog.module.css'
import { MoreBelow } from './MoreBelow'
import { ReadingEndContext } from './ReadingEnd'
import { Store } from './Store'
import { keepFocus, useDialogExit } from './useDialogExit'
import { useReading } from './useReading'
import { useStore } from './useStore'

interface Confirmation {
  readonly title: string
  readonly description?: ReactNode
  readonly confirmText: string
  readonly cancelText?: string
  /** The question is about something that can't be undone. */
  readonly destructive?: boolean
  /** It lets something run, or replaces files: the answer counts once all of it can have been read. */
  readonly mustBeRead?: boolean
  /** Whoever wants to know takes the question back: then it counts as refused. */
  readonly withdrawn?: AbortSignal
}

interface Question extends Confirmation {
  readonly id: number
  readonly answer: (confirmed: boolean) => void
}

class ConfirmationStore extends Store<readonly Question[]> {
  #lastId = 0

  /**
   * New questions go to the end and the host takes the first: with 1 and 2 waiting, answering 1
   * leaves [2], which is shown next.
   */
  readonly ask = (confirmation: Confirmation): Promise<boolean> =>
    new Promise((resolve) => {
      const id = ++this.#lastId
      // May be called twice, say by an abort after the click: the filter then finds nothing to
      // remove, and resolving a settled promise has no effect.
      const answer = (confirmed: boolean) => {
        this.replace(this.getSnapshot().filter((question) => question.id !== id))
        resolve(confirmed)
      }
      // An abort answers directly, without the dialog's `exit`, and also works for a question
      // still waiting behind another.
      confirmation.withdrawn?.addEventListener('abort', () => answer(false), { once: true })
      this.replace([...this.getSnapshot(), { ...confirmation, id, answer }])
    })
}

const questions = new ConfirmationStore([])

/** Asks the user and answers true when they confirm. Several questions come one after the other. */
export const confirm = questions.ask

/** Shows the questions; stands once in each window. */
export function ConfirmationHost() {
  // Undefined when the queue is empty, which renders nothing. The key gives each question a fresh
  // dialog, so no open or reading state carries over from the last one.
  const [question] = useStore(questions)
  return question && <ConfirmationDialog key={question.id} question={question} />
}

function ConfirmationDialog({ question }: { readonly question: Question }) {
  const t = useText()
  const exit = useDialogExit()
  const { title, description, confirmText, cancelText, destructive, mustBeRead, answer } = question
  // Called for every question, as hooks can't be conditional; the confirm button and `MoreBelow`
  // get it only with `mustBeRead`.
  const reading = useReading()
  // Each close that Radix starts, by Escape or the cancel button, counts as a refusal. The confirm
  // button is therefore a plain `Button` and no Radix action, which would come through here and
  // answer false. `answer` is handed to `exit.close` as a callback because it takes this dialog
  // out of the tree.
  return (
    <AlertDialog.Root open={exit.open} onOpenChange={(open) => !open && exit.close(() => answer(false))}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className={styles.overlay} onMouseDown={keepFocus}>
          <AlertDialog.Content
            data-blocks-shortcuts
            className={styles.dialog}
            style={{ width: 400 }}
            onOpenAutoFocus={exit.onOpenAutoFocus}
            onCloseAutoFocus={exit.onCloseAutoFocus}
            {...(description ? {} : { 'aria-describedby': undefined })}
          >
            <AlertDialog.Title className={styles.title}>{title}</AlertDialog.Title>
            {description && (
              <AlertDialog.Description asChild>
                <div className={styles.description}>
                  <ReadingEndContext value={reading.end}>{description}</ReadingEndContext>
                </div>
              </AlertDialog.Description>
            )}
            {mustBeRead && <MoreBelow reading={reading} className={styles.moreBelow} />}
            <footer className={styles.actions}>
              <AlertDialog.Cancel asChild>
                <Button>{cancelText ?? t('ui.cancel')}</Button>
              </AlertDialog.Cancel>
              <Button
                variant={destructive ? 'danger' : 'primary'}
                {...(mustBeRead && { reading })}
                onClick={() => exit.close(() => answer(true))}
              >
                {confirmText}
              </Button>
            </footer>
          </AlertDialog.Content>
        </AlertDialog.Overlay>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}
