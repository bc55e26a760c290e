import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { TokenCounts } from '@marnu/maker-shared/channels'
import { type ProviderGroups as GroupList, providerChannels } from '@marnu/maker-shared/channels/providers'
import { type DeviceMember, readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { canonicalModelFamilyKey } from '@marnu/maker-shared/modelFamilies'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { findSameModel } from '@marnu/model-providers/sameModel'
import { isReplaceable } from '@marnu/model-providers/standIns'
import type { Accounts } from '../../accounts/types'
import { requireBoolean, requireEnum, requireObject } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import type { ModelCatalogStore } from '../catalog/types'
import type { AnswerElsewhere } from '../types'
import { chooseMember } from './chooseMember'
import { createGroupStore, parseGroup } from './groupStore'
import { createLentProviders } from './lentProviders'
import { type ComputerLine, createOtherComputers } from './otherComputers'
import { type AskedModel, type ServedRequest, ServedRequests } from './servedRequests'

export type { ComputerLine } from './otherComputers'
export type { AskedModel, ServedRequest } from './servedRequests'

/** A limit that is told to last longer may be lifted before, by a payment for instance. One refused request tells. */
const MAX_COOLING_MS = 3_600_000
const USUAL_COOLING_MS = 300_000
/** What another computer can't do now it may do soon. */
const FAILED_MS = 60_000
const MAX_REMEMBERED = 1000
/** A session that has asked for nothing since then has ended its turn. */
const BUSY_MS = 120_000

export interface GroupRequest extends AskedModel {
  readonly agent: AgentKind
  /** Whether what the agent says can be put into the words of that provider. */
  readonly canReach: (provider: CatalogProvider, modelId: string) => boolean
}

export interface GroupMember {
  readonly providerId: string
  /** What this provider calls the model. */
  readonly model: string
}

interface Cooling {
  readonly providerId: string
  readonly until: number
  /** No limit: it has not answered. */
  readonly hasFailed?: boolean
}

interface Serving {
  readonly sessionId: string
  readonly memberId: string
  readonly at: number
}

export interface ProviderGroups {
  /** For a provider that has stand-ins on other computers: one has to know what they can do before anybody is picked. */
  prepare(providerId: string): Promise<void>
  /** Has a member on another computer answer. */
  readonly answer: AnswerElsewhere
  /** Who serves this request; nothing for a provider on its own. */
  pick(request: GroupRequest): GroupMember | undefined
  /** Takes what a member counts for a request, as often as that grows. */
  noteRequest(request: GroupRequest, member: GroupMember): (tokens: TokenCounts) => void
  /** Who has served a session's requests for a model last; nothing for a provider on its own. */
  servedBy(asked: AskedModel): string | undefined
  /** The requests for a model since the session's last turn ended, each with who has served it. */
  servedRequests(asked: AskedModel): readonly ServedRequest[]
  noteTurnEnd(sessionId: string): void
  /** A member has reached a limit. Answers who takes over, if anybody can. */
  noteLimit(request: GroupRequest, refused: GroupMember, resetAtMs: number | null): GroupMember | undefined
  /** Another computer has not answered, or could not. Answers who takes over, if anybody can. */
  noteFailure(request: GroupRequest, failed: GroupMember): GroupMember | undefined
  /** The limits of another owner's keys are others, and so are his computers. */
  forgetLimits(): void
  /** The account's other computers. Null without an account. */
  readonly computerLine: Hook<() => Promise<ComputerLine | null>>
  /** A computer has come back that stands in for these providers. */
  readonly onStandInBack: Hook<(providerIds: readonly string[]) => void>
  standInsOf(providerId: string): readonly string[]
  /** Tells which providers of this computer the account's other ones may use now. */
  lentReader(): (providerId: string) => boolean
  /** Aborted once they may not any more; nothing where they may not now. */
  whileLent(providerId: string): AbortSignal | undefined
  dispose(): void
}

export interface ProviderGroupOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerScopedUserDataPath'>
  readonly captureOwner: CaptureOwner
  readonly catalog: Pick<ModelCatalogStore, 'getSelectableCatalog'>
  readonly router: Pick<Router, 'serve'>
  readonly isConnected: (provider: CatalogProvider) => boolean
  /** How much of a subscription is used; undefined where there is none, or nobody knows. */
  readonly usedPercent: (providerId: string, model: string) => number | undefined
  readonly now: () => number
  readonly random?: () => number
  readonly log: Logger
}

export function createProviderGroups(options: ProviderGroupOptions): ProviderGroups {
  const { accounts, captureOwner, catalog, router, isConnected, usedPercent, now, random = Math.random, log } = options
  const hasOwner = () => accounts.getActiveAppSession().dataOwnerId !== null
  const store = createGroupStore({
    filePath: () => accounts.ownerScopedUserDataPath('provider-groups.json'),
    ...{ hasOwner, log },
  })
  const lent = createLentProviders({
    filePath: () => accounts.ownerScopedUserDataPath('remote-provider-access.json'),
    ...{ hasOwner, log },
  })
  const tellChange = () => captureOwner().push(providerChannels.providerGroup.onChanged, undefined)
  const computerLine = createHook<() => Promise<ComputerLine | null>>(async () => null)
  const onStandInBack = createHook<(providerIds: readonly string[]) => void>(() => {})
  const computers = createOtherComputers({
    openLine: computerLine.call,
    onChange: tellChange,
    onBack(deviceId) {
      const isThere = (id: string) => readDeviceMember(id)?.deviceId === deviceId
      const groups = Object.entries(store.read()).filter(([, { members }]) => members.some(isThere))
      if (groups.length) onStandInBack.call(groups.map(([providerId]) => providerId))
    },
    now,
    log,
  })
  /** Limits are often those of a single model. */
  const cooling = new BoundedMap<string, Cooling>(MAX_REMEMBERED)
  const coolingKey = ({ providerId, model }: GroupMember) => `${providerId}\n${model}`
  /** Another member would have to read the whole conversation anew, so a session stays with its own. */
  const serving = new BoundedMap<string, Serving>(MAX_REMEMBERED)
  const servingKey = ({ sessionId, providerId, model }: AskedModel) =>
    [sessionId, providerId, canonicalModelFamilyKey(model)].join('\n')
  const served = new ServedRequests()
  const lastPicked = new Map<string, string>()

  const isCooling = (member: GroupMember) => (cooling.get(coolingKey(member))?.until ?? 0) > now()

  function membersFor({ providerId, agent, model, canReach }: GroupRequest): readonly GroupMember[] {
    const group = store.read()[providerId]
    if (!group) return []
    const { providers } = catalog.getSelectableCatalog()
    const members = [providerId, ...group.members].flatMap((id): GroupMember[] => {
      const there = readDeviceMember(id)
      const provider = there ? findThere(there) : providers.find((one) => one.id === id)
      if (!provider || !isReplaceable(provider.routing[agent])) return []
      const known = findSameModel(provider.models[agent], model)
      const isReady = known && !known.disabled && canReach(provider, known.id) && (there || isConnected(provider))
      return isReady ? [{ providerId: id, model: known.id }] : []
    })
    // One that is switched off or has lost its key has reached no limit: the user has to hear of it.
    return members[0]?.providerId === providerId ? members : []
  }

  /** Another computer tells all but headers of its routes, which it adds itself. */
  const findThere = ({ deviceId, providerId }: DeviceMember) =>
    computers.find(deviceId, providerId) as CatalogProvider | undefined

  function choose(request: GroupRequest, members: readonly GroupMember[]): GroupMember | undefined {
    const ready = members.filter((member) => !isCooling(member))
    const { providerId } = request
    const group = store.read()[providerId]
    if (!ready.length || !group) return members.toSorted((a, b) => endOf(a) - endOf(b))[0]
    const current = serving.get(servingKey(request))?.memberId
    const own = group.strategy !== 'order' && ready.find((member) => member.providerId === current)
    if (own) return own
    const candidates = ready.map((member) => ({
      providerId: member.providerId,
      sessions: countSessions(member.providerId),
      usedPercent: usedPercent(member.providerId, member.model),
    }))
    const order = members.map((member) => member.providerId)
    const next = chooseMember(candidates, { group, last: lastPicked.get(providerId), order, random })
    if (next) lastPicked.set(providerId, next.providerId)
    return ready.find((member) => member.providerId === next?.providerId)
  }
  function countSessions(memberId: string): number {
    const since = now() - BUSY_MS
    const busy = [...serving.values()].filter((one) => one.memberId === memberId && one.at > since)
    return new Set(busy.map(({ sessionId }) => sessionId)).size
  }
  const endOf = (member: GroupMember) => cooling.get(coolingKey(member))?.until ?? 0

  function list(): GroupList {
    const still = [...cooling.values()].filter(({ until }) => until > now())
    const endsOf = (isWanted: (one: Cooling) => boolean) =>
      Object.fromEntries(still.filter(isWanted).map(({ providerId, until }) => [providerId, until]))
    const served = new Set([...serving.values()].map(({ memberId }) => memberId))
    return {
      groups: store.read(),
      cooling: endsOf(({ hasFailed }) => !hasFailed),
      failing: endsOf(({ hasFailed = false }) => hasFailed),
      sessions: Object.fromEntries([...served].map((id) => [id, countSessions(id)])),
    }
  }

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
    listComputers: (_caller, isAnew) => computers.list(isAnew === true),
    async setLent(_caller, providerId, isLent) {
      if (!isProviderId(providerId)) return throwIpcError('INVALID_PARAMS', 'Invalid provider id')
      await lent.set(providerId, requireBoolean(isLent, 'isLent'))
      captureOwner().push(providerChannels.maker.onProvidersChanged, undefined)
    },
  })

  function pick(request: GroupRequest): GroupMember | undefined {
    const member = choose(request, membersFor(request))
    const { sessionId } = request
    if (member) serving.set(servingKey(request), { sessionId, memberId: member.providerId, at: now() })
    else serving.delete(servingKey(request))
    return member
  }

  function cool(request: GroupRequest, member: GroupMember, entry: Omit<Cooling, 'providerId'>) {
    const { providerId } = member
    cooling.set(coolingKey(member), { providerId, ...entry })
    const next = membersFor(request).some((one) => !isCooling(one)) ? pick(request) : undefined
    log.info('a provider is passed over', { providerId, ...entry, next: next?.providerId })
    tellChange()
    return next
  }

  return {
    async prepare(providerId) {
      if (store.read()[providerId]?.members.some(readDeviceMember)) await computers.prepare()
    },
    pick,
    async answer(request, signal) {
      const there = readDeviceMember(request.providerId)
      if (!there) throw new Error('no other computer is named')
      return computers.answer(there.deviceId, { ...request, providerId: there.providerId }, signal)
    },
    noteRequest: (request, member) => served.begin(request, member.providerId),
    servedBy: (asked) => serving.get(servingKey(asked))?.memberId,
    servedRequests: (asked) => served.of(asked),
    noteTurnEnd: (sessionId) => served.forget(sessionId),
    noteLimit(request, refused, resetAtMs) {
      return cool(request, refused, {
        until: Math.min(resetAtMs ?? now() + USUAL_COOLING_MS, now() + MAX_COOLING_MS),
      })
    },
    noteFailure: (request, failed) => cool(request, failed, { until: now() + FAILED_MS, hasFailed: true }),
    forgetLimits() {
      cooling.clear()
      computers.forget()
    },
    computerLine,
    onStandInBack,
    standInsOf: (providerId) => store.read()[providerId]?.members ?? [],
    lentReader: lent.reader,
    whileLent: lent.whileLent,
    dispose: stopServing,
  }
}
