import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { proposeModel } from '@marnu/model-providers/proposedModel'
import { useState } from 'react'
import { useAgents } from '../../stores/agents'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { modelMemory } from '../../stores/modelMemory'
import { agentOf, isAllowedOnce, type NewMakerDraft, newSessionDraft, selectionOf } from '../../stores/newSessionDraft'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useStore } from '../../ui/useStore'
import { type ModelsOfComputer, modelDefaults, type SessionSettings, useModelRows } from '../modelSelector'
import { choiceOf, findRow, type ModelChoice, type ModelRowGroup } from '../modelSelector/modelRows'

// With what a new session begins. The draft keeps which agent and model the user picked last and what they allow, the
// memory how they last used each model; what neither knows, the catalog proposes.

export function useNewSessionSettings(folder?: string, elsewhere?: readonly ModelsOfComputer[]) {
  const { available, capabilities } = useAgents()
  const { snapshot } = useProviderCatalog()
  const groups = useModelRows(available, undefined, '', elsewhere)
  const computer = useComputerInView()
  const draft = useStore(newSessionDraft(computer))
  const [planMode, setPlanMode] = useState(false)
  /** What the next session may do in this folder alone. */
  const [once, setOnce] = useState<{ readonly place: string | undefined; readonly permissionMode: string }>()
  /** The next session's agent works on another computer. */
  const [far, setFar] = useState<ModelChoice>()
  const place = folder === undefined ? undefined : JSON.stringify([computer, folder])
  useStore(modelMemory())
  const here = groups.filter(({ computer }) => !computer)
  const choice =
    far && findRow(groups, far)
      ? far
      : // Who has no models here can begin all the same.
        (newSessionModel(here, draft) ?? (snapshot && proposedModel(groups)))
  const known = choice && settingsOf(groups, choice, draft, capabilities[choice.agent], planMode)
  const isOnce = once?.place !== undefined && once.place === place
  const settings = known && { ...known, ...(isOnce && { permissionMode: once.permissionMode }) }
  const setMode = (permissionMode: string) =>
    setOnce(isAllowedOnce(permissionMode) ? { place, permissionMode } : undefined)
  return { settings, setPlanMode, setMode, setFar }
}

function settingsOf(
  groups: readonly ModelRowGroup[],
  choice: ModelChoice,
  draft: NewMakerDraft,
  capabilities: AgentCapabilities | undefined,
  planMode: boolean,
): SessionSettings {
  const { agent, providerId, modelId, deviceId } = choice
  const { permissionMode: wanted } = selectionOf(draft, agent)
  const modes = capabilities?.permissionModes.map(({ id }) => id)
  return {
    agent,
    providerId,
    model: modelId,
    permissionMode: !modes || modes.includes(wanted) ? wanted : (modes[0] ?? wanted),
    planMode: planMode && capabilities?.planMode?.supported === true,
    ...(deviceId && { agentDeviceId: deviceId }),
    ...modelDefaults(agent, providerId, findRow(groups, choice)?.entries.get(agent)),
  }
}

/** The user's last pick while somebody offers it, else what the catalog proposes, if possible for the same agent. */
export function newSessionModel(groups: readonly ModelRowGroup[], draft: NewMakerDraft): ModelChoice | undefined {
  const agent = agentOf(draft)
  const { model: modelId, providerId } = selectionOf(draft, agent)
  if (!modelId || !draft.modelChosenByVendor[draft.vendor]) return proposedModel(groups)
  const row = findRow(groups, { agent, providerId, modelId }) ?? findRow(groups, { agent, providerId: null, modelId })
  if (row) return { agent, providerId: row.provider.id, modelId }
  return proposedModel(groups, agent) ?? proposedModel(groups)
}

function proposedModel(groups: readonly ModelRowGroup[], kept?: AgentKind): ModelChoice | undefined {
  const found = proposeModel(
    groups.map(({ provider, rows }) => ({
      provider,
      offers: rows.flatMap((row) => {
        const agent = kept ?? row.recommended
        const model = row.entries.get(agent)
        return model ? [{ agent, model, row }] : []
      }),
    })),
  )
  return found && choiceOf(found.row, found.agent)
}
