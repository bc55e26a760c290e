import type { OwnedShare, ShareRequest } from '@marnu/maker-shared/channels/providerShares'
import type { ScopedPeer } from '../../deviceLink/types'
import { type Clock, steadyNow } from '../../foundation/clock'
import type { Logger } from '../../foundation/types'
import { GuestDenied } from './guestDenial'
import { FAST_POLL_MS, HOT_MS, RECHECK_MS, SLOW_POLL_MS } from './limits'
import { createPolling } from './polling'
import type { ShareService } from './shareService'

export interface GuestAccess {
  readonly shareId: string
  readonly memberId: string
  readonly providerId: string
}

export interface OwnedSharesOptions {
  readonly service: Pick<ShareService, 'listOwned'>
  readonly selfDeviceId: string
  readonly onChanged: () => void
  readonly onRequested: (share: OwnedShare, request: ShareRequest) => void
  /** A guest may ask for nothing more, until further notice or for good. */
  readonly onRevoked: (memberId: string, reason: 'paused' | 'ended') => void
  readonly clock: Clock
  readonly log: Logger
}

/** Which providers of this computer others may use, and who they are. */
export function createOwnedShares(options: OwnedSharesOptions) {
  const { service, selfDeviceId, onChanged, onRequested, onRevoked, clock, log } = options
  const knownRequests = new Set<string>()
  /** Members whom the owner has shut out here, until the service says the same. */
  const barred = new Map<string, 'paused' | 'ended'>()
  let shares: readonly OwnedShare[] | undefined
  let hotUntil = 0
  let refreshedAt = Number.NEGATIVE_INFINITY

  const statuses = (list: readonly OwnedShare[]) =>
    new Map(list.flatMap(({ members }) => members.map(({ memberId, status }) => [memberId, status] as const)))

  function apply(listed: readonly OwnedShare[]): void {
    const next = listed.filter(({ hostDeviceId }) => hostDeviceId === selfDeviceId)
    const before = shares ?? []
    const now = statuses(next)
    const isSame = shares !== undefined && JSON.stringify(next) === JSON.stringify(before)
    shares = next
    for (const [memberId, status] of statuses(before)) {
      if (!now.has(memberId)) onRevoked(memberId, 'ended')
      else if (status === 'active' && now.get(memberId) === 'paused') onRevoked(memberId, 'paused')
    }
    for (const [memberId, reason] of barred) {
      if (!now.has(memberId) || now.get(memberId) === reason) barred.delete(memberId)
    }
    for (const share of next) {
      for (const request of share.requests) {
        if (knownRequests.has(request.requestId)) continue
        knownRequests.add(request.requestId)
        onRequested(share, request)
      }
    }
    if (!isSame) onChanged()
  }

  const polling = createPolling({
    async read() {
      try {
        const listed = await service.listOwned()
        if (!polling.isOver()) apply(listed)
      } finally {
        refreshedAt = steadyNow()
      }
    },
    nextAfter() {
      // Who shares nothing needs not look; while that isn't known, somebody may be waiting at the door.
      if (shares?.length === 0) return undefined
      const isHot = hotUntil > steadyNow() || shares?.some(({ requests }) => requests.length)
      return isHot ? FAST_POLL_MS : SLOW_POLL_MS
    },
    ...{ clock, log, label: 'provider share snapshot' },
  })

  function look(peer: ScopedPeer): GuestAccess | GuestDenied {
    // Nobody knows yet who is in, or it is for somebody else to say.
    if (polling.isOver() || !shares) return new GuestDenied('off')
    if (peer.scope !== 'providerShare' || peer.role !== 'guest') return new GuestDenied('ended')
    const { scopeId: shareId, memberId, deviceId } = peer
    const share = deviceId === selfDeviceId ? undefined : shares.find((one) => one.shareId === shareId)
    const member = share?.members.find((one) => one.memberId === memberId)
    if (!share || !member) return new GuestDenied('ended')
    const bar = barred.get(memberId)
    if (bar) return new GuestDenied(bar)
    if (member.status !== 'active') return new GuestDenied('paused')
    return { shareId, memberId, providerId: share.providerId }
  }

  return {
    list: (): readonly OwnedShare[] =>
      (shares ?? []).map((share) => ({
        ...share,
        members: share.members.map((one) => (barred.has(one.memberId) ? { ...one, status: 'paused' } : one)),
      })),
    /** Holds from now on, whether or not the service can be reached. */
    bar: (memberId: string, reason: 'paused' | 'ended'): void => void barred.set(memberId, reason),
    unbar: (memberId: string): void => void barred.delete(memberId),
    refresh: polling.refreshAnew,
    /** Somebody has a new link. */
    expectGuests(): void {
      hotUntil = steadyNow() + HOT_MS
      polling.schedule()
    },
    /** Throws `GuestDenied` for whoever may have nothing now. */
    async checkGuestAccess(peer: ScopedPeer): Promise<GuestAccess> {
      const found = look(peer)
      if (!(found instanceof GuestDenied)) return found
      if (polling.isOver() || steadyNow() - refreshedAt < RECHECK_MS) throw found
      await polling.refresh('unknown guest')
      const now = look(peer)
      if (now instanceof GuestDenied) throw now
      return now
    },
    dispose: polling.dispose,
  }
}
