/*
 * Reads the stored activity log of a subagent run and adds news to it. Entries that don't have the
 * expected shape are dropped on reading. Adding compares the news with the last entry alone, and
 * then extends the log, replaces that entry or returns the log unchanged; the array passed in is
 * not modified.
 */
import type { SubagentActivity, SubagentActivityKind } from '@marnu/maker-shared/channels'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import type { AgentTaskStatus, ObservedTask } from '@marnu/maker-shared/subagents'
import { MAX_ACTIVITY, TEXT_LIMITS } from './limits'

const STATUSES: ReadonlySet<unknown> = new Set<AgentTaskStatus>(['running', 'completed', 'failed', 'stopped'])
const KINDS: ReadonlySet<unknown> = new Set<SubagentActivityKind>([
  ...(['started', 'progress', 'message', 'question', 'decision', 'resumed', 'steered'] as const),
  ...(['completed', 'failed', 'stopped'] as const),
])

/** What can be read of a stored log. */
export function parseActivity(text: string): readonly SubagentActivity[] {
  const entries = parseJson(text)
  return Array.isArray(entries) ? entries.filter(isActivity) : []
}

function isActivity(entry: unknown): entry is SubagentActivity {
  return (
    isRecord(entry) &&
    typeof entry.sequence === 'number' &&
    typeof entry.occurredAt === 'number' &&
    STATUSES.has(entry.status) &&
    KINDS.has(entry.kind)
  )
}

export interface ActivityNews {
  readonly update: ObservedTask
  readonly status: AgentTaskStatus
  readonly occurredAt: number
}

/** The log with one more entry, unless the last one says the same already. */
export function appendActivity(
  log: readonly SubagentActivity[],
  { update, status, occurredAt }: ActivityNews,
): readonly SubagentActivity[] {
  const last = log.at(-1)
  const summary = (update.summary ?? update.description)?.slice(0, TEXT_LIMITS.activitySummary)
  const lastToolName = update.lastToolName?.slice(0, TEXT_LIMITS.lastToolName)
  // Missing texts are left out instead of set to undefined, so that merging into the last entry
  // keeps what it said before.
  const said = { ...(summary && { summary }), ...(lastToolName && { lastToolName }) }
  const kind = activityKind(status, last)
  // The first two running reports give 'started' and 'progress', which differ in kind. Only from
  // the third on can a running report match the last entry.
  if (last?.kind === kind && last.status === status) {
    // pi reports the same step over and over as it goes on, and some ends are told twice, with more words.
    if (update.agentKind === 'pi' || status !== 'running')
      return [...log.slice(0, -1), { ...last, ...said, occurredAt }]
    if (last.summary === summary && last.lastToolName === lastToolName) return log
  }
  // Numbers go on from the last entry, not from the length: after 200 entries the next is 201, and
  // the oldest one falls out.
  const entry = { sequence: (last?.sequence ?? 0) + 1, kind, status, ...said, occurredAt }
  return [...log, entry].slice(-MAX_ACTIVITY)
}

function activityKind(status: AgentTaskStatus, last: SubagentActivity | undefined): SubagentActivityKind {
  if (status !== 'running') return status
  if (!last) return 'started'
  return last.status === 'running' ? 'progress' : 'resumed'
}
