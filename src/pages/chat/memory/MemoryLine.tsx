/*
 * Shows a change to the memory as one line in the chat, from which the note can be opened or the
 * change undone. The change is read from the message, and so is whether it was undone: a
 * successful undo sets no state for that here. Both actions use the bridge of the session in
 * RecordContext.
 */
import { readMemoryChange } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { NotebookPen } from 'lucide-react'
import { useContext, useRef, useState } from 'react'
import { MemoryNoteDialog } from '../../common/memory'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { bridgeOf, isOffered } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { RecordContext } from '../taskFocus/recordContext'
import styles from './memory.module.css'

/** What an agent has noted for all others. The user opens it here, or takes it back. */
export function MemoryLine({ message }: { readonly message: SessionMessage }) {
  const t = useText()
  const sessionId = useContext(RecordContext)
  const line = useRef<HTMLParagraphElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const change = readMemoryChange(message.agentMeta?.memoryChange)
  // This return stands below the hooks because they have to run in the same order on each render.
  if (!change) return null
  const { kind, isUndone } = change
  const title = visibleText(change.title)
  // A guest only reads what has become of it.
  const canChange = !isUndone && isOffered(sessionId, ({ memory }) => memory.undo)

  const undo = async () => {
    setBusy(true)
    await tellFailure(async () => {
      const isDone = await bridgeOf(sessionId).memory.undo(sessionId, message.clientId)
      // Once the message counts as undone, the button goes and would take the focus along, so the
      // line takes it; its tabIndex of -1 allows that. An answer of false is no error and leads to
      // a notice.
      if (isDone) line.current?.focus()
      else notices.info(t('memory.line.late'))
    })
    setBusy(false)
  }
  // The title of a removed note is plain text, though its undo is still offered.
  return (
    <p ref={line} tabIndex={-1} className={styles.line}>
      <NotebookPen size={14} aria-hidden />
      <span className={styles.words}>
        {t(`memory.line.${isUndone ? 'undone' : kind}`)}{' '}
        {canChange && kind !== 'removed' ? (
          <button
            type="button"
            className={styles.title}
            aria-label={t('memory.openNote', { title })}
            onClick={() => setOpen(true)}
          >
            {title}
          </button>
        ) : (
          title
        )}
      </span>
      {canChange && (
        <Button size="small" variant="quiet" busy={isBusy} onClick={() => void undo()}>
          {t('memory.line.undo')}
        </Button>
      )}
      {isOpen && <MemoryNoteDialog note={change} memory={bridgeOf(sessionId).memory} onClosed={() => setOpen(false)} />}
    </p>
  )
}
