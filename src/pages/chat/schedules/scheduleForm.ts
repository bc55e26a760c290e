/*
 * Holds what the schedule dialog shows as one flat, read-only value and translates it both ways. A
 * form begins empty, from a template, from a plug-in's draft, from a saved schedule or as a copy
 * of one; findProblems then checks it, and inputOf turns it into the ScheduleInput. The form may
 * carry values that its mode or session doesn't use, such as a prompt in script mode, and inputOf
 * is where these are dropped. What a saved schedule has beyond the form reaches inputOf through
 * `before`.
 */
import type { GhostScheduleDraft } from '@marnu/maker-shared/channels'
import { cycleOf, isCron, type ScheduleCycle, triggerOf } from '@marnu/maker-shared/scheduleCycles'
import { nextFireAt, type ScheduleInput, type ScheduleRecord, USUAL_CRON } from '@marnu/maker-shared/schedules'
import type { Translate } from '../../texts'
import type { SessionSettings } from '../modelSelector'
import { localTimezone } from './localTimezone'
import { applyTemplateParams, type ScheduleTemplate } from './templates'

export const SESSION_MODES = ['fresh', 'persistent', 'bound'] as const
export const TELL_MODES = ['all', 'needed', 'never'] as const

/** A schedule as its dialog shows it. */
export interface ScheduleForm {
  readonly name: string
  readonly mode: ScheduleInput['executionMode']
  readonly prompt: string
  /** What takes the place of the template's parameter. */
  readonly parameter: string
  readonly command: string
  readonly check: string
  readonly cycle: ScheduleCycle
  /** On whose clock. */
  readonly timezone: string
  /** False: it runs at the next of these times only. */
  readonly recurring: boolean
  /**
   * Empty means no folder; inputOf turns that into null.
   */
  readonly folder: string
  readonly useWorktree: boolean
  /** In which session the runs work: a new one each, one of their own, or one that the user chooses. */
  readonly session: (typeof SESSION_MODES)[number]
  /**
   * Counts only while session is 'bound'.
   */
  readonly target: string | undefined
  readonly tell: (typeof TELL_MODES)[number]
  /** Where else. */
  readonly inFeishu: boolean
  readonly inWecomGroup: boolean
  /** What was chosen in place of the usual model. */
  readonly chosen: Partial<SessionSettings>
}

/**
 * A key is there only for a field with a problem, so an empty object means that none was found.
 */
export type FormProblems = Partial<
  Record<'name' | 'what' | 'parameter' | 'cron' | 'folder' | 'target' | 'check' | 'other', string>
>

/**
 * Without a template this is the plain starting form. A template's cycle is laid over the usual
 * one, so what it leaves out keeps the value from USUAL_CRON: one with only mode 'daily' and hour
 * 2 takes its minute from there.
 */
export function newForm(t: Translate, template: ScheduleTemplate | undefined): ScheduleForm {
  const usual = {
    name: '',
    mode: 'agent',
    prompt: '',
    parameter: '',
    command: '',
    check: '',
    cycle: cycleOf({ kind: 'cron', cronExpr: USUAL_CRON }),
    timezone: localTimezone(),
    recurring: true,
    folder: '',
    useWorktree: false,
    session: 'fresh',
    target: undefined,
    tell: 'all',
    inFeishu: false,
    inWecomGroup: false,
    chosen: {},
  } as const
  if (!template) return usual
  const { id, cycle, useWorktree = false, isPersistent, isSilent } = template
  return {
    ...usual,
    name: t(`schedules.templates.items.${id}.name`),
    prompt: t(`schedules.templates.items.${id}.prompt`),
    cycle: { ...usual.cycle, ...cycle },
    useWorktree,
    session: isPersistent ? 'persistent' : 'fresh',
    tell: isSilent ? 'needed' : 'all',
  }
}

/** What a plug-in proposes. All else is the user's to say. */
export function proposedForm(t: Translate, { name, prompt, intervalMs }: GhostScheduleDraft['draft']): ScheduleForm {
  const form = { ...newForm(t, undefined), name, prompt }
  // Only undefined keeps the usual cycle; an interval of 0 would still be taken as an interval.
  return intervalMs === undefined ? form : { ...form, cycle: cycleOf({ kind: 'interval', intervalMs }) }
}

/**
 * The parameter begins empty because inputOf has already written it into the saved prompt.
 * persistentSession is asked before targetSessionId, since a persistent schedule can hold its own
 * session there and would otherwise show as one bound to a session that the user chose.
 */
export function formOf(schedule: ScheduleRecord): ScheduleForm {
  const { agentKind: agent, model, providerId, effort, fastMode, persistentSession, targetSessionId } = schedule
  return {
    name: schedule.name,
    mode: schedule.executionMode,
    prompt: schedule.prompt,
    parameter: '',
    command: schedule.scriptConfig?.command ?? '',
    check: schedule.preRunHook?.command ?? '',
    cycle: cycleOf(schedule.trigger),
    timezone: schedule.timezone,
    recurring: schedule.recurring,
    folder: schedule.workingDir ?? '',
    useWorktree: schedule.useWorktree,
    session: persistentSession ? 'persistent' : targetSessionId ? 'bound' : 'fresh',
    target: persistentSession ? undefined : (targetSessionId ?? undefined),
    tell: !isTold(schedule) ? 'never' : schedule.silentWhenIdle ? 'needed' : 'all',
    inFeishu: schedule.notifyFeishu,
    inWecomGroup: schedule.notifyWecomGroup,
    chosen: model ? { agent, model, providerId, effort, fastMode } : {},
  }
}

/** It begins with a session of its own, and with neither the check nor the silence that suited the other one. */
export function copyOf(schedule: ScheduleRecord): ScheduleForm {
  const form = formOf(schedule)
  // A persistent copy stays persistent, yet doesn't share the session: inputOf takes a session for
  // it only from `before`, and gives null without one.
  const session = form.session === 'bound' ? 'fresh' : form.session
  return { ...form, target: undefined, session, check: '', tell: isTold(schedule) ? 'all' : 'never' }
}

/**
 * One channel of the three is enough; with none the form says 'never'.
 */
const isTold = ({ notifyDesktop, notifyFeishu, notifyWecomGroup }: ScheduleRecord) =>
  notifyDesktop || notifyFeishu || notifyWecomGroup

/**
 * Each condition that doesn't hold spreads a falsy value, which adds no key. Where two set the
 * same key the later one wins: a script from a project template without a folder gets the text of
 * the project check. The two uses of `what` can't meet, as they need opposite modes.
 */
export function findProblems(t: Translate, form: ScheduleForm, template: ScheduleTemplate | undefined): FormProblems {
  const { name, mode, prompt, command, cycle, folder, session, target, parameter } = form
  const isScript = mode === 'script'
  return {
    ...(!name.trim() && { name: t('schedules.form.nameMissing') }),
    ...(isScript && !command.trim() && { what: t('schedules.form.commandMissing') }),
    ...(!isScript && !prompt.trim() && { what: t('schedules.form.promptMissing') }),
    ...(!isScript && template?.parameter && !parameter.trim() && { parameter: t('schedules.form.paramMissing') }),
    ...(isScript && !folder && { folder: t('schedules.form.folderMissing') }),
    ...(template?.category === 'project' &&
      !folder &&
      session !== 'bound' && { folder: t('newSession.folder.missing') }),
    ...(!isScript && session === 'bound' && !target && { target: t('schedules.form.targetMissing') }),
    ...(cycle.mode === 'custom' && findCronProblem(t, form)),
  }
}

function findCronProblem(t: Translate, { cycle, timezone }: ScheduleForm): FormProblems {
  // The syntax is checked first, so that nextFireAt gets only a sound expression. A sound one may
  // still name a day that never comes, such as 30 February in "0 0 30 2 *".
  if (!isCron(cycle.customCron)) return { cron: t('schedules.form.cronWrong') }
  const isDue = nextFireAt({ trigger: triggerOf(cycle), timezone }, Date.now()) !== null
  return isDue ? {} : { cron: t('schedules.form.cronNever') }
}

/** What the form doesn't show stays as it was. */
export function inputOf(
  form: ScheduleForm,
  settings: SessionSettings | undefined,
  {
    before,
    template,
  }: { readonly before: ScheduleRecord | undefined; readonly template: ScheduleTemplate | undefined },
): ScheduleInput {
  const { mode, session, folder, check, command, tell } = form
  // A script has no session, so a choice left over from agent mode must not count: both flags
  // below are false for it.
  const isScript = mode === 'script'
  const isPersistent = !isScript && session === 'persistent'
  const isBound = !isScript && session === 'bound'
  // Keyed by the name that stands in the prompt: with the parameter 'topic' and the input " tides
  // ", "[[topic]]" becomes "tides".
  const values = template?.parameter ? { [template.parameter]: form.parameter } : {}
  // A bound schedule gets no folder and no worktree, whatever the form still holds. A persistent
  // one keeps its session only if it was persistent before; one that was bound until now gets null
  // and so doesn't take over the user's session. Spreading the earlier hook and script settings
  // keeps their fields other than the command. Without settings the agent stays as it was, but
  // model, provider and effort become null.
  return {
    trigger: triggerOf(form.cycle),
    timezone: form.timezone,
    recurring: form.recurring,
    name: form.name,
    prompt: isScript ? '' : applyTemplateParams(form.prompt, values),
    agentKind: settings?.agent ?? before?.agentKind ?? 'claude-code',
    model: settings?.model ?? null,
    providerId: settings?.providerId ?? null,
    effort: settings?.effort ?? null,
    fastMode: settings?.fastMode ?? false,
    workspaceKind: folder && !isBound ? 'project' : 'dialogue',
    workingDir: (!isBound && folder) || null,
    useWorktree: !isScript && !isBound && folder !== '' && form.useWorktree,
    targetSessionId: isBound
      ? (form.target ?? null)
      : isPersistent && before?.persistentSession
        ? before.targetSessionId
        : null,
    persistentSession: isPersistent,
    preRunHook: check.trim() ? { ...before?.preRunHook, command: check } : null,
    notifyDesktop: tell !== 'never',
    notifyFeishu: tell !== 'never' && form.inFeishu,
    notifyWecomGroup: tell !== 'never' && form.inWecomGroup,
    silentWhenIdle: !isScript && tell === 'needed',
    executionMode: mode,
    scriptConfig: isScript ? { ...before?.scriptConfig, command } : null,
  }
}
