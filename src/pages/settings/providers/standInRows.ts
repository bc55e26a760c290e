/*
 * Works out which providers stand in for a given one or could, on this computer and on others that
 * lend theirs, and puts the state of each into words. standInsFor builds the rows, and
 * describeStandIn takes one of them with the host's figures on groups and spending. Both depend on
 * the ids agreeing: a provider of another computer goes by its device key in the members, the rows
 * and the figures alike.
 */
import type { DailySpending, LendingComputer, ProviderGroups, ProviderView } from '@marnu/maker-shared/channels'
import { deviceMemberKey, readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import { sharedModels } from '@marnu/model-providers/standIns'
import { formatTokens, tokensOf } from '../../common/money'
import { timeAgo } from '../../common/timeAgo'
import { currentLocale, type Translate } from '../../texts'

/** A provider that stands in for another one, or could. */
export interface StandIn {
  readonly id: string
  readonly name: string
  readonly isMember?: boolean
  /** Models that both have. */
  readonly count?: number
  /** Where it is, unless it is one of this computer. */
  readonly computer?: Pick<LendingComputer, 'name' | 'away' | 'lastSeenAt'>
  /** It isn't there any more, or has lost its login. */
  readonly isGone?: boolean
}

interface Known {
  readonly members: readonly string[]
  /** Of this computer. */
  readonly providers: readonly ProviderView[]
  readonly computers: readonly LendingComputer[]
}

/** First those that stand in, in their order, then all others that could. */
export function standInsFor(
  provider: ProviderView,
  { members, providers, computers }: Known,
): readonly (StandIn & { readonly isMember: boolean })[] {
  const here = providers.filter(({ id }) => id !== provider.id).map((other) => ({ id: other.id, other }))
  // The key includes the device, so providers with the same id on two computers remain two rows. A
  // row from here has no computer, and that is how whyPassedOver tells them apart.
  const there = computers.flatMap((computer) =>
    computer.providers.map((other) => {
      const { deviceId } = computer
      return { id: deviceMemberKey({ deviceId, providerId: other.id }), other, computer }
    }),
  )
  const known = [...here, ...there].map(({ other, ...place }) => {
    // A provider that is disconnected or suspended counts as sharing nothing, which also keeps it
    // out of the candidates below.
    const count = other.connected && !other.suspended ? sharedModels(provider, other).length : 0
    return { ...place, name: other.name, count, isGone: !other.connected || other.suspended }
  })
  // A member that no list contains still gets a row, so that the user sees it. An id that isn't a
  // device key serves as its own name.
  const unknown = (id: string): StandIn => {
    const there = readDeviceMember(id)
    if (!there) return { id, name: id, isGone: true }
    const computer = computers.find(({ deviceId }) => deviceId === there.deviceId)
    const name = providers.find((one) => one.id === there.providerId)?.name ?? there.providerId
    // A computer that isn't listed counts as offline, last seen at no known time, and is named by
    // the first eight characters of its id.
    const place = computer ?? { name: there.deviceId.slice(0, 8), lastSeenAt: null, away: 'offline' as const }
    return { id, name, computer: place, isGone: true }
  }
  // Members keep their order and stay even with no model in common. Others follow, those of this
  // computer first, if they share at least one model and aren't members already.
  return [
    ...members.map((id) => ({ ...(known.find((one) => one.id === id) ?? unknown(id)), isMember: true })),
    ...known.filter(({ id, count }) => count > 0 && !members.includes(id)).map((one) => ({ ...one, isMember: false })),
  ]
}

interface Facts {
  readonly groups: ProviderGroups
  readonly days: readonly DailySpending[]
}

/** Why it is passed over just now, or else what it can do, and what it has done. */
export function describeStandIn(t: Translate, standIn: StandIn, { groups, days }: Facts): string | undefined {
  const { id, isMember, count } = standIn
  const sessions = groups.sessions[id]
  const why = whyPassedOver(t, standIn, groups)
  const tokens = days.filter(({ providerId }) => providerId === id).reduce((sum, day) => sum + tokensOf(day), 0)
  // A reason takes the place of the model count and the sessions, but tokens used by a member are
  // shown beside it. Zero sessions or tokens are falsy and drop out: one shared model, two
  // sessions and no tokens give 'shared 1 · sessions 2' in the test's wording.
  const words = [
    why ?? (count !== undefined && t('settings.providers.group.shared', { count })),
    !why && isMember && sessions && t('settings.providers.group.sessions', { count: sessions }),
    isMember && tokens && t('settings.providers.group.used', { tokens: formatTokens(tokens) }),
  ]
  return words.filter(Boolean).join(' · ') || undefined
}

/**
 * The first reason that applies wins: the computer is away, the provider is gone, then cooling,
 * then failing. A provider on an absent computer is thus described by the computer, whatever its
 * own state.
 */
function whyPassedOver(t: Translate, { id, computer, isGone }: StandIn, groups: ProviderGroups): string | undefined {
  const { name, away, lastSeenAt } = computer ?? {}
  if (away) {
    const why = t(`settings.providers.group.away.${away}`, { computer: name ?? '' })
    // The time last seen is added just for an offline computer, and only if it is known.
    if (away !== 'offline' || !lastSeenAt) return why
    return `${why} ${t('devices.settings.lastSeen', { when: timeAgo(lastSeenAt, Date.now(), currentLocale()) })}`
  }
  if (isGone) return t('settings.providers.group.gone')
  const until = groups.cooling[id] ?? groups.failing[id]
  if (!until) return undefined
  const time = new Intl.DateTimeFormat(currentLocale(), { timeStyle: 'short' }).format(until)
  return t(`settings.providers.group.${groups.cooling[id] ? 'cooling' : 'failing'}`, { time })
}
