import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, CatalogProvider } from '@marnu/maker-shared/modelCatalog'

// Which models and providers a person can choose for something new.

type Offer = Pick<CatalogProvider, 'id' | 'source' | 'agents' | 'models' | 'routing'>
type View = Omit<Offer, 'routing'> & {
  readonly connected: boolean
  readonly suspended: boolean
  readonly routing: Readonly<Partial<Record<AgentKind, { readonly disabled?: boolean }>>>
}

const CHAT_MODES: readonly (string | undefined)[] = [undefined, 'chat', 'responses']

/** A chat model, whatever else speaks against it. What a user added by hand is one unless it makes media. */
export function isModelListable(model: CatalogModel, { userProvider = false } = {}): boolean {
  const output = model.modalities?.output
  if (output?.length && !output.includes('text')) return false
  return (
    CHAT_MODES.includes(model.mode) || (userProvider && !/image|video|audio|embedding|rerank/.test(model.mode ?? ''))
  )
}

export function isModelSelectableForNewRoute(
  model: CatalogModel,
  options?: { readonly userProvider?: boolean },
): boolean {
  const barred = model.availability === 'requires_payment' || model.disabled || model.status === 'retired'
  return !barred && isModelListable(model, options)
}

export function getModel(
  provider: Pick<CatalogProvider, 'models'>,
  modelId: string,
  agent: AgentKind,
): CatalogModel | undefined {
  return provider.models[agent]?.find(({ id }) => id === modelId)
}

/** The provider whose login is the agent's own. */
export const NATIVE_DEFAULT_PROVIDER: Readonly<Partial<Record<AgentKind, string>>> = {
  'claude-code': 'anthropic',
  codex: 'openai',
}

/** The agent's own login first, then the others in their order. */
export function connectedProvidersForAgent<T extends View>(providers: readonly T[], agent: AgentKind): T[] {
  const connected = providers.filter(
    ({ agents, connected, suspended, routing }) =>
      connected && !suspended && agents.includes(agent) && !routing[agent]?.disabled,
  )
  const native = connected.filter(({ id }) => id === NATIVE_DEFAULT_PROVIDER[agent])
  return [...native, ...connected.filter((provider) => !native.includes(provider))]
}

/** Who would serve a model now: the preferred provider if it can, else the first that offers it. */
export function effectiveSourceIdForModel(
  providers: readonly View[],
  preferredId: string | null | undefined,
  modelId: string,
  agent: AgentKind,
): string | undefined {
  const able = connectedProvidersForAgent(providers, agent).filter((provider) => {
    const model = getModel(provider, modelId, agent)
    return model && isModelSelectableForNewRoute(model, { userProvider: provider.source === 'user' })
  })
  return (able.find(({ id }) => id === preferredId) ?? able[0])?.id
}
