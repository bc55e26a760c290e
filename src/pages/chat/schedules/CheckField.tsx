import type { WrittenCheck } from '@marnu/maker-shared/channels'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { TextArea, TextField } from '../../ui/Field'
import type { SessionSettings } from '../modelSelector'
import type { ScheduleForm } from './scheduleForm'
import styles from './schedules.module.css'

interface CheckFieldProps {
  readonly form: ScheduleForm
  readonly settings: SessionSettings | undefined
  /** The command that the schedule has until the form is saved. */
  readonly saved: string | undefined
  readonly error: ReactNode
  readonly onChange: (part: Partial<ScheduleForm>) => void
}

/** The command that decides before each run whether there is anything to do. */
export function CheckField({ form, settings, saved, error, onChange }: CheckFieldProps) {
  const t = useText()
  const [isWriting, setWriting] = useState(false)
  return (
    <div className={styles.command}>
      <TextField
        label={t('schedules.form.check')}
        hint={t('schedules.form.checkHint')}
        error={error}
        value={form.check}
        onValueChange={(check) => onChange({ check })}
        spellCheck={false}
      />
      {isWriting ? (
        <CheckWriter
          form={form}
          settings={settings}
          saved={saved}
          onWritten={(check) => {
            setWriting(false)
            onChange({ check })
          }}
        />
      ) : (
        <Button variant="quiet" size="small" disabled={!settings} onClick={() => setWriting(true)}>
          {t('schedules.form.write.open')}
        </Button>
      )}
    </div>
  )
}

interface CheckWriterProps extends Pick<CheckFieldProps, 'form' | 'settings' | 'saved'> {
  readonly onWritten: (command: string) => void
}

/** A small model writes it, and the user reads it before it is ever run. */
function CheckWriter({ form, settings, saved, onWritten }: CheckWriterProps) {
  const t = useText()
  const [wish, setWish] = useState('')
  const [written, setWritten] = useState<WrittenCheck>()
  const [isBusy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string>()
  const isBound = form.mode === 'agent' && form.session === 'bound'
  const place = useRef<HTMLDivElement>(null)
  const isWritten = written !== undefined
  // It opens at the end of a long form.
  useEffect(() => {
    if (isWritten) place.current?.scrollIntoView({ block: 'end' })
  }, [isWritten])

  const attempt = async (work: () => Promise<void>, describe: (error: unknown) => string) => {
    setBusy(true)
    setFailure(undefined)
    try {
      await work()
    } catch (error) {
      setFailure(describe(error))
    }
    setBusy(false)
  }
  const write = () => {
    if (!settings || !wish.trim()) return
    const { agent: agentKind, providerId, model } = settings
    const task = form.mode === 'script' ? form.command : form.prompt
    const session = isBound && form.target ? { sessionId: form.target } : {}
    void attempt(
      async () =>
        setWritten(await hostBridge.schedules.writeCheck({ wish, task, agentKind, providerId, model, ...session })),
      () => t('schedules.form.write.failed'),
    )
  }
  const use = (check: WrittenCheck) =>
    attempt(async () => {
      const workingDir = isBound ? null : form.folder || null
      // The next run may come before the form is saved, and the user may still cancel it.
      const replaces = form.check === saved ? null : form.check || null
      onWritten(await hostBridge.schedules.installCheck({ ...check, workingDir, replaces }))
    }, describeFailure)

  return (
    <div ref={place} className={styles.writer}>
      <TextField
        label={t('schedules.form.write.wish')}
        placeholder={t('schedules.form.write.wishPlaceholder')}
        error={failure}
        autoFocus
        value={wish}
        onValueChange={setWish}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          // It would save the schedule.
          event.preventDefault()
          if (!isBusy) write()
        }}
      />
      {written && (
        <TextArea
          label={t('schedules.form.write.script')}
          hint={t('schedules.form.write.scriptHint')}
          rows={10}
          spellCheck={false}
          value={written.script}
          onValueChange={(script) => setWritten({ ...written, script })}
        />
      )}
      <div className={styles.places}>
        <Button
          size="small"
          variant={written ? 'quiet' : 'secondary'}
          busy={isBusy}
          disabled={!wish.trim()}
          onClick={write}
        >
          {t(written ? 'schedules.form.write.again' : 'schedules.form.write.write')}
        </Button>
        {written && (
          <Button size="small" disabled={isBusy} onClick={() => void use(written)}>
            {t('schedules.form.write.use')}
          </Button>
        )}
      </div>
    </div>
  )
}
