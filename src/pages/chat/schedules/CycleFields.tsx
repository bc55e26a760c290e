import { HOUR_STEPS, SCHEDULE_CYCLES, type ScheduleCycle, triggerOf } from '@marnu/maker-shared/scheduleCycles'
import { useState } from 'react'
import { useText } from '../../texts'
import { Checkbox } from '../../ui/Checkbox'
import { Field, TextField, TextInput } from '../../ui/Field'
import { Select } from '../../ui/Select'
import type { ScheduleForm } from './scheduleForm'
import styles from './schedules.module.css'
import { clockTime, nextRuns, timeText, weekdayName } from './scheduleWords'

const WEEKDAYS = ['1', '2', '3', '4', '5', '6', '0']
const MONTH_DAYS = Array.from({ length: 31 }, (_, index) => String(index + 1))
const TIMED = new Set<ScheduleCycle['mode']>(['daily', 'weekdays', 'weekly', 'monthly'])
const MAX_MINUTES = 10_000

interface CycleFieldsProps {
  readonly form: Pick<ScheduleForm, 'cycle' | 'timezone' | 'recurring'>
  readonly onChange: (part: Partial<ScheduleForm>) => void
  readonly cronError: string | undefined
}

/** When a schedule runs. */
export function CycleFields({ form, onChange, cronError }: CycleFieldsProps) {
  const t = useText()
  const { cycle, timezone, recurring } = form
  const { mode, weekday, monthDay, intervalMinutes, intervalHours, customCron } = cycle
  const next = nextRuns({ trigger: triggerOf(cycle), timezone, recurring })
  const change = (part: Partial<ScheduleCycle>) => onChange({ cycle: { ...cycle, ...part } })
  const changeTime = (value: string) => {
    const [hour, minute] = value.split(':').map(Number)
    if (hour !== undefined && minute !== undefined) change({ hour, minute })
  }
  return (
    <div className={styles.cycle}>
      <Field label={t('schedules.form.when')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={mode}
            onValueChange={(next) => change({ mode: next })}
            options={SCHEDULE_CYCLES.map((value) => ({ value, label: t(`schedules.form.mode.${value}`) }))}
          />
        )}
      </Field>
      {mode === 'weekly' && (
        <Field label={t('schedules.form.weekday')}>
          {(attributes) => (
            <Select
              {...attributes}
              value={String(weekday)}
              onValueChange={(next) => change({ weekday: Number(next) })}
              options={WEEKDAYS.map((value) => ({ value, label: weekdayName(Number(value)) }))}
            />
          )}
        </Field>
      )}
      {mode === 'monthly' && (
        <Field label={t('schedules.form.monthDay')}>
          {(attributes) => (
            <Select
              {...attributes}
              value={String(monthDay)}
              onValueChange={(next) => change({ monthDay: Number(next) })}
              options={MONTH_DAYS.map((value) => ({ value, label: value }))}
            />
          )}
        </Field>
      )}
      {TIMED.has(mode) && (
        <Field label={t('schedules.form.time')}>
          {(attributes) => (
            <TextInput {...attributes} type="time" required value={clockTime(cycle)} onValueChange={changeTime} />
          )}
        </Field>
      )}
      {mode === 'hourly' && (
        <Field label={t('schedules.form.hours')}>
          {(attributes) => (
            <Select
              {...attributes}
              value={String(intervalHours)}
              onValueChange={(next) => change({ intervalHours: Number(next) })}
              options={HOUR_STEPS.map((step) => ({ value: String(step), label: String(step) }))}
            />
          )}
        </Field>
      )}
      {mode === 'intervalMinutes' && (
        <MinutesField minutes={intervalMinutes} onChange={(minutes) => change({ intervalMinutes: minutes })} />
      )}
      {mode === 'custom' && (
        <TextField
          label={t('schedules.form.cron')}
          error={cronError}
          value={customCron}
          onValueChange={(value) => change({ customCron: value })}
          spellCheck={false}
        />
      )}
      {mode !== 'manual' && (
        <div className={styles.next}>
          {next.length > 0 && <p>{t('schedules.form.nextRuns', { times: next.map(timeText).join(' · ') })}</p>}
          <Checkbox
            label={t('schedules.form.once')}
            checked={!recurring}
            onCheckedChange={(isOnce) => onChange({ recurring: !isOnce })}
          />
        </div>
      )}
    </div>
  )
}

function MinutesField({
  minutes,
  onChange,
}: {
  readonly minutes: number
  readonly onChange: (minutes: number) => void
}) {
  const t = useText()
  // What is half typed is corrected only once the user has left it.
  const [typed, setTyped] = useState<string>()
  const type = (text: string) => {
    setTyped(text)
    const value = Math.round(Number(text))
    if (value >= 1 && value <= MAX_MINUTES) onChange(value)
  }
  return (
    <TextField
      label={t('schedules.form.minutes')}
      type="number"
      min={1}
      max={MAX_MINUTES}
      value={typed ?? String(minutes)}
      onValueChange={type}
      onBlur={() => setTyped(undefined)}
    />
  )
}
