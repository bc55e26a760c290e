/*
 * Reads and writes the file in which a project keeps its schedules, and translates between its
 * entries and the schedules of the app. Reading checks only the file as a whole; the entries come
 * back raw and are judged one at a time, so a bad one doesn't cost the others. Writing reads the
 * file again, replaces a single entry and puts the whole list back. Nothing here serializes
 * writers, so callers have to keep their changes in order.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { AUTOMATIONS_REL_PATH } from '@marnu/maker-shared/projectSchedules'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import {
  fromTriggerFields,
  type ScheduleInput,
  type ScheduleRecord,
  toTriggerFields,
  USUAL_CRON,
} from '@marnu/maker-shared/schedules'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'
import { isTimezone } from '../parse'

const MAX_FILE_BYTES = 1024 * 1024
const MAX_SCHEDULES = 500
/**
 * Lowercase words and digits joined by single hyphens: daily-report2 fits, while Daily, a--b and
 * -a do not.
 */
const PROJECT_SCHEDULE_ID_RE = /^[a-z0-9]+(-[a-z0-9]+)*$/

const text = z.string()
/**
 * Needs one character that is not white space, but doesn't trim, so outer spaces stay in the
 * value.
 */
const filled = text.regex(/\S/)
/**
 * Null is as good as missing here; the defaults are filled in by scheduleConfigToCreateInput.
 */
const flag = z.boolean().nullish()
const kind = z.enum(AGENT_KINDS).nullish()

/** What the app doesn't know stays in the file. */
const entryShape = z
  .looseObject({
    id: filled,
    name: filled,
    prompt: filled,
    cronExpr: filled,
    timezone: text.refine(isTimezone).nullish(),
    recurring: flag,
    manual: flag,
    intervalMs: z.number().min(60_000).nullish(),
    agentKind: kind,
    modelAgentKind: kind,
    model: text.nullish(),
    providerId: text.nullish(),
    effort: text.nullish(),
    fastMode: flag,
    useWorktree: flag,
    persistentSession: flag,
    silentWhenIdle: flag,
    preRunHook: z.object({ command: text, timeoutMs: z.number().int().positive().nullish() }).nullish(),
  })
  .refine(({ modelAgentKind, model }) => !modelAgentKind || model?.trim())

export type ProjectScheduleConfig = z.infer<typeof entryShape>

/**
 * The difference between missing and unusable matters to the loader: missing counts as an empty
 * list and sets the stored schedules of the folder away, while unusable leaves them untouched.
 */
export type ProjectAutomations =
  | { readonly kind: 'missing' }
  /** A mistake in it costs nobody the schedules that they have. */
  | { readonly kind: 'unusable'; readonly reason: string }
  | { readonly kind: 'loaded'; readonly schedules: readonly unknown[] }

export async function readProjectAutomations(folder: string): Promise<ProjectAutomations> {
  const file = path.join(folder, AUTOMATIONS_REL_PATH)
  try {
    const bytes = await readBoundedFileFollowLinks(file, MAX_FILE_BYTES)
    if (!bytes) return { kind: 'unusable', reason: `${file} is no file, or too large` }
    // When parsing yields no record, the empty object stands in, and the text ends as a file
    // without a list.
    const { schedules } = parseJsonRecord(bytes.toString('utf8')) ?? {}
    if (!Array.isArray(schedules)) return { kind: 'unusable', reason: `${file} holds no list of schedules` }
    if (schedules.length > MAX_SCHEDULES) return { kind: 'unusable', reason: `${file} holds too many schedules` }
    return { kind: 'loaded', schedules }
  } catch (error) {
    // Only ENOENT can mean that there is no file; every other failure, such as missing rights,
    // says nothing about what the file holds.
    if (errorCode(error) !== 'ENOENT')
      return { kind: 'unusable', reason: `${file} could not be read: ${errorCode(error)}` }
    // A disk that is not there has lost nothing.
    const isThere = await fs.access(folder).then(
      () => true,
      () => false,
    )
    return isThere ? { kind: 'missing' } : { kind: 'unusable', reason: `${folder} is not there` }
  }
}

/**
 * The shape is loose, so fields it doesn't name survive in the result; notify is read that way
 * later.
 */
export function tryParseConfig(entry: unknown): ProjectScheduleConfig | null {
  const { success, data } = entryShape.safeParse(entry)
  return success ? data : null
}

/**
 * Asks for the id alone. An entry that breaks the full shape thus still counts as named, and its
 * stored schedule isn't set away over a typing mistake.
 */
export const idOfEntry = (entry: unknown) => z.looseObject({ id: filled }).safeParse(entry).data?.id

/** Puts an entry in the place of the one with its id; null takes that away. */
export async function changeProjectAutomations(
  folder: string,
  id: string,
  entry: Readonly<Record<string, unknown>> | null,
): Promise<void> {
  // A file that can't be understood is never overwritten, since its entries would be lost.
  const read = await readProjectAutomations(folder)
  if (read.kind === 'unusable') throwIpcError('PRECONDITION_FAILED', read.reason)
  const before = read.kind === 'loaded' ? read.schedules : []
  const old = before.find((other) => idOfEntry(other) === id)
  // Taking away what isn't there leaves the file as it is, and creates none.
  if (!entry && !old) return
  // What others have named in their way keeps its name.
  if (!old && !PROJECT_SCHEDULE_ID_RE.test(id)) {
    throwIpcError('INVALID_PARAMS', 'project schedule id must be kebab-case ascii')
  }
  const others = before.filter((other) => other !== old)
  // Later spreads win: the usual cron is only a fallback, the old entry keeps fields the app
  // doesn't know, and the new values cover both. If the old one has intervalMs 300000 and the new
  // one has it as undefined, undefined wins and JSON.stringify drops the key. The changed entry
  // moves to the end of the list.
  const schedules = entry ? [...others, { cronExpr: USUAL_CRON, ...(old ?? {}), ...entry, id }] : others
  const file = path.join(folder, AUTOMATIONS_REL_PATH)
  // The folder of the file may not exist yet in a project that shares its first schedule.
  await fs.mkdir(path.dirname(file), { recursive: true })
  await replaceFileDurably(file, `${JSON.stringify({ version: 1, schedules }, null, 2)}\n`)
}

/**
 * Fills in what an entry leaves open. Empty texts become null, while flags fall back only on null
 * or undefined, so an explicit false holds. A blank hook command means no hook. Desktop news is on
 * unless notify.desktop is exactly false.
 */
export function scheduleConfigToCreateInput(entry: ProjectScheduleConfig, folder: string): ScheduleInput {
  const { preRunHook: hook } = entry
  return {
    name: entry.name,
    prompt: entry.prompt,
    trigger: fromTriggerFields(entry),
    timezone: entry.timezone ?? 'Asia/Shanghai',
    recurring: entry.recurring ?? true,
    agentKind: entry.agentKind ?? 'claude-code',
    model: entry.model || null,
    providerId: entry.providerId || null,
    effort: entry.effort || null,
    fastMode: entry.fastMode ?? false,
    workspaceKind: 'project',
    workingDir: folder,
    useWorktree: entry.useWorktree ?? false,
    targetSessionId: null,
    persistentSession: entry.persistentSession ?? false,
    preRunHook: hook?.command.trim()
      ? { command: hook.command, ...(hook.timeoutMs && { timeoutMs: hook.timeoutMs }) }
      : null,
    notifyDesktop: !isRecord(entry.notify) || entry.notify.desktop !== false,
    // Whom else it tells only the user says.
    notifyFeishu: false,
    notifyWecomGroup: false,
    silentWhenIdle: entry.silentWhenIdle ?? false,
    executionMode: 'agent',
    scriptConfig: null,
  }
}

/** How the file tells a schedule. */
export function toProjectEntry(schedule: ScheduleRecord): Readonly<Record<string, unknown>> {
  // The folder and the notify settings are not written: the first is where the file lies, and a
  // notify in the old entry survives the merge.
  const { name, prompt, trigger, timezone, recurring, agentKind } = schedule
  const { model, providerId, effort, fastMode, useWorktree, persistentSession, silentWhenIdle, preRunHook } = schedule
  const { manual, intervalMs, cronExpr } = toTriggerFields(trigger)
  // These may be null in a schedule. As undefined they still overwrite the old value in the merge
  // and then vanish from the JSON.
  const said = { intervalMs, model, providerId, effort, preRunHook }
  // What is taken away must not survive from the old entry.
  const optional = Object.fromEntries(Object.entries(said).map(([key, value]) => [key, value ?? undefined]))
  // A null cronExpr is left out altogether instead, so the old or the usual one stays; the shape
  // refuses an entry without it, even for a manual or interval trigger.
  const cycle = { ...(cronExpr !== null && { cronExpr }), timezone, recurring, manual }
  return { name, prompt, ...cycle, agentKind, fastMode, useWorktree, persistentSession, silentWhenIdle, ...optional }
}
