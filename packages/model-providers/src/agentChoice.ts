import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { modelBrand } from './modelBrands'
import { getModel, NATIVE_DEFAULT_PROVIDER } from './modelSelection'
import { compatibilityProtocol, DEFAULT_WIRE_PROTOCOL, type ProtocolFamily } from './wireProtocols'

// Which agent drives a model best, and how its requests travel.

type ProtocolMode = 'matching' | 'translated' | 'unknown'
type Provider = Pick<ProviderView, 'id' | 'models' | 'routing'>

/** Null when no agent was made for the model. */
function nativeAgentForModel(provider: Provider | undefined, modelId: string): AgentKind | null {
  if (!provider) return null
  const own = AGENT_KINDS.find((agent) => NATIVE_DEFAULT_PROVIDER[agent] === provider.id)
  if (own) return own
  const brand = modelBrand(modelId)?.key
  if (brand === 'anthropic') return 'claude-code'
  return brand === 'openai' ? 'codex' : null
}

/** The agent that should run the model, from those that can. */
export function chooseAgentForModel(
  provider: Provider,
  modelId: string,
  candidates: readonly AgentKind[],
): AgentKind | null {
  const [first = null] = candidates
  if (candidates.length < 2) return first
  const piModel = candidates.includes('pi') ? getModel(provider, modelId, 'pi') : undefined
  if (piModel && modelBrand(modelId)?.key === 'xai') return 'pi'
  const nativeApi = nativeApiOf(provider, modelId)
  if (nativeApi) {
    const speaks = (agent: AgentKind) =>
      candidates.includes(agent) && protocolMode(provider, modelId, agent, nativeApi) === 'matching'
    const made = AGENT_OF_API[nativeApi] ?? 'pi'
    if (speaks(made)) return made
    if (speaks('pi')) return 'pi'
  }
  if (piModel?.api === 'google-generative-ai') return 'pi'
  const native = nativeAgentForModel(provider, modelId)
  if (native && candidates.includes(native)) return native
  return AGENT_KINDS.find((agent) => agent !== 'pi' && candidates.includes(agent)) ?? first
}

const AGENT_OF_API: Readonly<Partial<Record<ProtocolFamily, AgentKind>>> = {
  anthropic: 'claude-code',
  'openai-responses': 'codex',
}

/** Known only where the model's entries agree on it. */
function nativeApiOf(provider: Provider, modelId: string): ProtocolFamily | undefined {
  const named = AGENT_KINDS.flatMap((agent) => compatibilityProtocol(getModel(provider, modelId, agent)?.api) ?? [])
  return new Set(named).size === 1 ? named[0] : undefined
}

function outboundApiOf(provider: Provider, model: CatalogModel, agent: AgentKind): ProtocolFamily | undefined {
  const own = agent === 'pi' ? model.api : undefined
  const { wireProtocol } = provider.routing[agent] ?? {}
  return compatibilityProtocol(own ?? model.route?.wireProtocol ?? wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent])
}

/** pi speaks every API; the others only their own, and what else they send is translated on the way. */
function protocolMode(
  provider: Provider,
  modelId: string,
  agent: AgentKind,
  nativeApi: ProtocolFamily | undefined,
): ProtocolMode {
  const model = getModel(provider, modelId, agent)
  if (!model || !nativeApi) return 'unknown'
  const speaksIt = agent === 'pi' || compatibilityProtocol(DEFAULT_WIRE_PROTOCOL[agent]) === nativeApi
  return speaksIt && outboundApiOf(provider, model, agent) === nativeApi ? 'matching' : 'translated'
}
