import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { nameOfShared, type ReceivedShare, sharedProviderId } from '@marnu/maker-shared/channels/providerShares'
import {
  type CatalogModel,
  type CatalogProvider,
  REASONING_EFFORTS,
  type WireProtocol,
} from '@marnu/maker-shared/modelCatalog'
import { type JsonRecord, recordOf, recordsIn } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { isModelSelectableForNewRoute } from '@marnu/model-providers/modelSelection'
import { isReplaceable } from '@marnu/model-providers/standIns'
import { MAX_MODELS } from './limits'

type Offer = Readonly<Partial<Record<AgentKind, readonly CatalogModel[]>>>

/** The models that guests may ask for, by agent. Some logins are taken past the app, and nobody else can use those. */
export function offerOf({ agents, models, routing, source }: CatalogProvider): Offer {
  const offered = agents.flatMap((agent) => {
    if (!isReplaceable(routing[agent])) return []
    const isUsers = { userProvider: source === 'user' }
    const list = (models[agent] ?? []).filter((model) => isModelSelectableForNewRoute(model, isUsers))
    // Nothing of how the owner reaches them, or of what they cost.
    const told = list.slice(0, MAX_MODELS).flatMap((model) => readModel({ ...model }) ?? [])
    return told.length ? [[agent, told] as const] : []
  })
  return Object.fromEntries(offered)
}

/** Reads what another account's computer says. */
export function readOffer(value: unknown): Offer {
  const told = recordOf(value)
  const offered = AGENT_KINDS.flatMap((agent) => {
    const models = recordsIn(told[agent])
      .slice(0, MAX_MODELS)
      .flatMap((model) => readModel(model) ?? [])
    const ids = new Set<string>()
    const known = models.filter(({ id }) => !ids.has(id) && ids.add(id))
    return known.length ? [[agent, known] as const] : []
  })
  return Object.fromEntries(offered)
}

const FLAGS = ['effortsUnknown', 'supportsFastMode', 'supportsImageInput', 'reasoningRequired'] as const
const SIZES = ['contextWindow', 'contextWindowMax', 'maxOutput', 'sortOrder'] as const

function readModel(model: JsonRecord): CatalogModel | undefined {
  const { id, name, group, defaultEnabled, defaultEffort } = model
  if (typeof id !== 'string' || !/^[\w@][\w./:@+[\]-]{0,199}$/.test(id)) return undefined
  const efforts = REASONING_EFFORTS.filter((effort) => Array.isArray(model.efforts) && model.efforts.includes(effort))
  const flags = FLAGS.filter((flag) => typeof model[flag] === 'boolean').map((flag) => [flag, model[flag]])
  const sizes = SIZES.filter((size) => Number.isSafeInteger(model[size]) && Number(model[size]) >= 0)
  const usual = efforts.find((effort) => effort === defaultEffort)
  return {
    ...{ id, name: sanitizeSourceName(name) || id, efforts },
    ...(sanitizeSourceName(group) && { group: sanitizeSourceName(group) }),
    ...(usual && { defaultEffort: usual }),
    ...(defaultEnabled === false && { defaultEnabled }),
    ...Object.fromEntries(flags),
    ...Object.fromEntries(sizes.map((size) => [size, model[size]])),
  }
}

/** What each agent says by itself. The owner's computer puts it into the provider's words. */
const SPOKEN: Readonly<Record<AgentKind, WireProtocol>> = {
  'claude-code': 'anthropic-messages',
  codex: 'openai-responses',
  pi: 'anthropic-messages',
}

/** A provider of somebody else as one of the user's own. Its address is a name: requests go over the line. */
export function providerOf(share: ReceivedShare, offer: Offer): CatalogProvider {
  const agents = AGENT_KINDS.filter((agent) => offer[agent]?.length)
  const id = sharedProviderId(share.shareId)
  const routes = agents.map((agent) => [
    agent,
    { upstream: `https://${share.shareId.toLowerCase()}.invalid`, authStrategy: 'none', wireProtocol: SPOKEN[agent] },
  ])
  return {
    ...{ id, agents, models: offer, source: 'shared', auth: { method: 'none' } },
    name: nameOfShared(share),
    sharedBy: { name: share.owner.displayName, isPaused: share.status !== 'active' },
    routing: Object.fromEntries(routes),
  }
}
