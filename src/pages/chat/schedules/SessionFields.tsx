/*
 * Lets the user choose in which session an agent works and, for "bound", which one exactly. The
 * component keeps no state: it reads session and target from the form and reports each choice as a
 * partial change. The sessions on offer come from the store ownSessions.
 */
import type { ReactNode } from 'react'
import { ownSessions } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import { Field } from '../../ui/Field'
import { Select } from '../../ui/Select'
import { useStore } from '../../ui/useStore'
import { type ScheduleForm, SESSION_MODES } from './scheduleForm'
import styles from './schedules.module.css'

/** Who looks for an older one opens it first: then it is among these. */
const MOST_SESSIONS = 50

interface SessionFieldsProps {
  readonly form: ScheduleForm
  /**
   * Concerns the target, so it is visible only while the session is "bound".
   */
  readonly error: ReactNode
  readonly onChange: (part: Partial<ScheduleForm>) => void
}

/** In which session the runs of an agent work. */
export function SessionFields({ form: { session, target }, error, onChange }: SessionFieldsProps) {
  const t = useText()
  const { rows } = useStore(ownSessions)
  // The chosen session stays on offer wherever it stands, or the select would have no option for
  // its value. With the target at index 72 there are 51 options; with one at index 3 there are 50,
  // and none appears twice.
  const offered = rows.filter(({ id }, index) => index < MOST_SESSIONS || id === target)
  return (
    <div className={styles.cycle}>
      <Field label={t('schedules.form.session')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={session}
            onValueChange={(value) => onChange({ session: value })}
            options={SESSION_MODES.map((value) => ({ value, label: t(`schedules.form.${value}`) }))}
          />
        )}
      </Field>
      {session === 'bound' && (
        <Field label={t('schedules.form.target')} error={error}>
          {(attributes) => (
            <Select
              {...attributes}
              value={target}
              onValueChange={(value) => onChange({ target: value })}
              options={offered.map(({ id, title }) => ({ value: id, label: title || t('sessionList.untitled') }))}
            />
          )}
        </Field>
      )}
    </div>
  )
}
