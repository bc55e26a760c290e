/*
 * Ties the app to the models of the cloud, and agents to a web search that runs on them.
 * connectGateway makes the access object at once, while the gateway behind it loads on demand;
 * each opened owner in cloud mode has his work begun there and ended when he goes.
 * connectWebSearch takes that access object and offers its tool while there are credentials and a
 * fitting model. A null from the first makes the second do nothing.
 */
import { modelAccessChannels } from '@marnu/maker-shared/channels'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { isModelSelectableForNewRoute } from '@marnu/model-providers/modelSelection'
import type { Cloud } from '../cloud'
import { createLogger } from '../foundation/logger'
import { createGatewayAccess } from '../gateway/access'
import type { GatewayAccess } from '../gateway/types'
import type { Core } from './core'
import type { Data } from './data'
import type { Models } from './models'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/** The models of the company's cloud. Null where the app knows none: nothing of it loads then. */
export function connectGateway(
  core: Core,
  { captureOwner }: Data,
  { providers }: Models,
  cloud: (() => Promise<Cloud>) | null,
): GatewayAccess | null {
  const { router, accounts, network } = core
  const { modelAccess } = modelAccessChannels
  if (!cloud) {
    // The windows can still ask without a cloud, and are told that nothing goes on.
    router.handle(modelAccess.readStatus, () => ({ state: 'idle', accountTier: null }) as const)
    router.serveLater(modelAccessChannels, async () => {})
    return null
  }
  const access = createGatewayAccess({ accounts, providers, log: createLogger('modelAccess') })
  const gateway = createOnDemand(core)('gateway', modelAccessChannels, async () => {
    const [{ createGateway }, account] = await Promise.all([import('../gateway'), cloud()])
    return createGateway({ accounts, providers, cloud: account, network, router, captureOwner, access })
  })

  // Already settled, so that a first answer asked for before any owner has opened does not hang
  // here.
  let beginning: Promise<void> = Promise.resolve()
  access.firstAnswer.set(async () => {
    // This settles after beginForOwner has run or the load has failed, so nextAnswer is not asked
    // for ahead of the owner's beginning.
    await beginning
    await (await gateway()).nextAnswer()
  })
  accounts.onOwnerOpened(() => {
    if (accounts.getActiveAppSession().mode !== 'cloud') return undefined
    let end = () => {}
    // The owner may go while the gateway still loads. Then end is still the empty function, and
    // this flag keeps beginForOwner from starting work that nobody would end.
    let hasEnded = false
    beginning = gateway().then(
      ({ beginForOwner }) => {
        if (!hasEnded) end = beginForOwner()
      },
      (error) => core.log.error('the models of the account are not asked for', error),
    )
    return () => {
      hasEnded = true
      end()
    }
  })
  return access
}

/** Agents search the web with the account of whoever is signed in. */
export function connectWebSearch(
  { network }: Core,
  { providers }: Models,
  { tools, consent, refreshAgents }: Sessions,
  gateway: GatewayAccess | null,
): void {
  if (!gateway) return
  const offered = () => {
    const provider = providers.catalog.getSelectableCatalog().providers.find(({ id }) => id === GATEWAY_PROVIDER_ID)
    return provider?.models['claude-code']?.filter((model) => isModelSelectableForNewRoute(model)) ?? []
  }
  /** The search is a tool of the models that are Anthropic's; a small one reads as well and costs less. */
  const searchModel = () => {
    const ids = offered().map(({ id }) => id)
    // The name must start the id or follow a slash: vendor/claude-haiku counts, my-claude-haiku
    // does not.
    const claudes = ids.filter((id) => /(^|\/)claude-/.test(id))
    // Without any such model this is undefined, and canSearch turns false.
    return claudes.find((id) => id.includes('haiku')) ?? claudes.find((id) => id.includes('sonnet')) ?? claudes[0]
  }
  const searchTools = loadOnce(async () => {
    const { createWebSearchTools } = await import('../tools/webSearch')
    return createWebSearchTools({
      credentials: gateway.ready,
      renewKey: gateway.renew,
      model: searchModel,
      fetch: network.fetch,
      consent,
    })
  })
  const canSearch = () => gateway.credentials() !== null && searchModel() !== undefined
  /** Undefined until an agent has asked for its tools. */
  let isOffered: boolean | undefined
  tools.addSource(async () => {
    // Remembers what the agents were last told, for the comparison when the providers change.
    isOffered = canSearch()
    return isOffered ? [await searchTools()] : []
  })
  // Agents learn of their tools when their process starts.
  providers.onProvidersChanged(() => {
    // Nobody has asked for tools yet, or the result is the same: restarting agents would gain
    // nothing. Past this line the two values differ, so flipping isOffered makes it equal to
    // canSearch().
    if (isOffered === undefined || isOffered === canSearch()) return
    isOffered = !isOffered
    refreshAgents()
  })
}
