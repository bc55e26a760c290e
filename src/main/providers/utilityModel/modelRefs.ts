import { type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'

/** A model of the catalog, and the agent whose way to it the app takes. */
export interface ModelRoute {
  readonly providerId: string
  readonly agentKind: AgentKind
  readonly model: string
}

const PREFIX = 'catalog:'

/** The form in which settings name a model. */
export const encodeModelRef = ({ providerId, agentKind, model }: ModelRoute): string =>
  `${PREFIX}${encodeURIComponent(providerId)}:${agentKind}:${model}`

export function decodeModelRef(ref: string): ModelRoute | undefined {
  const [, provider = '', agentKind, model] = /^catalog:([^:]+):([^:]+):(.+)$/s.exec(ref) ?? []
  if (!isAgentKind(agentKind) || !model) return undefined
  try {
    return { providerId: decodeURIComponent(provider), agentKind, model }
  } catch {
    return undefined
  }
}
