/*
 * Gathers what agents tell of their subagents and writes it to the database in batches, one for
 * each subagent. Observing marks the subagent as working or not and puts the news under its key; a
 * terminal phase flushes at once, anything else within STORE_MS. A flush empties the map and
 * queues its batches on a single chain of promises. Each batch then reads the stored run, folds
 * its news into it in order, stores the result and announces the change.
 */
import { randomUUID } from 'node:crypto'
import { subagentChannels } from '@marnu/maker-shared/channels'
import { parseJson, textOf } from '@marnu/maker-shared/records'
import { normalizeAgentTaskTerminalStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { repeatAfterLoss } from '../../localDb'
import { appendActivity, parseActivity } from './activity'
import { MAX_INDEXED_ALIAS_COUNT, STORE_MS, TEXT_LIMITS } from './limits'
import { capabilitiesForUpdate } from './runCapabilities'
import { matchingRow, type StoredRun } from './storedRuns'

export interface RecorderDeps {
  readonly captureOwner: CaptureOwner
  readonly logger: Logger
}

/** News of one subagent that are not written yet. */
interface Gathered {
  readonly sessionId: string
  readonly owner: OwnerWork
  readonly news: { readonly update: ObservedTask; readonly occurredAt: number }[]
}

/** Writes down what the agents tell of their subagents: the first and the last word at once, the others together. */
export class RunRecorder {
  readonly #deps: RecorderDeps
  readonly #gathered = new Map<string, Gathered>()
  /**
   * Keys of the subagents whose latest phase was not terminal. It lives in memory only, so after a
   * restart no run counts as working until its agent is heard of again.
   */
  readonly #working = new Set<string>()
  /**
   * The end of the queue of writes. They must not overlap: each reads a run and writes it back
   * whole, so two at once for the same run could lose news or create it twice. Failures are caught
   * for each batch, so one does not stop those behind it.
   */
  #writes = Promise.resolve()
  #timer: NodeJS.Timeout | undefined

  constructor(deps: RecorderDeps) {
    this.#deps = deps
  }

  observe(sessionId: string, update: ObservedTask): void {
    const { subagentObservation: observation, agentKind: provider } = update
    if (!observation) return
    const key = keyOf(sessionId, { provider, logicalAgentId: observation.logicalAgentId })
    if (observation.phase === 'terminal') this.#working.delete(key)
    else this.#working.add(key)
    const known = this.#gathered.get(key)
    // The owner is captured with the first news of a batch and kept until it is stored, so news
    // can't end up in the database of a later owner.
    const gathered = known ?? { sessionId, owner: this.#deps.captureOwner(), news: [] }
    gathered.news.push({ update, occurredAt: Date.now() })
    this.#gathered.set(key, gathered)
    if (observation.phase === 'terminal') this.flush()
    else this.#timer ??= setTimeout(() => this.flush(), STORE_MS)
  }

  isWorking(sessionId: string, run: Pick<StoredRun, 'provider' | 'logicalAgentId'>): boolean {
    return this.#working.has(keyOf(sessionId, run))
  }

  /** Resolves when everything that was told until now is written. */
  flush(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const all = [...this.#gathered.values()]
    // Emptied before the first write begins, so news that arrive meanwhile form a new batch. With
    // nothing gathered, the caller still waits for earlier writes.
    this.#gathered.clear()
    for (const gathered of all) {
      this.#writes = this.#writes
        .then(() => this.#store(gathered))
        .catch((error) => {
          // The conversation itself has all that the subagent did.
          this.#deps.logger.warn('a subagent was not recorded', {
            sessionId: gathered.sessionId,
            error: errorText(error),
          })
        })
    }
    return this.#writes
  }

  async #store({ sessionId, owner, news }: Gathered): Promise<void> {
    const [first] = news
    const { logicalAgentId } = first?.update.subagentObservation ?? {}
    if (!owner.isCurrent() || !first || !logicalAgentId) return
    const { agentKind: provider } = first.update
    // Read only when the batch has its turn, so it includes what the batch before it wrote.
    const known = await matchingRow(owner.db, { sessionId, provider, identities: [logicalAgentId] })
    // The user has gone back to before it, or cleared the conversation: late news don't bring it back.
    if (known && !known.isVisible) return
    // An end is no beginning: whatever was resumed only to be closed is left as it was.
    if (!known && news.every(({ update }) => update.subagentObservation?.phase === 'terminal')) return
    const before = known ?? newRun(first.update, logicalAgentId, first.occurredAt)
    // withNews leaves the activity as it was, so the log is worked out apart and put over it.
    const run = { ...news.reduce<StoredRun>(withNews, before), activity: activityAfter(before, news) }
    const prompt = news.map(({ update }) => textOf(update.subagentObservation?.prompt)).find(Boolean)
    const { firstForSession } = await repeatAfterLoss(() =>
      owner.db.tx('subagentRun.store', {
        ...run,
        sessionId,
        aliases: readList(run.aliases),
        prompt: prompt?.slice(0, TEXT_LIMITS.prompt) ?? null,
      }),
    )
    const created = !known
    const told = { sessionId, runId: run.id, created, firstForSession: created && firstForSession }
    owner.push(subagentChannels.maker.subagents.onRunsChanged, told)
  }
}

/**
 * As a JSON array the three parts can't run into each other, whatever characters the ids contain.
 */
const keyOf = (sessionId: string, { provider, logicalAgentId }: Pick<StoredRun, 'provider' | 'logicalAgentId'>) =>
  JSON.stringify([sessionId, provider, logicalAgentId])

const newRun = ({ agentKind }: ObservedTask, logicalAgentId: string, startedAt: number): StoredRun => ({
  id: randomUUID(),
  provider: agentKind,
  logicalAgentId,
  parentToolUseId: null,
  aliases: '[]',
  providerRunIds: '[]',
  taskType: null,
  capabilities: '',
  activity: '[]',
  startedAt,
  updatedAt: startedAt,
})

/**
 * What the news leave out keeps its stored value, and updatedAt doesn't go back if the clock does.
 * A new run has empty capabilities, which are passed on as undefined so that it gets the initial
 * ones.
 */
function withNews(run: StoredRun, { update, occurredAt }: Gathered['news'][number]): StoredRun {
  const { taskId, parentToolUseId = run.parentToolUseId, taskType = run.taskType, subagentObservation } = update
  const runId = subagentObservation?.providerRunId
  const names = [run.logicalAgentId, taskId, parentToolUseId, runId].filter(
    (name) => name !== null && name !== undefined,
  )
  return {
    ...run,
    parentToolUseId,
    taskType,
    aliases: JSON.stringify(merge(readList(run.aliases), names)),
    providerRunIds: JSON.stringify(merge(readList(run.providerRunIds), runId ? [runId] : [])),
    capabilities: JSON.stringify(capabilitiesForUpdate(update, run.capabilities || undefined)),
    updatedAt: Math.max(run.updatedAt, occurredAt),
  }
}

/** The log is long: it is read and written once for all news. */
function activityAfter({ activity }: StoredRun, news: Gathered['news']): string {
  const log = news.reduce((known, { update, occurredAt }) => {
    const status = normalizeAgentTaskTerminalStatus(update.status) ?? 'running'
    return appendActivity(known, { update, status, occurredAt })
  }, parseActivity(activity))
  return JSON.stringify(log)
}

/**
 * Known names come first and the limit cuts at the end, so a full list takes no new ones: with 31
 * known and two new names, only the first of the two is added.
 */
const merge = (known: readonly string[], more: readonly string[]): readonly string[] =>
  [...new Set([...known, ...more])].slice(0, MAX_INDEXED_ALIAS_COUNT)

function readList(text: string): readonly string[] {
  const list = parseJson(text)
  return Array.isArray(list) ? list.filter((item): item is string => typeof item === 'string') : []
}
