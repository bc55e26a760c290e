/*
 * Keeps the calls of models in the table media_invocations, where each row belongs to an owner. A
 * call is stored as prepared together with its guide, then moved from state to state by updates
 * that name the state they expect, and pruned when it is old. Reading checks the stored guide
 * again, so callers get a parsed guide or an error.
 */
import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { parseJson } from '@marnu/maker-shared/records'
import { repeatAfterLoss } from '../../../localDb'
import type { DbClient } from '../../../localDb/types'
import { parsePreparedMediaInvocationGuide } from '../guides/parseGuide'
import type { PreparedMediaInvocationGuide } from '../guides/types'

export type InvocationState = 'prepared' | 'pending' | 'complete' | 'failed' | 'unknown'

/** One call of a model, from the moment it was prepared. */
export interface MediaInvocationRecord {
  readonly id: string
  readonly owner: string
  readonly modelId: string
  readonly capability: MediaCapability
  readonly guideRevision: string
  readonly guide: PreparedMediaInvocationGuide
  readonly state: InvocationState
  readonly taskId?: string
  readonly responseJson?: string
  readonly createdAt: number
  readonly updatedAt: number
}

interface InvocationKey {
  readonly id: string
  readonly owner: string
}

/**
 * Safe to repeat for the same id: OR IGNORE leaves a row that is already there as it is, including
 * a state it has reached since. That matters because the statement runs inside repeatAfterLoss.
 */
export async function createMediaInvocation(
  db: DbClient,
  { id, owner, guide, createdAt }: InvocationKey & Pick<MediaInvocationRecord, 'guide' | 'createdAt'>,
): Promise<void> {
  // These three are also inside the guide's JSON. Reading compares both copies, so they must be
  // written from the same guide.
  const { modelId, capability, revision } = guide
  await repeatAfterLoss(() =>
    db.exec(
      `INSERT OR IGNORE INTO media_invocations
         (id, owner, model_id, capability, guide_revision, guide_json, state, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, 'prepared', ?, ?)`,
      [id, owner, modelId, capability, revision, JSON.stringify(guide), createdAt, createdAt],
    ),
  )
}

interface Row {
  readonly modelId: string
  readonly capability: string
  readonly guideRevision: string
  readonly guideJson: string
  readonly state: InvocationState
  readonly taskId: string | null
  readonly responseJson: string | null
  readonly createdAt: number
  readonly updatedAt: number
}

/**
 * Null means that no row has this id for this owner, so a call of another account looks as if it
 * didn't exist. A row whose guide can't be used throws instead.
 */
export async function getMediaInvocation(
  db: DbClient,
  { id, owner }: InvocationKey,
): Promise<MediaInvocationRecord | null> {
  const row = await db.queryOne<Row>(
    `SELECT model_id AS modelId, capability, guide_revision AS guideRevision, guide_json AS guideJson, state,
       task_id AS taskId, response_json AS responseJson, created_at AS createdAt, updated_at AS updatedAt
     FROM media_invocations WHERE id = ? AND owner = ?`,
    [id, owner],
  )
  if (!row) return null
  // The raw guide text and the two nullable columns are taken out of the rest. The record then
  // carries the parsed guide, and leaves out taskId and responseJson where the column is null.
  const { taskId, responseJson, guideJson, ...fields } = row
  const guide = readGuide(id, row)
  return {
    ...fields,
    ...{ id, owner, guide, capability: guide.capability },
    ...(taskId !== null && { taskId }),
    ...(responseJson !== null && { responseJson }),
  }
}

function readGuide(id: string, { guideJson, modelId, capability, guideRevision }: Row): PreparedMediaInvocationGuide {
  const stored = parseJson(guideJson)
  if (stored === undefined) throw new Error(`媒体调用 ${id} 的 guide 快照不是合法 JSON`)
  const guide = parsePreparedMediaInvocationGuide(stored)
  if (!guide.ok) throw new Error(`媒体调用 ${id} 的 guide 快照不合法: ${guide.error}`)
  const { value } = guide
  // The columns must agree with the guide, or the row could be listed as one model and sent as
  // another.
  if (value.modelId === modelId && value.capability === capability && value.revision === guideRevision) return value
  throw new Error(`媒体调用 ${id} 的 guide 快照与索引字段不一致`)
}

export interface Transition {
  readonly from: InvocationState
  readonly to: InvocationState
  /** One of the two at most. */
  readonly taskId?: string
  readonly responseJson?: string
}

/** False when the row is gone, or somebody else was faster. */
export async function transitionMediaInvocation(
  db: DbClient,
  { id, owner }: InvocationKey,
  { from, to, taskId, responseJson }: Transition,
): Promise<boolean> {
  // With both values given, the task id is stored and the response is dropped.
  const [column, value] = taskId === undefined ? ['response_json', responseJson] : ['task_id', taskId]
  // Without a value the column isn't touched, so an earlier task id or response survives the move.
  // The column name comes from the two literals above, and the value is bound as a parameter.
  const set = value === undefined ? '' : `, ${column} = ?`
  // The expected state in the WHERE clause makes this a compare-and-set. If two callers move a row
  // from prepared to pending, the first changes one row, and the second finds the state already
  // changed and gets 0.
  const { changes } = await db.exec(
    `UPDATE media_invocations SET state = ?, updated_at = ?${set} WHERE id = ? AND owner = ? AND state = ?`,
    [to, Date.now(), ...(value === undefined ? [] : [value]), id, owner, from],
  )
  return changes === 1
}

/** A result that was paid for and isn't saved yet stays, however old it is. */
export async function pruneMediaInvocations(
  db: DbClient,
  owner: string,
  { preparedBefore, terminalBefore }: { readonly preparedBefore: number; readonly terminalBefore: number },
): Promise<void> {
  // Prepared calls are aged by their creation, the others by their last change. A pending row with
  // a stored response is the paid result that must stay.
  await db.exec(
    `DELETE FROM media_invocations WHERE owner = ? AND (
       (state = 'prepared' AND created_at < ?) OR
       (state IN ('pending', 'complete', 'failed', 'unknown') AND updated_at < ?
         AND NOT (state = 'pending' AND response_json IS NOT NULL)))`,
    [owner, preparedBefore, terminalBefore],
  )
}
