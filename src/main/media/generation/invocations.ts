import { type MediaResult, readMediaResult } from '@marnu/maker-shared/mediaResults'
import { isRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { repeatAfterLoss } from '../../localDb'
import type { DbClient } from '../../localDb/types'
import { OWN_ACCESS } from './mediaModels'
import type { MediaModel } from './types'

/** An order as it is stored. The table also holds what is made by the guide of a gateway, which has a revision. */
export interface StoredOrder {
  readonly id: string
  readonly sessionId: string
  /** The same for what would make the same. */
  readonly key: string
  readonly name: string
  readonly model: MediaModel
  readonly createdAt: number
  readonly state: 'pending' | 'complete' | 'failed' | 'unknown'
  /** How the service calls it. */
  readonly taskId?: string
  readonly result?: MediaResult
  readonly reason?: string
  /** Whoever ordered it knows how it ended. */
  readonly isTold: boolean
}

const REVISION = 'own-access'

export class Invocations {
  readonly #db: DbClient
  readonly #owner: string

  constructor(db: DbClient, owner: string) {
    this.#db = db
    this.#owner = owner
  }

  async create({ id, createdAt, ...order }: Omit<StoredOrder, 'state' | 'isTold'>, capability: string): Promise<void> {
    const { modelId, providerId } = order.model
    const guide = { modelId, capability, revision: REVISION, connection: { providerId }, order }
    await repeatAfterLoss(() =>
      this.#db.exec(
        `INSERT OR IGNORE INTO media_invocations
           (id, owner, model_id, capability, guide_revision, guide_json, state, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, 'pending', ?, ?)`,
        [id, this.#owner, modelId, capability, REVISION, JSON.stringify(guide), createdAt, createdAt],
      ),
    )
  }

  noteTask(id: string, taskId: string): Promise<unknown> {
    return this.#change(id, "task_id = ?, state = 'pending'", [taskId])
  }

  /** The file is stored; what is left is to show it. */
  noteResult(id: string, result: MediaResult): Promise<unknown> {
    return this.#change(id, 'response_json = ?', [JSON.stringify({ result })])
  }

  complete(id: string): Promise<unknown> {
    return this.#change(id, "state = 'complete'", [])
  }

  fail(id: string, state: 'failed' | 'unknown', reason?: string): Promise<unknown> {
    return this.#change(id, 'state = ?, response_json = ?', [state, JSON.stringify({ reason })])
  }

  /** Only what is still pending changes, whoever is faster. */
  #change(id: string, set: string, values: readonly unknown[]): Promise<unknown> {
    return repeatAfterLoss(() =>
      this.#db.exec(
        `UPDATE media_invocations SET ${set}, updated_at = ? WHERE id = ? AND owner = ? AND state = 'pending'`,
        [...values, Date.now(), id, this.#owner],
      ),
    )
  }

  async noteTold(id: string): Promise<void> {
    await this.#db.exec(
      `UPDATE media_invocations SET response_json = json_set(coalesce(response_json, '{}'), '$.isTold', json('true'))
       WHERE id = ? AND owner = ? AND state <> 'pending'`,
      [id, this.#owner],
    )
  }

  /**
   * Orders that somebody else has left in this database: the owner has brought them along when he signed in, with the
   * keys that go on with them.
   */
  async takeOver(): Promise<void> {
    await this.#db.exec(
      `UPDATE media_invocations SET owner = ? WHERE owner <> ? AND guide_revision = ? AND state = 'pending'`,
      [this.#owner, this.#owner, REVISION],
    )
  }

  listPending(): Promise<readonly StoredOrder[]> {
    return this.#list("state = 'pending' ORDER BY created_at", [])
  }

  listOf(sessionId: string, limit: number): Promise<readonly StoredOrder[]> {
    return this.#list("json_extract(guide_json, '$.order.sessionId') = ? ORDER BY created_at DESC LIMIT ?", [
      sessionId,
      limit,
    ])
  }

  async find(id: string): Promise<StoredOrder | undefined> {
    return (await this.#list('id = ?', [id]))[0]
  }

  async findLatest(key: string): Promise<StoredOrder | undefined> {
    const condition = "json_extract(guide_json, '$.order.key') = ? ORDER BY created_at DESC LIMIT 1"
    return (await this.#list(condition, [key]))[0]
  }

  async #list(condition: string, values: readonly unknown[]): Promise<readonly StoredOrder[]> {
    const rows = await this.#db.query<Row>(
      `SELECT id, guide_json AS guide, state, task_id AS taskId, response_json AS response, created_at AS createdAt
       FROM media_invocations WHERE owner = ? AND guide_revision = ? AND ${condition}`,
      [this.#owner, REVISION, ...values],
    )
    return rows.flatMap((row) => readRow(row) ?? [])
  }

  async forgetOld(endedBefore: number): Promise<void> {
    await this.#db.exec(
      `DELETE FROM media_invocations
       WHERE owner = ? AND guide_revision = ? AND state <> 'pending' AND updated_at < ?`,
      [this.#owner, REVISION, endedBefore],
    )
  }
}

interface Row {
  readonly id: string
  readonly guide: string
  readonly state: StoredOrder['state']
  readonly taskId: string | null
  readonly response: string | null
  readonly createdAt: number
}

/** What this very class has written; another version of the app may have written something else. */
function readRow({ id, guide, state, taskId, response, createdAt }: Row): StoredOrder | undefined {
  const order = recordOf(parseJsonRecord(guide)?.order)
  const { sessionId, key, name, model } = order
  if (![sessionId, key, name].every((text) => typeof text === 'string') || !isRecord(model)) return undefined
  const { result, reason, isTold } = parseJsonRecord(response) ?? {}
  const [made, why] = [readMediaResult(result), textOf(reason)]
  return {
    ...(order as unknown as Pick<StoredOrder, 'sessionId' | 'key' | 'name'>),
    // There was one source at first.
    model: { source: OWN_ACCESS, ...model } as unknown as MediaModel,
    id,
    state,
    createdAt,
    isTold: isTold === true,
    ...(taskId && { taskId }),
    ...(made && { result: made }),
    ...(why && { reason: why }),
  }
}
