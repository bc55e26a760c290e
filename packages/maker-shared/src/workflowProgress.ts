/*
 * Reduces a reported value of unknown shape to a bounded list of workflow entries.
 * `normalizeWorkflowProgressEntries` keeps the items whose type and index pass `isEntryHead`, and
 * `readEntry` copies the known fields out of them. A known field with the wrong type is dropped
 * without costing the entry.
 */
import { isRecord } from './records'

/** A stretch of a workflow, or one of its subagents, as the agent reports it. */
export type WorkflowProgressEntry = WorkflowPhase | WorkflowAgent

export interface WorkflowPhase {
  readonly type: 'workflow_phase'
  readonly index: number
  readonly title?: string
}

export interface WorkflowAgent extends Partial<Record<AgentText, string>>, Partial<Record<AgentNumber, number>> {
  readonly type: 'workflow_agent'
  readonly index: number
}

type AgentText = Exclude<keyof typeof TEXT_LIMITS, 'title'>
type AgentNumber = (typeof NUMBERS)[number]

/**
 * Limits count UTF-16 units, as `slice` does. The keys also drive `readEntry` and, through
 * `AgentText`, the fields of `WorkflowAgent`.
 */
const TEXT_LIMITS = {
  title: 200,
  phaseTitle: 200,
  agentId: 200,
  label: 200,
  state: 40,
  model: 200,
  lastToolName: 200,
  lastToolSummary: 400,
  resultPreview: 1000,
  error: 1000,
} as const
const NUMBERS = ['phaseIndex', 'attempt', 'durationMs'] as const
const MAX_ENTRIES = 500

/** What is known of the fields of each entry; nothing when there is no entry. */
export function normalizeWorkflowProgressEntries(value: unknown): readonly WorkflowProgressEntry[] | undefined {
  if (!Array.isArray(value)) return undefined
  const entries: WorkflowProgressEntry[] = []
  for (const entry of value) {
    // Counts accepted entries, so malformed items before them use up no room.
    if (entries.length === MAX_ENTRIES) break
    if (isRecord(entry) && isEntryHead(entry)) entries.push(readEntry(entry))
  }
  return entries.length ? entries : undefined
}

type EntryHead = Readonly<Record<string, unknown>> & Pick<WorkflowProgressEntry, 'type' | 'index'>

function isEntryHead(entry: Readonly<Record<string, unknown>>): entry is EntryHead {
  return (entry.type === 'workflow_phase' || entry.type === 'workflow_agent') && Number.isFinite(entry.index)
}

function readEntry(entry: EntryHead): WorkflowProgressEntry {
  const texts = Object.entries(TEXT_LIMITS).flatMap(([name, limit]) => {
    const text = entry[name]
    return typeof text === 'string' ? [[name, text.slice(0, limit)]] : []
  })
  // `Number.isFinite` converts nothing: the string "3" is left out just like NaN.
  const numbers = NUMBERS.flatMap((name) => (Number.isFinite(entry[name]) ? [[name, entry[name]]] : []))
  return { type: entry.type, index: entry.index, ...Object.fromEntries([...texts, ...numbers]) }
}
