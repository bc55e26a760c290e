import { MAX_LABEL_CHARS } from '@marnu/maker-shared/teams'
import { type FormEvent, useId, useState } from 'react'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useAgents } from '../../stores/agents'
import { composerDrafts } from '../../stores/composerDrafts'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Dialog } from '../../ui/Dialog'
import { TextArea, TextField } from '../../ui/Field'
import { useDialogExit } from '../../ui/useDialogExit'
import { documentText, fromStored } from '../composer/editor/documentText'
import { ModelControls, type SessionSettings } from '../modelSelector'
import { useNewSessionSettings } from '../newSession/newSessionSettings'
import { composeWorkerTask, type FirstTask } from './firstTasks'
import styles from './team.module.css'
import { firstTasks, keepFirstTask } from './unsentTasks'

interface WorkerDialogProps {
  readonly leadSessionId: string
  readonly onClosed: () => void
}

export function WorkerDialog({ leadSessionId, onClosed }: WorkerDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const formId = useId()
  const { available } = useAgents()
  const { settings: usual } = useNewSessionSettings()
  const [chosen, setChosen] = useState<Partial<SessionSettings>>({})
  const [label, setLabel] = useState('')
  const [kept] = useState(() => firstTasks().getSnapshot()[leadSessionId])
  const [task, setTask] = useState(kept?.task ?? '')
  const [workerSessionId, setWorkerSessionId] = useState(() => kept?.workerSessionId ?? crypto.randomUUID())
  const [pendingInput] = useState(() => documentText(fromStored(composerDrafts.get(leadSessionId).text)).text)
  const [isPendingTold, setPendingTold] = useState(true)
  const [ownWorktree, setOwnWorktree] = useState(false)
  const [errors, setErrors] = useState<Partial<Record<'label' | 'task' | 'other', string>>>({})
  const [isSaving, setSaving] = useState(false)
  const settings = usual && { ...usual, ...chosen }

  const keep = (text: string, state: FirstTask['state'], id = workerSessionId) =>
    keepFirstTask(
      leadSessionId,
      text.trim() ? { task: text, workerSessionId: id, state, createdAt: Date.now() } : undefined,
    )

  const save = async (event: FormEvent) => {
    event.preventDefault()
    const name = label.trim()
    const isNamed = !name || (name.length <= MAX_LABEL_CHARS && /^[\w-]+$/.test(name))
    const found = {
      ...(!task.trim() && { task: t('teams.form.taskMissing') }),
      ...(!isNamed && { label: t('teams.form.labelWrong') }),
    }
    setErrors(found)
    if (isSaving || Object.keys(found).length) return
    setSaving(true)
    keep(task, 'uncertain')
    try {
      await hostBridge.teams.createWorker(leadSessionId, {
        sessionId: workerSessionId,
        ...(name && { label: name }),
        task: composeWorkerTask(task, isPendingTold ? pendingInput : ''),
        ownWorktree,
        ...(settings && {
          agentKind: settings.agent,
          model: settings.model,
          providerId: settings.providerId,
          effort: settings.effort,
          fastMode: settings.fastMode,
        }),
      })
      keepFirstTask(leadSessionId, undefined)
      exit.close(onClosed)
    } catch (error) {
      // The host says that there is none. Without an answer of its own there may be one.
      if (extractIpcError(error)) {
        const next = crypto.randomUUID()
        setWorkerSessionId(next)
        keep(task, 'pending', next)
      }
      setErrors({ other: describeFailure(error) })
    }
    setSaving(false)
  }

  return (
    <Dialog
      exit={exit}
      title={t('teams.form.title')}
      width={480}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('teams.cancel')}</Button>
          <Button variant="primary" type="submit" form={formId} busy={isSaving}>
            {t('teams.add')}
          </Button>
        </>
      }
    >
      <form id={formId} className={styles.form} onSubmit={save} onChange={() => setErrors({})} noValidate>
        <TextArea
          label={t('teams.form.task')}
          hint={t('teams.form.taskHint')}
          error={errors.task}
          rows={5}
          value={task}
          onValueChange={(text) => {
            setTask(text)
            keep(text, firstTasks().getSnapshot()[leadSessionId]?.state ?? 'pending')
          }}
        />
        {pendingInput.trim() && (
          <Checkbox label={t('teams.form.alsoPending')} checked={isPendingTold} onCheckedChange={setPendingTold} />
        )}
        <TextField
          label={t('teams.form.label')}
          hint={t('teams.form.labelHint')}
          error={errors.label}
          value={label}
          onValueChange={setLabel}
          spellCheck={false}
        />
        <div className={styles.models}>
          <ModelControls
            settings={settings}
            agents={available}
            onChange={(patch) => setChosen((before) => ({ ...before, ...patch }))}
            onClosed={() => undefined}
          />
          <Checkbox label={t('newSession.worktree.toggle')} checked={ownWorktree} onCheckedChange={setOwnWorktree} />
        </div>
        {errors.other && (
          <p role="alert" className={styles.error}>
            {errors.other}
          </p>
        )}
      </form>
    </Dialog>
  )
}
