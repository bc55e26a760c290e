/*
 * Draws the content of one row in the session list: title, phase or age, and a button to archive.
 * While the session is being renamed, a text field takes the place of all that. The item keeps no
 * state of the session; the list decides which row is renamed and receives the result through
 * onRenamed, where null means no change.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Archive, CircleAlert, CircleHelp } from 'lucide-react'
import { memo, useEffect, useRef } from 'react'
import type { SessionPhase } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import { Tooltip } from '../../ui/Tooltip'
import styles from './SessionList.module.css'

interface SessionItemProps {
  readonly row: SessionRow
  /**
   * Undefined when there is no activity to show; the age then takes the place of the mark.
   */
  readonly phase: SessionPhase | undefined
  readonly age: string
  readonly isRenaming: boolean
  readonly onArchive: (row: SessionRow) => void
  /** Null when the user has given the new title up. */
  readonly onRenamed: (row: SessionRow, title: string | null) => void
}

/**
 * The memo pays off as long as the callbacks keep their identity, so the list has to pass memoized
 * ones.
 */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { row, phase, age, isRenaming, onArchive, onRenamed } = props
  const t = useText()
  const title = row.title || t('sessionList.untitled')
  // The field gets the stored title and not the placeholder. A session without a title starts with
  // an empty field, so the word for untitled is not saved by accident.
  if (isRenaming) return <TitleField title={row.title ?? ''} onDone={(next) => onRenamed(row, next)} />
  return (
    <>
      <span className={styles.title}>{title}</span>
      <span className={styles.trailing}>
        {phase ? <PhaseMark phase={phase} /> : <time dateTime={row.updatedAt}>{age}</time>}
      </span>
      {/* For the pointer. From the keyboard the list itself archives. */}
      <Tooltip text={t('sessionList.archive')} side="right">
        <button
          type="button"
          tabIndex={-1}
          aria-hidden
          className={styles.archive}
          onClick={(event) => {
            // A click on the surrounding row opens its session, which must not happen while it is
            // archived.
            event.stopPropagation()
            onArchive(row)
          }}
        >
          <Archive size={14} />
        </button>
      </Tooltip>
    </>
  )
})

function PhaseMark({ phase }: { readonly phase: SessionPhase }) {
  const t = useText()
  const label = t(`sessionList.phases.${phase}`)
  if (phase === 'running') return <Spinner size={14} label={label} />
  // Phases without an icon here give an empty span, told apart by data-phase for the styles and by
  // the label for screen readers.
  return (
    <span role="img" aria-label={label} title={label} className={styles.mark} data-phase={phase}>
      {phase === 'needs-interaction' && <CircleHelp size={14} />}
      {phase === 'error' && <CircleAlert size={14} />}
    </span>
  )
}

/**
 * Enter and loss of focus hand over the typed text, Escape hands over null. The input is
 * uncontrolled, so the text is read from the element at that moment.
 */
function TitleField({ title, onDone }: { readonly title: string; readonly onDone: (title: string | null) => void }) {
  const t = useText()
  const field = useRef<HTMLInputElement>(null)
  const isDone = useRef(false)
  useEffect(() => field.current?.select(), [])
  const finish = (next: string | null) => {
    // Leaving the field by a key takes its focus away, too.
    if (isDone.current) return
    // Set before onDone, because the list then takes the focus and blur comes in at once.
    // Otherwise Escape would be followed by a second call that saves the text after all.
    isDone.current = true
    onDone(next)
  }
  return (
    <input
      ref={field}
      className={styles.field}
      aria-label={t('sessionList.newTitle')}
      defaultValue={title}
      maxLength={200}
      onClick={(event) => event.stopPropagation()}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={(event) => {
        // Keeps keys from the list, which would take Home, Enter or the archive key for its own
        // commands.
        event.stopPropagation()
        // During composition with an input method, Enter confirms the characters and Escape drops
        // them; neither may end the renaming.
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Enter') finish(event.currentTarget.value)
        if (event.key === 'Escape') finish(null)
      }}
    />
  )
}
