import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { useRef } from 'react'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useSession } from '../../stores/sessions'
import { usePlannedSwitch } from '../modelSelector'

interface TargetWindow {
  readonly contextWindow: number
  /** The agent has not run on the chosen model yet. */
  readonly isPlanned: boolean
}

/** The context window that the next message meets: that of a model which was chosen since the agent told its own. */
export function useTargetWindow(sessionId: string): TargetWindow {
  const { contextTokens, contextWindow } = useSession(sessionId, ({ status }) => status)
  const row = useSession(sessionId, (state) => state.row)
  const planned = usePlannedSwitch(sessionId)
  const { snapshot } = useProviderCatalog()
  const agent = planned?.targetAgentKind ?? (row ? fromStoredAgentKind(row.agentKind) : undefined)
  const { model, providerId } = planned ?? row ?? {}
  const choice = model && `${agent} ${providerId} ${model}`
  const told = useRef({ contextTokens, contextWindow, choice })
  const isNews = told.current.contextTokens !== contextTokens || told.current.contextWindow !== contextWindow
  if (isNews || told.current.choice === undefined) told.current = { contextTokens, contextWindow, choice }
  if (!agent || choice === told.current.choice) return { contextWindow, isPlanned: false }
  const provider = snapshot?.providers.find(({ id }) => id === providerId)
  const entry = provider?.models[agent]?.find(({ id }) => id === model)
  return { contextWindow: entry?.contextLimit ?? entry?.contextWindow ?? contextWindow, isPlanned: true }
}
