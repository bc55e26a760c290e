import type { AgentTaskStatus } from '@marnu/maker-shared/subagents'
import type { WorkflowAgent, WorkflowPhase, WorkflowProgressEntry } from '@marnu/maker-shared/workflowProgress'

/** One subagent of a workflow. */
export interface AgentCell {
  readonly key: string
  readonly label: string
  readonly state: string
  /** What it answered, or why it failed. */
  readonly note: string
  readonly durationMs: number | undefined
}

export interface PhaseGroup {
  /** Nothing for subagents that belong to no phase. */
  readonly title: string | undefined
  readonly cells: readonly AgentCell[]
}

const FINAL_STATES = new Set(['done', 'completed', 'error', 'failed', 'skipped', 'cancelled'])

/** The phases of a workflow in their order, each with its subagents, and behind them those without a phase. */
export function buildWorkflowTree(
  entries: readonly WorkflowProgressEntry[] | undefined,
  taskStatus: AgentTaskStatus,
): readonly PhaseGroup[] {
  if (!entries) return []
  const phases = entries.filter((entry): entry is WorkflowPhase => entry.type === 'workflow_phase')
  const agents = entries.filter((entry): entry is WorkflowAgent => entry.type === 'workflow_agent')
  const titles = [...new Set(phases.flatMap(({ title }) => title || []))]
  const titleOf = ({ phaseTitle, phaseIndex }: WorkflowAgent) =>
    phaseTitle ?? phases.find(({ index, title }) => index === phaseIndex && title)?.title
  const cells = agents.map((agent, position) => ({
    title: titleOf(agent),
    cell: toCell(agent, position, taskStatus !== 'running'),
  }))
  const groups: readonly PhaseGroup[] = titles.map((title) => ({
    title,
    cells: cells.flatMap((one) => (one.title === title ? one.cell : [])),
  }))
  const rest = cells.flatMap(({ title, cell }) => (title !== undefined && titles.includes(title) ? [] : cell))
  return rest.length ? [...groups, { title: undefined, cells: rest }] : groups
}

function toCell(agent: WorkflowAgent, position: number, isOver: boolean): AgentCell {
  const { agentId, label, index, state = 'queued', error, resultPreview, lastToolSummary, lastToolName } = agent
  return {
    key: agentId ?? `entry-${position}`,
    label: label ?? agentId ?? `#${index}`,
    // Nobody works on it any more.
    state: isOver && !FINAL_STATES.has(state) ? 'error' : state,
    note: error ?? resultPreview ?? lastToolSummary ?? lastToolName ?? '',
    durationMs: agent.durationMs,
  }
}
