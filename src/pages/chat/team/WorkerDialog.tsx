/*
 * A form that adds a worker to a lead session, with its first task, name, place, models and
 * worktree. The task is kept outside the component under the id of the lead, together with the
 * session id meant for the worker, so a form opened again goes on with both. Saving marks it as
 * uncertain before the request and drops it on success. Only an error that the host itself reports
 * makes it pending again, under a new id; after another failure it stays uncertain under the old
 * one.
 */
import { MAX_LABEL_CHARS } from '@marnu/maker-shared/teams'
import { useState } from 'react'
import { bridgeOf } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useAgents } from '../../stores/agents'
import { composerDrafts } from '../../stores/composerDrafts'
import { useText } from '../../texts'
import { Checkbox } from '../../ui/Checkbox'
import { TextArea, TextField } from '../../ui/Field'
import { FormDialog, type FormProblems } from '../../ui/FormDialog'
import { documentText, fromStored } from '../composer/editor/documentText'
import { ModelControls, type SessionSettings } from '../modelSelector'
import { useNewSessionSettings } from '../newSession/newSessionSettings'
import { composeWorkerTask, type FirstTask } from './firstTasks'
import styles from './team.module.css'
import { firstTasks, keepFirstTask } from './unsentTasks'
import { type Place, WorkerPlace } from './WorkerPlace'

interface WorkerDialogProps {
  readonly leadSessionId: string
  /** Where it is to live, if not beside its lead. The view has the models of that computer. */
  readonly place: Place | undefined
  /** Left out where the lead itself is on another computer. */
  readonly onPlace: ((place: Place | undefined) => void) | undefined
  readonly onClosed: () => void
}

export function WorkerDialog({ leadSessionId, place, onPlace, onClosed }: WorkerDialogProps) {
  const t = useText()
  const { available } = useAgents()
  const { settings: usual } = useNewSessionSettings()
  const [chosen, setChosen] = useState<Partial<SessionSettings>>({})
  const [label, setLabel] = useState('')
  // Read once when the form mounts, so what keep writes later does not come back into the fields.
  const [kept] = useState(() => firstTasks().getSnapshot()[leadSessionId])
  const [task, setTask] = useState(kept?.task ?? '')
  // A kept id is used again, so another try after a missing answer names the same session instead
  // of a second one.
  const [workerSessionId, setWorkerSessionId] = useState(() => kept?.workerSessionId ?? crypto.randomUUID())
  const [pendingInput] = useState(() => documentText(fromStored(composerDrafts.get(leadSessionId).text)).text)
  const [isPendingTold, setPendingTold] = useState(true)
  const [ownWorktree, setOwnWorktree] = useState(false)
  const [errors, setErrors] = useState<FormProblems<'label' | 'task'>>({})
  // Only the changes made here are held in chosen, so the usual settings can arrive later without
  // undoing a choice. Until they are there, the request carries no settings.
  const settings = usual && { ...usual, ...chosen }
  // An empty folder means that none was chosen on the other computer. Without a place this is
  // true, as the worker then stands beside its lead.
  const mayFork = place?.folder !== ''

  // Blank text removes what was kept. The id is a parameter because a new one set in state is not
  // visible here before the next render.
  const keep = (text: string, state: FirstTask['state'], id = workerSessionId) =>
    keepFirstTask(
      leadSessionId,
      text.trim() ? { task: text, workerSessionId: id, state, createdAt: Date.now() } : undefined,
    )

  const name = label.trim()
  const check = () => {
    // A name may be left out. Otherwise only ASCII letters, digits, underscores and hyphens pass:
    // 'api-2' does, 'my worker' does not.
    const isNamed = !name || (name.length <= MAX_LABEL_CHARS && /^[\w-]+$/.test(name))
    return {
      ...(!task.trim() && { task: t('teams.form.taskMissing') }),
      ...(!isNamed && { label: t('teams.form.labelWrong') }),
    }
  }
  const save = async () => {
    // Written before the request, so the kept task already says uncertain if the form goes away
    // before an answer.
    keep(task, 'uncertain')
    try {
      await bridgeOf(leadSessionId).teams.createWorker(leadSessionId, {
        sessionId: workerSessionId,
        ...(name && { label: name }),
        task: composeWorkerTask(task, isPendingTold ? pendingInput : ''),
        ownWorktree: ownWorktree && mayFork,
        ...(place && { deviceId: place.deviceId, ...(place.folder && { folder: place.folder }) }),
        ...(settings && {
          agentKind: settings.agent,
          model: settings.model,
          providerId: settings.providerId,
          effort: settings.effort,
          fastMode: settings.fastMode,
        }),
      })
      keepFirstTask(leadSessionId, undefined)
    } catch (error) {
      // The host says that there is none. Without an answer of its own there may be one.
      if (extractIpcError(error)) {
        const next = crypto.randomUUID()
        setWorkerSessionId(next)
        keep(task, 'pending', next)
      }
      // Thrown on, so that save rejects and the form that called it learns of the failure.
      throw error
    }
  }

  return (
    <FormDialog
      title={t('teams.form.title')}
      width={480}
      cancelText={t('teams.cancel')}
      saveText={t('teams.add')}
      problems={errors}
      onProblems={setErrors}
      check={check}
      save={save}
      onClosed={onClosed}
    >
      <TextArea
        label={t('teams.form.task')}
        hint={t('teams.form.taskHint')}
        error={errors.task}
        rows={5}
        value={task}
        onValueChange={(text) => {
          setTask(text)
          // Editing keeps the state: an uncertain task stays uncertain, since the earlier request
          // may have made a worker.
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
      {onPlace && (
        <WorkerPlace
          place={place}
          onChange={(next) => {
            // Another computer has other models.
            if (next?.deviceId !== place?.deviceId) setChosen({})
            onPlace(next)
          }}
        />
      )}
      <div className={styles.models}>
        <ModelControls
          settings={settings}
          agents={available}
          onChange={(patch) => setChosen((before) => ({ ...before, ...patch }))}
          onClosed={() => undefined}
        />
        {mayFork && (
          <Checkbox label={t('newSession.worktree.toggle')} checked={ownWorktree} onCheckedChange={setOwnWorktree} />
        )}
      </div>
    </FormDialog>
  )
}
