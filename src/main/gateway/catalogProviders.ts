import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import {
  type CatalogModel,
  type CatalogProvider,
  type ChargedPrice,
  GATEWAY_PROVIDER_ID,
  type ModelCatalog,
  type ModelCost,
  type ProviderRouting,
} from '@marnu/maker-shared/modelCatalog'
import { effortsForAgent } from '@marnu/model-providers/agentEfforts'
import { findSameModel } from '@marnu/model-providers/sameModel'
import type { OrganizationKey } from './credentials'
import { withoutVersion, withVersion } from './endpoint'
import { type GatewayModel, type OrganizationProvider, protocolOf } from './modelList'
import { chargedPrice } from './prices'

const GATEWAY_NAME = 'Marnu AI'

type Facts = Pick<
  GatewayModel,
  | 'id'
  | 'name'
  | 'mode'
  | 'modalities'
  | 'contextWindow'
  | 'maxOutputTokens'
  | 'efforts'
  | 'defaultEffort'
  | 'defaultEnabled'
  | 'group'
  | 'description'
>

/** The gateway as a provider of models, for an account that may use it. */
export function gatewayProvider(
  endpoint: string,
  models: readonly GatewayModel[],
  usualMoney: ChargedPrice['currency'] | null,
  known: ModelCatalog,
): CatalogProvider {
  const route: ProviderRouting = { upstream: withVersion(endpoint), authStrategy: 'oauth-token' }
  const describe = (model: GatewayModel, agent?: AgentKind): CatalogModel => {
    const charged = chargedPrice(model, usualMoney)
    const cost = charged && effectiveGatewayModelCost(charged)
    return {
      ...describeModel(model, known, agent),
      ...(model.availability === 'requires_payment' && { availability: model.availability }),
      ...(charged && { charged }),
      ...(cost && { cost }),
    }
  }
  const speaking = models.filter(isForConversations)
  const ofMode = (mode: GatewayModel['mode']) => models.filter((one) => one.mode === mode).map((one) => describe(one))
  return {
    id: GATEWAY_PROVIDER_ID,
    name: GATEWAY_NAME,
    source: 'builtin',
    agents: AGENT_KINDS,
    auth: { method: 'managed' },
    access: { kind: 'managed' },
    routing: { 'claude-code': route, codex: route, pi: { ...route, wireProtocol: 'openai-chat' } },
    models: byAgent((agent) =>
      speaking
        .filter(({ agents = AGENT_KINDS }) => agents.includes(agent))
        .map((model) => ({ ...describe(model, agent), ...(agent === 'pi' && piWay(model, endpoint)) })),
    ),
    imageModels: ofMode('image_generation'),
    videoModels: ofMode('video_generation'),
  }
}

const isForConversations = ({ mode }: Pick<Facts, 'mode'>) => mode === 'chat' || mode === 'responses'

const byAgent = <T>(read: (agent: AgentKind) => T) =>
  Object.fromEntries(AGENT_KINDS.map((agent) => [agent, read(agent)])) as Record<AgentKind, T>

/** pi speaks several protocols; the best one for a model is that of who made it. */
function piWay({ id, piApi }: GatewayModel, endpoint: string): Pick<CatalogModel, 'api' | 'route'> {
  const api = piApi ?? HINTS.find(([pattern]) => pattern.test(id))?.[1] ?? 'openai-completions'
  if (api !== 'google-generative-ai') return { api }
  return { api, route: { baseUrl: `${withoutVersion(endpoint)}/v1beta`, wireProtocol: api } }
}

const HINTS = [
  [/(^|\/)claude-/, 'anthropic-messages'],
  [/(^|\/)(gpt-[5-9]|o[3-9]\b)/, 'openai-responses'],
] as const

/** The list says what the account gets; what it leaves out is known from whoever else offers the same model. */
function describeModel(model: Facts, known: ModelCatalog, agent?: AgentKind): CatalogModel {
  const { id, name, mode, modalities, group, description, defaultEnabled, defaultEffort: preferred } = model
  const same = findElsewhere(id, known)
  const contextWindow = model.contextWindow ?? same?.contextWindow
  const maxOutput = model.maxOutputTokens ?? same?.maxOutput
  const offered = model.efforts ?? same?.efforts
  const efforts = agent ? effortsForAgent(agent, offered ?? []) : []
  const defaultEffort = [preferred, same?.defaultEffort, 'high', efforts.at(-1)].flatMap(
    (wanted) => efforts.find((effort) => effort === wanted) ?? [],
  )[0]
  const supportsImageInput = modalities?.input.includes('image')
  return {
    id,
    name,
    mode,
    efforts,
    ...(agent && !offered && { effortsUnknown: true }),
    ...(defaultEffort && { defaultEffort }),
    ...(modalities && { modalities }),
    ...(supportsImageInput !== undefined && { supportsImageInput }),
    ...(contextWindow && { contextWindow, contextWindowVerified: model.contextWindow !== undefined }),
    ...(maxOutput && { maxOutput }),
    ...(group && { group }),
    ...(description && { description }),
    ...(defaultEnabled !== undefined && { defaultEnabled }),
  }
}

function findElsewhere(modelId: string, { providers }: ModelCatalog): CatalogModel | undefined {
  for (const { source, auth, models } of providers) {
    if (source !== 'builtin' || auth.method === 'managed') continue
    const found = AGENT_KINDS.flatMap((agent) => findSameModel(models[agent], modelId) ?? [])[0]
    if (found) return found
  }
  return undefined
}

/** For who reckons in dollars alone. */
function effectiveGatewayModelCost(price: ChargedPrice): ModelCost | undefined {
  if (price.currency !== 'USD') return undefined
  const { input, output, cacheRead, cacheCreate, discount = 0 } = price
  const pay = (amount: number) => amount * (1 - discount)
  return {
    input: pay(input),
    output: pay(output),
    ...(cacheRead !== undefined && { cacheRead: pay(cacheRead) }),
    ...(cacheCreate !== undefined && { cacheWrite: pay(cacheCreate) }),
  }
}

/** A provider that the account's organisation pays for. Nothing without a key for it. */
export function organizationProvider(
  { id, name, models }: OrganizationProvider,
  key: OrganizationKey | undefined,
  known: ModelCatalog,
): CatalogProvider | undefined {
  if (!key) return undefined
  const offers = byAgent((agent) =>
    models.filter((model) => isForConversations(model) && (model.agents ?? AGENT_KINDS).includes(agent)),
  )
  const agents = AGENT_KINDS.filter((agent) => offers[agent].length)
  const address = withVersion(key.endpoint)
  // Pictures are made at the address of an agent, though none talks there.
  const routes = (agents.length ? agents : (['codex'] as const)).map((agent): [AgentKind, ProviderRouting] => {
    const wireProtocol = offers[agent].map((model) => protocolOf(model, agent)).find(Boolean)
    const usual = agent === 'pi' ? ({ wireProtocol: 'openai-chat' } as const) : {}
    return [
      agent,
      { upstream: address, authStrategy: 'api-key-header', ...usual, ...(wireProtocol && { wireProtocol }) },
    ]
  })
  const describe = (agent: AgentKind): CatalogModel[] =>
    offers[agent].map((model) => {
      const wireProtocol = protocolOf(model, agent)
      const route = wireProtocol && { route: { baseUrl: address, wireProtocol } }
      return { ...describeModel(model, known, agent), ...route }
    })
  const images = models.filter(({ mode }) => mode === 'image_generation').map((model) => describeModel(model, known))
  if (!agents.length && !images.length) return undefined
  return {
    id,
    name,
    source: 'organization',
    agents,
    auth: { method: 'managed' },
    access: { kind: 'managed' },
    routing: Object.fromEntries(routes),
    models: Object.fromEntries(agents.map((agent) => [agent, describe(agent)])),
    ...(images.length && { imageModels: images }),
  }
}
