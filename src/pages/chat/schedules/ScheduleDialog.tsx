import { cycleOf, isCron, type ScheduleCycle, timingOf } from '@marnu/maker-shared/scheduleCycles'
import type { ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'
import { type FormEvent, useId, useState } from 'react'
import { hostBridge } from '../../host'
import { useAgents } from '../../stores/agents'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { Field, TextArea, TextField } from '../../ui/Field'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { Select } from '../../ui/Select'
import { useDialogExit } from '../../ui/useDialogExit'
import { ModelControls, type SessionSettings } from '../modelSelector'
import { FolderMenu } from '../newSession/FolderMenu'
import { useNewSessionSettings } from '../newSession/newSessionSettings'
import { useRecentFolders } from '../newSession/useRecentFolders'
import { CycleFields } from './CycleFields'
import styles from './schedules.module.css'

interface ScheduleDialogProps {
  readonly schedule: ScheduleRecord | undefined
  readonly onClosed: () => void
}

export function ScheduleDialog({ schedule, onClosed }: ScheduleDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const formId = useId()
  const { available } = useAgents()
  const { settings: usual } = useNewSessionSettings()
  const recent = useRecentFolders()
  const [name, setName] = useState(schedule?.name ?? '')
  const [mode, setMode] = useState(schedule?.executionMode ?? 'agent')
  const [prompt, setPrompt] = useState(schedule?.prompt ?? '')
  const [command, setCommand] = useState(schedule?.scriptConfig?.command ?? '')
  const [check, setCheck] = useState(schedule?.preRunHook?.command ?? '')
  const [cycle, setCycle] = useState<ScheduleCycle>(() =>
    cycleOf(schedule ?? { cronExpr: '0 9 * * *', intervalMs: null, manual: false }),
  )
  const [folder, setFolder] = useState(schedule?.workingDir ?? '')
  const [isFolderMenuOpen, setFolderMenuOpen] = useState(false)
  const [isPersistent, setPersistent] = useState(schedule?.persistentSession ?? false)
  const [chosen, setChosen] = useState<Partial<SessionSettings>>(() => settingsOf(schedule))
  const [errors, setErrors] = useState<Partial<Record<'name' | 'what' | 'cron' | 'folder' | 'other', string>>>({})
  const [isSaving, setIsSaving] = useState(false)
  const settings = usual && { ...usual, ...chosen }

  const save = async (event: FormEvent) => {
    event.preventDefault()
    const isScript = mode === 'script'
    const found = {
      ...(!name.trim() && { name: t('schedules.form.nameMissing') }),
      ...(isScript && !command.trim() && { what: t('schedules.form.commandMissing') }),
      ...(!isScript && !prompt.trim() && { what: t('schedules.form.promptMissing') }),
      ...(isScript && !folder && { folder: t('schedules.form.folderMissing') }),
      ...(cycle.mode === 'custom' && !isCron(cycle.customCron) && { cron: t('schedules.form.cronWrong') }),
    }
    setErrors(found)
    if (isSaving || Object.keys(found).length) return
    const input: ScheduleInput = {
      ...timingOf(cycle),
      name,
      prompt: isScript ? '' : prompt,
      timezone: schedule?.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
      recurring: schedule?.recurring ?? true,
      agentKind: settings?.agent ?? schedule?.agentKind ?? 'claude-code',
      model: settings?.model ?? null,
      providerId: settings?.providerId ?? null,
      effort: settings?.effort ?? null,
      fastMode: settings?.fastMode ?? false,
      workspaceKind: folder ? 'project' : 'dialogue',
      workingDir: folder || null,
      targetSessionId: isPersistent || !schedule?.persistentSession ? (schedule?.targetSessionId ?? null) : null,
      persistentSession: !isScript && isPersistent,
      preRunHook: check.trim() ? { ...schedule?.preRunHook, command: check } : null,
      executionMode: mode,
      scriptConfig: isScript ? { ...schedule?.scriptConfig, command } : null,
    }
    setIsSaving(true)
    try {
      await (schedule ? hostBridge.schedules.update(schedule.id, input) : hostBridge.schedules.create(input))
      exit.close(onClosed)
    } catch (error) {
      setErrors({ other: describeFailure(error) })
    }
    setIsSaving(false)
  }

  return (
    <Dialog
      exit={exit}
      title={schedule ? t('schedules.form.editTitle', { name: schedule.name }) : t('schedules.form.addTitle')}
      width={560}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('schedules.form.cancel')}</Button>
          <Button variant="primary" type="submit" form={formId} busy={isSaving}>
            {t('schedules.form.save')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={save} onChange={() => setErrors({})} noValidate>
        <TextField label={t('schedules.form.name')} error={errors.name} value={name} onValueChange={setName} />
        <SegmentedControl
          aria-label={t('schedules.form.what')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'agent', label: t('schedules.form.agent') },
            { value: 'script', label: t('schedules.form.script') },
          ]}
        />
        {mode === 'agent' ? (
          <TextArea
            label={t('schedules.form.prompt')}
            hint={t('schedules.form.promptHint')}
            error={errors.what}
            rows={4}
            value={prompt}
            onValueChange={setPrompt}
          />
        ) : (
          <TextField
            label={t('schedules.form.command')}
            error={errors.what}
            value={command}
            onValueChange={setCommand}
            spellCheck={false}
          />
        )}
        <CycleFields cycle={cycle} onChange={setCycle} cronError={errors.cron} />
        <div className={styles.places}>
          <FolderMenu
            folder={folder}
            recent={recent ?? []}
            isOpen={isFolderMenuOpen}
            onOpenChange={setFolderMenuOpen}
            onChoose={setFolder}
            onAddExtra={undefined}
            onClosed={() => undefined}
          />
          {mode === 'agent' && (
            <ModelControls
              settings={settings}
              agents={available}
              onChange={(patch) => setChosen((before) => ({ ...before, ...patch }))}
              onClosed={() => undefined}
            />
          )}
        </div>
        {errors.folder && (
          <p role="alert" className={styles.error}>
            {errors.folder}
          </p>
        )}
        {mode === 'agent' && (
          <Field label={t('schedules.form.session')}>
            {(attributes) => (
              <Select
                {...attributes}
                value={isPersistent ? 'persistent' : 'fresh'}
                onValueChange={(value) => setPersistent(value === 'persistent')}
                options={[
                  { value: 'fresh', label: t('schedules.form.fresh') },
                  { value: 'persistent', label: t('schedules.form.persistent') },
                ]}
              />
            )}
          </Field>
        )}
        <TextField
          label={t('schedules.form.check')}
          hint={t('schedules.form.checkHint')}
          value={check}
          onValueChange={setCheck}
          spellCheck={false}
        />
        {errors.other && (
          <p role="alert" className={styles.error}>
            {errors.other}
          </p>
        )}
      </form>
    </Dialog>
  )
}

function settingsOf(schedule: ScheduleRecord | undefined): Partial<SessionSettings> {
  if (!schedule?.model) return {}
  const { agentKind: agent, model, providerId, effort, fastMode } = schedule
  return { agent, model, providerId, effort, fastMode }
}
