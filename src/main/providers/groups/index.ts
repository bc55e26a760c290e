import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type ProviderGroups as GroupList, providerChannels } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { canonicalModelFamilyKey } from '@marnu/maker-shared/modelFamilies'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { findSameModel } from '@marnu/model-providers/sameModel'
import { isReplaceable } from '@marnu/model-providers/standIns'
import type { Accounts } from '../../accounts/types'
import { requireEnum, requireObject } from '../../foundation/arguments'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { ModelCatalogStore } from '../catalog/types'
import { createGroupStore, parseGroup } from './store'

/** A limit that is told to last longer may be lifted before, by a payment for instance. One refused request tells. */
const MAX_COOLING_MS = 3_600_000
const USUAL_COOLING_MS = 300_000
const MAX_REMEMBERED = 1000

export interface GroupRequest {
  /** What the session runs on. */
  readonly providerId: string
  readonly agent: AgentKind
  readonly sessionId: string
  readonly model: string
  /** Whether what the agent says can be put into the words of that provider. */
  readonly canReach: (provider: CatalogProvider, modelId: string) => boolean
}

type Served = Pick<GroupRequest, 'providerId' | 'sessionId' | 'model'>

export interface GroupMember {
  readonly providerId: string
  /** What this provider calls the model. */
  readonly model: string
}

export interface ProviderGroups {
  /** Who serves this request; nothing for a provider on its own. */
  pick(request: GroupRequest): GroupMember | undefined
  /** Who has served a session's requests for a model last; nothing for a provider on its own. */
  servedBy(request: Served): string | undefined
  /** A member has reached a limit. Answers who takes over, if anybody can. */
  noteLimit(request: GroupRequest, refused: GroupMember, resetAtMs: number | null): GroupMember | undefined
  dispose(): void
}

export interface ProviderGroupOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'getSafeDataOwnerPushStamp' | 'ownerScopedUserDataPath'>
  readonly catalog: Pick<ModelCatalogStore, 'getSelectableCatalog'>
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly isConnected: (provider: CatalogProvider) => boolean
  readonly now: () => number
  readonly log: Logger
}

export function createProviderGroups(options: ProviderGroupOptions): ProviderGroups {
  const { accounts, catalog, router, isConnected, now, log } = options
  const store = createGroupStore({
    filePath: () => accounts.ownerScopedUserDataPath('provider-groups.json'),
    hasOwner: () => accounts.getActiveAppSession().dataOwnerId !== null,
    log,
  })
  /** Limits are often those of a single model. */
  const cooling = new BoundedMap<string, { readonly providerId: string; readonly until: number }>(MAX_REMEMBERED)
  const coolingKey = ({ providerId, model }: GroupMember) => `${providerId}\n${model}`
  /** Another member would have to read the whole conversation anew, so a session stays with its own. */
  const serving = new BoundedMap<string, string>(MAX_REMEMBERED)
  const servingKey = ({ sessionId, providerId, model }: Served) =>
    [sessionId, providerId, canonicalModelFamilyKey(model)].join('\n')
  const lastPicked = new Map<string, string>()

  const isCooling = (member: GroupMember) => (cooling.get(coolingKey(member))?.until ?? 0) > now()

  function membersFor({ providerId, agent, model, canReach }: GroupRequest): readonly GroupMember[] {
    const group = store.read()[providerId]
    if (!group) return []
    const { providers } = catalog.getSelectableCatalog()
    const members = [providerId, ...group.members].flatMap((id): GroupMember[] => {
      const provider = providers.find((one) => one.id === id)
      if (!provider || !isReplaceable(provider.routing[agent])) return []
      const known = findSameModel(provider.models[agent], model)
      const isReady = known && !known.disabled && canReach(provider, known.id) && isConnected(provider)
      return isReady ? [{ providerId: id, model: known.id }] : []
    })
    // One that is switched off or has lost its key has reached no limit: the user has to hear of it.
    return members[0]?.providerId === providerId ? members : []
  }

  function choose(request: GroupRequest, members: readonly GroupMember[]): GroupMember | undefined {
    const ready = members.filter((member) => !isCooling(member))
    const { providerId } = request
    if (!ready.length) return members.toSorted((a, b) => endOf(a) - endOf(b))[0]
    if (store.read()[providerId]?.strategy !== 'round') return ready[0]
    const current = serving.get(servingKey(request))
    const own = ready.find((member) => member.providerId === current)
    if (own) return own
    const last = members.findIndex((member) => member.providerId === lastPicked.get(providerId))
    const next = ready.find((member) => members.indexOf(member) > last) ?? ready[0]
    if (next) lastPicked.set(providerId, next.providerId)
    return next
  }
  const endOf = (member: GroupMember) => cooling.get(coolingKey(member))?.until ?? 0

  function list(): GroupList {
    const still = [...cooling.values()].filter(({ until }) => until > now())
    return {
      groups: store.read(),
      cooling: Object.fromEntries(still.map(({ providerId, until }) => [providerId, until])),
    }
  }
  const tellChange = () =>
    router.push(providerChannels.providerGroup.onChanged, undefined, accounts.getSafeDataOwnerPushStamp())

  const stopServing = router.serve(providerChannels.providerGroup, {
    async command(_caller, value) {
      const command = requireObject(value, 'command')
      if (requireEnum(command.action, ['list', 'set'], 'action') === 'list') return list()
      const { providerId } = command
      if (!isProviderId(providerId)) return throwIpcError('INVALID_PARAMS', 'Invalid provider id')
      const group = parseGroup(providerId, command.group)
      if (!group) return throwIpcError('INVALID_PARAMS', 'Invalid provider group')
      await store.write(providerId, group)
      tellChange()
      return list()
    },
  })

  function pick(request: GroupRequest): GroupMember | undefined {
    const member = choose(request, membersFor(request))
    if (member) serving.set(servingKey(request), member.providerId)
    else serving.delete(servingKey(request))
    return member
  }

  return {
    pick,
    servedBy: (request) => serving.get(servingKey(request)),
    noteLimit(request, refused, resetAtMs) {
      const until = Math.min(resetAtMs ?? now() + USUAL_COOLING_MS, now() + MAX_COOLING_MS)
      cooling.set(coolingKey(refused), { providerId: refused.providerId, until })
      const next = membersFor(request).some((member) => !isCooling(member)) ? pick(request) : undefined
      log.info('a provider has reached a limit', { providerId: refused.providerId, until, next: next?.providerId })
      tellChange()
      return next
    },
    dispose: stopServing,
  }
}
