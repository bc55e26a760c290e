/*
 * The form in which a schedule is made or changed. All fields work on one ScheduleForm in the
 * state and hand partial changes to change, so what was typed for an agent is still there after a
 * switch to a script and back. FormDialog gets the three steps as functions: findProblems looks
 * through the form, save turns it into the input for the host with inputOf, and explain assigns a
 * failure of the host to a field. The problems lie in errors, from where each field takes its own.
 */
import type { GhostScheduleDraft } from '@marnu/maker-shared/channels'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { useState } from 'react'
import { pickOnce } from '../../common/pickOnce'
import { useRecentFolders } from '../../common/useRecentFolders'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { useAgents } from '../../stores/agents'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Checkbox } from '../../ui/Checkbox'
import { Field, TextArea, TextField } from '../../ui/Field'
import { FormDialog } from '../../ui/FormDialog'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { Select } from '../../ui/Select'
import { ModelControls } from '../modelSelector'
import { FolderMenu } from '../newSession/FolderMenu'
import { useNewSessionSettings } from '../newSession/newSessionSettings'
import { ChatNewsFields } from './ChatNewsFields'
import { CheckField } from './CheckField'
import { CycleFields } from './CycleFields'
import { SessionFields } from './SessionFields'
import {
  copyOf,
  type FormProblems,
  findProblems,
  formOf,
  inputOf,
  newForm,
  proposedForm,
  type ScheduleForm,
  TELL_MODES,
} from './scheduleForm'
import styles from './schedules.module.css'
import { scriptRunCommand } from './scriptRunCommand'
import type { ScheduleTemplate } from './templates'

interface ScheduleDialogProps {
  /**
   * When given, this one is updated under its id; when undefined, saving creates a new one, also
   * for a copy or a proposal.
   */
  readonly schedule: ScheduleRecord | undefined
  /**
   * Needed beyond the first filling of the form: its parameter adds a text field, and both
   * findProblems and inputOf receive it.
   */
  readonly template: ScheduleTemplate | undefined
  /** The new one begins as a copy of this. */
  readonly original: ScheduleRecord | undefined
  /** Of a plug-in. */
  readonly proposal: GhostScheduleDraft | undefined
  readonly onClosed: () => void
}

/**
 * Whoever shows this must take it away between two schedules, because the props fill the form only
 * once.
 */
export function ScheduleDialog({ schedule, template, original, proposal, onClosed }: ScheduleDialogProps) {
  const t = useText()
  const { available } = useAgents()
  const { settings: usual } = useNewSessionSettings()
  const recent = useRecentFolders()
  // The function runs on the first render only; later props do not touch what the user has typed.
  // The order decides when several are given: the schedule to edit, then the proposal, then the
  // original, and last a new form, with or without a template.
  const [form, setForm] = useState<ScheduleForm>(() => {
    if (schedule) return formOf(schedule)
    if (proposal) return proposedForm(t, proposal.draft)
    return original ? copyOf(original) : newForm(t, template)
  })
  const [isFolderMenuOpen, setFolderMenuOpen] = useState(false)
  // Filled by FormDialog through onProblems and by chooseScript. Each set replaces all the
  // problems that stood there before.
  const [errors, setErrors] = useState<FormProblems>({})
  // The usual settings of new sessions, overlaid with what was chosen in this form: a model in
  // form.chosen wins, and settings not chosen here follow the usual ones. As long as the usual
  // ones are missing, so are these.
  const settings = usual && { ...usual, ...form.chosen }
  // Builds on the state before and not on the form of this render, so two changes in a row both
  // stay as long as they touch different fields.
  const change = (part: Partial<ScheduleForm>) => setForm((before) => ({ ...before, ...part }))
  const isAgent = form.mode === 'agent'
  // The form keeps session "bound" when the mode turns to script, so the mode must be asked too: a
  // script then gets its folder field back.
  const isBound = isAgent && form.session === 'bound'

  // Turns a picked file into the command that runs it. With the folder /work on Linux, picking
  // /work/scripts/run.sh gives "bash scripts/run.sh". The folder is read once at the start, so the
  // file dialog opens in the same folder that the command is made relative to.
  const chooseScript = async () => {
    const { folder } = form
    try {
      // Without a folder the option is left out altogether instead of being passed empty.
      const { path } = await pickOnce(() => hostBridge.dialog.showOpenFile(folder ? { defaultPath: folder } : {}))
      const place = { platform: hostBridge.platform, workingDir: folder }
      // No path means that nothing was picked, and the command stays as it was.
      if (path) change({ command: scriptRunCommand(path, place) })
    } catch (error) {
      // Belongs to no single field, hence "other".
      setErrors({ other: describeFailure(error) })
    }
  }

  // Does not catch failures: they have to reach FormDialog, which has explain to word them.
  const save = async () => {
    // Here "before" is the edited schedule only. For a copy it is undefined, so inputOf treats a
    // copy like any new schedule.
    const input = inputOf(form, settings, { before: schedule, template })
    await (schedule ? hostBridge.schedules.update(schedule.id, input) : hostBridge.schedules.create(input))
  }
  // Recognises the failure by the words "pre-run hook" in the message of the host, exactly in this
  // spelling. If the host changes them, the problem no longer lands at the check field. Other
  // failures give undefined, which names no field.
  const explain = (failure: unknown) =>
    extractIpcError(failure)?.message.includes('pre-run hook')
      ? { check: t('schedules.form.checkNotFound') }
      : undefined

  // A bound session hides folder, model and worktree, and the worktree is offered only once a
  // folder is chosen. The problem of the folder stands outside that block, so it shows even when
  // the block is hidden. A script is not offered "all" for telling: the select then shows "needed"
  // while the form keeps "all", which comes back with the switch to an agent.
  return (
    <FormDialog
      title={schedule ? t('schedules.form.editTitle', { name: schedule.name }) : t('schedules.form.addTitle')}
      width={560}
      cancelText={t('schedules.form.cancel')}
      saveText={t('schedules.form.save')}
      problems={errors}
      onProblems={setErrors}
      check={() => findProblems(t, form, template)}
      save={save}
      explain={explain}
      onClosed={onClosed}
    >
      {proposal && <p>{t('ghostNews.proposes', { name: visibleText(proposal.name) })}</p>}
      <TextField
        label={t('schedules.form.name')}
        error={errors.name}
        value={form.name}
        onValueChange={(name) => change({ name })}
      />
      <SegmentedControl
        aria-label={t('schedules.form.what')}
        value={form.mode}
        onValueChange={(mode) => change({ mode })}
        options={[
          { value: 'agent', label: t('schedules.form.agent') },
          { value: 'script', label: t('schedules.form.script') },
        ]}
      />
      {isAgent && template?.parameter && (
        <TextField
          label={t(`schedules.templates.params.${template.parameter}.label`)}
          placeholder={t(`schedules.templates.params.${template.parameter}.placeholder`)}
          error={errors.parameter}
          value={form.parameter}
          onValueChange={(parameter) => change({ parameter })}
        />
      )}
      {isAgent ? (
        <TextArea
          label={t('schedules.form.prompt')}
          hint={isBound ? undefined : t('schedules.form.promptHint')}
          error={errors.what}
          rows={4}
          value={form.prompt}
          onValueChange={(prompt) => change({ prompt })}
        />
      ) : (
        <div className={styles.command}>
          <TextField
            label={t('schedules.form.command')}
            error={errors.what}
            value={form.command}
            onValueChange={(command) => change({ command })}
            spellCheck={false}
          />
          <Button variant="quiet" size="small" onClick={() => void chooseScript()}>
            {t('schedules.form.chooseScript')}
          </Button>
        </div>
      )}
      <CycleFields form={form} onChange={change} cronError={errors.cron} />
      {isAgent && <SessionFields form={form} error={errors.target} onChange={change} />}
      {!isBound && (
        <div className={styles.places}>
          <FolderMenu
            folder={form.folder}
            recent={recent ?? []}
            isOpen={isFolderMenuOpen}
            onOpenChange={setFolderMenuOpen}
            onChoose={(folder) => change({ folder })}
          />
          {isAgent && (
            <ModelControls
              settings={settings}
              agents={available}
              onChange={(patch) => change({ chosen: { ...form.chosen, ...patch } })}
              onClosed={() => undefined}
            />
          )}
          {isAgent && form.folder && (
            <Checkbox
              label={t('newSession.worktree.toggle')}
              checked={form.useWorktree}
              onCheckedChange={(useWorktree) => change({ useWorktree })}
            />
          )}
        </div>
      )}
      {errors.folder && (
        <p role="alert" className={styles.error}>
          {errors.folder}
        </p>
      )}
      <CheckField
        form={form}
        settings={settings}
        saved={schedule?.preRunHook?.command}
        error={errors.check}
        onChange={change}
      />
      <Field label={t('schedules.form.tell')} hint={isBound && form.tell === 'needed' && t('schedules.form.quietHint')}>
        {(attributes) => (
          <Select
            {...attributes}
            value={!isAgent && form.tell === 'all' ? 'needed' : form.tell}
            onValueChange={(tell) => change({ tell })}
            options={TELL_MODES.filter((mode) => isAgent || mode !== 'all').map((value) => ({
              value,
              label: t(`schedules.form.tellWhen.${value}`),
            }))}
          />
        )}
      </Field>
      {form.tell !== 'never' && <ChatNewsFields form={form} onChange={change} />}
    </FormDialog>
  )
}
