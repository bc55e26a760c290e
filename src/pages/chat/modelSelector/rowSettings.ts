import { type AgentKind, fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { effortsForAgent, modelConfig } from '@marnu/model-providers/agentEfforts'
import { modelDefaults } from './modelDefaults'
import { choiceOf, type ModelListItem, type ModelPick, type ModelRow, rowKey } from './modelRows'

/** A line of the list that stands for a model. */
export type ModelItem = Exclude<ModelListItem, { kind: 'more' }>
export type RowPick = ModelPick & { readonly providerId: string }

interface RowChoices {
  readonly selected: ModelPick | undefined
  readonly selectedRow: ModelRow | undefined
  /** Agents that the user has chosen for rows that are not in force, by the key of the row. */
  readonly agents: Readonly<Record<string, AgentKind>>
  /** A conversation is under way: another agent comes only when the user, or the model, asks for it. */
  readonly keepsAgent?: boolean
}

/** How each line would run. The agent stays what the user has made it, where it can run the model, too. */
export function pickerFor(choices: RowChoices): (item: ModelItem) => RowPick {
  const { selected, selectedRow, agents, keepsAgent = false } = choices
  const isOwnChoice = selectedRow !== undefined && selected?.agent !== selectedRow.recommended
  const keptAgent = keepsAgent || isOwnChoice ? selected?.agent : undefined
  return (item) => {
    const { row } = item
    if (item.kind === 'favorite') {
      const { agent: kind, effort = null, fast = false } = item.favorite
      const agent = fromStoredAgentKind(kind)
      return { ...named(row, agent), ...modelConfig(agent, row.entries.get(agent), effort, fast) }
    }
    // As it runs now, so that a star keeps what was set for it.
    if (selected && selectedRow && rowKey(row) === rowKey(selectedRow)) {
      return { ...selected, providerId: row.provider.id }
    }
    const agent = agents[rowKey(row)] ?? keptAgent
    return pickRow(row, agent && row.entries.has(agent) ? agent : row.recommended)
  }
}

export const pickRow = (row: ModelRow, agent: AgentKind): RowPick => ({
  ...named(row, agent),
  ...modelDefaults(agent, row.provider.id, row.entries.get(agent)),
})

/** As the catalog proposes it. */
export const recommendedPick = (row: ModelRow, agent: AgentKind): RowPick => ({
  ...named(row, agent),
  ...modelConfig(agent, row.entries.get(agent), null, false),
})

/** There is something to choose about it. */
export const hasSettings = ({ entries }: ModelRow, agents: readonly AgentKind[]): boolean =>
  (agents.length > 1 && entries.size > 1) ||
  [...entries].some(([agent, { efforts, supportsFastMode }]) => {
    return supportsFastMode === true || effortsForAgent(agent, efforts).length > 0
  })

/** The user has set another effort, or the fast mode. */
export function isCustomized(row: ModelRow, { agent, effort, fastMode }: ModelPick): boolean {
  const recommended = recommendedPick(row, agent)
  return fastMode || effort !== recommended.effort
}

const named = (row: ModelRow, agent: AgentKind) => ({ ...choiceOf(row, agent), providerId: row.provider.id })
