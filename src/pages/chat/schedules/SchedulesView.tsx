/*
 * The page of all schedules, together with the one dialog in which they are written. useSchedules
 * delivers the list or a failure, and the state edited decides about the dialog: undefined keeps
 * it closed, an object opens it and says what it begins with. Rows, templates, the add button and
 * waiting proposals all open it by setting that state. The rest of the code looks after the focus,
 * which would be lost when the add button changes its place.
 */
import type { GhostScheduleDraft } from '@marnu/maker-shared/channels'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { CalendarClock } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { scheduleProposals } from '../../common/scheduleProposals'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SettingGroup } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'
import { ScheduleDialog } from './ScheduleDialog'
import { ScheduleRow } from './ScheduleRow'
import styles from './schedules.module.css'
import { TemplateGallery } from './TemplateGallery'
import type { ScheduleTemplate } from './templates'
import { useSchedules } from './useSchedules'

/**
 * At most one field is set at a time. With none, as the add button does it, the dialog begins with
 * an empty form.
 */
interface Edited {
  readonly schedule?: ScheduleRecord
  readonly template?: ScheduleTemplate
  readonly original?: ScheduleRecord
  readonly proposal?: GhostScheduleDraft | undefined
}

/** The work that starts by itself. */
export function SchedulesView() {
  const t = useText()
  const { schedules, failure, read } = useSchedules()
  const [edited, setEdited] = useState<Edited>()
  // Only whether a proposal waits is read here; the effect below takes the proposal itself.
  const isProposed = useStore(scheduleProposals) !== null
  // Runs again when edited changes, so a proposal that came while the dialog was open gets its
  // turn once that is closed.
  useEffect(() => {
    // What the user is just writing stays.
    if (isProposed && !edited) setEdited({ proposal: scheduleProposals.take() ?? undefined })
  }, [isProposed, edited])
  // One ref is enough for both places of the button: the header has it with at least one schedule,
  // the empty state with none, so the two never stand there together.
  const add = useRef<HTMLButtonElement>(null)
  // Stays undefined until a list is there, which is neither empty nor full.
  const isEmpty = schedules?.length === 0
  // With the first and the last schedule the button moves, and takes the focus with it.
  useEffect(() => {
    // An open dialog keeps its own focus, and without a list there is nothing to decide yet.
    if (edited || isEmpty === undefined) return
    // When the focused element is removed, the focus falls back to the body. Only then is it
    // taken, after 50 ms, so an element that the user has moved to in the meantime keeps it.
    const timer = setTimeout(() => document.activeElement === document.body && add.current?.focus(), 50)
    // Without this an older timer could still move the focus after a dialog has opened.
    return () => clearTimeout(timer)
  }, [edited, isEmpty])
  const addButton = (
    <Button ref={add} variant="primary" onClick={() => setEdited({})}>
      {t('schedules.add')}
    </Button>
  )
  // A failure and a list can stand together, but the empty state shows only without a failure: an
  // unread list must not pass for an empty one.
  return (
    <main className={styles.view} aria-labelledby="schedules-title">
      <div className={styles.column}>
        <header className={styles.header}>
          <h1 id="schedules-title">{t('schedules.title')}</h1>
          {schedules && schedules.length > 0 && addButton}
        </header>
        <p className={styles.intro}>{t('schedules.intro')}</p>
        {failure && (
          <div role="alert">
            <EmptyState
              compact
              title={t('schedules.notRead')}
              text={failure}
              actions={<Button onClick={() => void read()}>{t('schedules.again')}</Button>}
            />
          </div>
        )}
        {!failure && isEmpty && (
          <EmptyState
            icon={<CalendarClock size={28} />}
            title={t('schedules.empty')}
            text={t('schedules.emptyText')}
            actions={addButton}
          />
        )}
        {schedules && schedules.length > 0 && (
          <SettingGroup>
            {schedules.map((schedule) => (
              <ScheduleRow
                key={schedule.id}
                schedule={schedule}
                onEdit={() => setEdited({ schedule })}
                onDuplicate={() => setEdited({ original: schedule })}
                onDeleted={() => add.current?.focus()}
              />
            ))}
          </SettingGroup>
        )}
        {schedules && <TemplateGallery onSelect={(template) => setEdited({ template })} />}
      </div>
      {edited && (
        <ScheduleDialog
          schedule={edited.schedule}
          template={edited.template}
          original={edited.original}
          proposal={edited.proposal}
          onClosed={() => setEdited(undefined)}
        />
      )}
    </main>
  )
}
