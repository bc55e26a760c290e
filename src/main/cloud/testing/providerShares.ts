/*
 * Lets the owner of a provider open it to other people, one invitation at a time. The owner
 * creates a share and an invitation; the invited person trades that invitation and an identity
 * card for a pending request, and the owner's approval turns the request into a member. Shares,
 * invitations, requests and cards live in maps that the routes have in common, and requests and
 * invitations point at the share object itself. The relay learns of a share through
 * `relay.scopes`, which holds the share's own map of devices.
 */
import { createHash, randomBytes, randomInt, randomUUID } from 'node:crypto'
import type { linkedDevices } from './deviceLink'
import { type Answer, type AskedRequest, type CloudState, type Person, type Realm, type Routes, refuse } from './state'

const P = '/api/device-link/provider-shares'
const INVITATION_LIFETIME_MS = 7 * 24 * 3_600_000
const REQUEST_LIFETIME_MS = 24 * 3_600_000

interface Share {
  readonly realm: Realm
  readonly shareId: string
  readonly providerId: string
  readonly providerLabel: string
  readonly hostDeviceId: string
  readonly createdAt: number
  readonly owner: Person
  /**
   * By member id, which is new with each approval. `devices` uses the same keys, so the two have
   * to be changed together.
   */
  readonly members: Map<string, Member>
  /** The devices through which members use it, as the relay knows them. */
  readonly devices: Map<string, string>
}

interface Member {
  readonly memberId: string
  readonly person: Person
  status: 'active' | 'paused'
  readonly joinedAt: number
}

interface JoinRequest {
  readonly requestId: string
  readonly share: Share
  readonly person: Person
  readonly deviceId: string
  readonly pairingCode: string
  readonly createdAt: number
  readonly expiresAt: number
  /**
   * 'expired' is never stored: `statusOf` works it out, so read the status through it and not from
   * this field.
   */
  status: 'pending' | 'approved' | 'rejected' | 'withdrawn' | 'expired'
  /**
   * Set on approval only.
   */
  memberId?: string
}

interface Invitation {
  readonly share: Share
  readonly expiresAt: number
  isUsed: boolean
}

/** Providers of one account that others may use: who has shared what, who asks to be let in, and who is. */
export function providerShares(state: CloudState, relay: ReturnType<typeof linkedDevices>) {
  const shares = new Map<string, Share>()
  const invitations = new Map<string, Invitation>()
  const requests = new Map<string, JoinRequest>()
  /** Each serves once, for the person who got it and the link for which it was asked. */
  const cards = new Map<string, { readonly person: Person; readonly nonce: unknown }>()

  // The first membership speaks for the person. Without one, the name is empty and there is no
  // picture.
  const personOf = ({ memberships }: Person) => {
    const [{ displayName, avatarUrl } = { displayName: '', avatarUrl: null }] = memberships
    return { displayName, avatarUrl }
  }
  const nameOf = (deviceId: string) => relay.nameOf(deviceId) ?? deviceId
  // Expiry is worked out at each reading, so moving the clock of the state forward takes effect at
  // once and no timer is needed. At exactly `expiresAt` a request is still pending.
  const statusOf = (request: JoinRequest) =>
    request.status === 'pending' && request.expiresAt < state.now() ? 'expired' : request.status

  // What the owner sees. `person` is taken out of each member and request and replaced by name and
  // picture, so that mail address and passport id do not go out with it. Requests that are
  // settled, withdrawn or expired are left out.
  const owned = (share: Share) => ({
    ...{ shareId: share.shareId, providerId: share.providerId, providerLabel: share.providerLabel },
    ...{ hostDeviceId: share.hostDeviceId, createdAt: share.createdAt },
    members: [...share.members.values()].map(({ person, ...member }) => ({ ...personOf(person), ...member })),
    requests: [...requests.values()]
      .filter((request) => request.share === share && statusOf(request) === 'pending')
      .map(({ person, requestId, pairingCode, createdAt, expiresAt }) => ({
        ...personOf(person),
        ...{ requestId, pairingCode, createdAt, expiresAt },
      })),
  })
  // What a member sees. The name of the host and whether it is online are asked of the relay each
  // time, so they are as fresh as the call.
  const received = (share: Share, { memberId, status }: Member) => ({
    ...{ shareId: share.shareId, memberId, providerId: share.providerId, providerLabel: share.providerLabel, status },
    ...{ hostDeviceId: share.hostDeviceId, deviceName: nameOf(share.hostDeviceId), owner: personOf(share.owner) },
    ...{ hostOnline: relay.isOnline(share.hostDeviceId), hostCapable: true },
  })
  // What the person who asked sees. Member id and share id appear only once the request is
  // approved; until then the spread adds nothing.
  const told = (request: JoinRequest) => {
    const { requestId, pairingCode, expiresAt, memberId, share } = request
    const status = statusOf(request)
    return {
      ...{ requestId, status, pairingCode, expiresAt },
      ...(memberId !== undefined && { memberId, shareId: share.shareId }),
    }
  }

  type Asking = { readonly person: Person; readonly deviceId?: string }
  /** For whoever is signed in. */
  const forSignedIn =
    (answer: (asks: Asking, request: AskedRequest, ...parts: string[]) => Answer): Routes[string] =>
    (request, ...parts) => {
      const asks = state.whoAsks(request)
      return asks ? answer(asks, request, ...parts) : refuse(401, 'UNAUTHORIZED')
    }
  /** For whoever has shared it. Nobody else learns that it is there. */
  const forOwner = (answer: (share: Share, request: AskedRequest, id: string) => Answer, which: typeof shareOf) =>
    forSignedIn(({ person }, request, id = '') => {
      // `which` leads from the id in the path to its share, since that id may be one of a share, a
      // request or a member. An unknown id and somebody else's share end in the same 404, and
      // `answer` runs only for the owner.
      const share = which(id)
      return share?.owner === person ? answer(share, request, id) : refuse(404, 'NOT_FOUND')
    })
  const shareOf = (id: string) => shares.get(id)
  const shareOfRequest = (id: string) => requests.get(id)?.share
  // Searches all shares, because a member id does not tell which one it belongs to. Once the
  // member is removed it finds nothing.
  const shareOfMember = (id: string) => [...shares.values()].find(({ members }) => members.has(id))

  // Only a pending request can be decided. A second approval gets 409 and so cannot make a second
  // member out of one request; the same goes for one that was withdrawn or has expired.
  function settle(id: string, status: 'approved' | 'rejected'): Answer {
    const request = requests.get(id)
    if (!request || statusOf(request) !== 'pending') return refuse(409, 'CONFLICT')
    request.status = status
    const { share, person, deviceId } = request
    if (status === 'approved') {
      // Kept on the request as well, so that the person who asked learns it through `told` when
      // they next look.
      request.memberId = randomUUID()
      share.members.set(request.memberId, {
        ...{ memberId: request.memberId, person, status: 'active', joinedAt: state.now() },
      })
      // The member starts with the device from which they asked. Listing what they have received
      // may change it later.
      share.devices.set(request.memberId, deviceId)
    }
    return { body: owned(share) }
  }

  // Serves both the owner who removes and the member who leaves. The person may ask again
  // afterwards, but needs a new invitation, as the old one stays used.
  function removeMember(share: Share, memberId: string): Answer {
    share.members.delete(memberId)
    share.devices.delete(memberId)
    return { body: owned(share) }
  }

  function setStatus(share: Share, memberId: string, status: Member['status']): Answer {
    const member = share.members.get(memberId)
    if (member) member.status = status
    return { body: owned(share) }
  }

  // Gives either the invitation or a finished refusal; callers tell them apart by the `share` key,
  // which an Answer does not have. Unknown, from another realm and belonging to a deleted share
  // all give 404. Used and expired ones pass, because the preview shows those states and the
  // request route has its own codes for them.
  function invited({ body, realm }: AskedRequest): Invitation | Answer {
    const invitation = invitations.get(String(body.invitation))
    if (!invitation || invitation.share.realm !== realm || !shares.has(invitation.share.shareId))
      return refuse(404, 'NOT_FOUND')
    return invitation
  }

  const routes: Routes = {
    'POST /api/me/identity-card': forSignedIn(({ person }, { body }) => {
      if (body.audience !== 'marnu-provider-share') return refuse(400, 'BAD_REQUEST')
      const card = randomBytes(24).toString('base64url')
      // The nonce is kept as it came. It is compared only when somebody asks to join.
      cards.set(card, { person, nonce: body.nonce })
      return { body: { card } }
    }),
    // Whoever has an account in another region comes with a card of that one, and gets something that is good for shares.
    [`POST ${P}/guest-credentials`]: ({ body }) => {
      const card = cards.get(String(body.identityCard))
      // Taken away before anything is checked, so that a card cannot be presented twice.
      cards.delete(String(body.identityCard))
      if (!card) return refuse(403, 'PROVIDER_SHARE_IDENTITY_INVALID')
      // The device id is made from the passport id, so every credential of one guest stands for
      // the same device. Without a device id the request route would refuse the guest.
      const credential = state.issueAccess(card.person, undefined, `guest-${card.person.passportId}`)
      // The lifetime is in seconds and the clock in milliseconds: 3600 becomes 3,600,000.
      return { body: { credential, expiresAt: state.now() + state.accessLifetime * 1000 } }
    },
    [`POST ${P}`]: forSignedIn(({ person, deviceId }, { body, realm }) => {
      // A share hangs on the device that hosts the provider, so a token without a device cannot
      // create one.
      if (!deviceId) return refuse(400, 'BAD_REQUEST')
      const [providerId, providerLabel] = [String(body.providerId), String(body.providerLabel)]
      // Sharing the same provider from the same device again gives the existing share, with its
      // members and its first label. The two `set` calls below then just write it once more.
      const known = [...shares.values()].find((one) => one.hostDeviceId === deviceId && one.providerId === providerId)
      const share: Share = known ?? {
        ...{ shareId: randomUUID(), providerId, providerLabel, hostDeviceId: deviceId, createdAt: state.now() },
        ...{ realm, owner: person, members: new Map(), devices: new Map() },
      }
      shares.set(share.shareId, share)
      // The relay gets the map itself and not a copy. Approvals, removals and listings change it
      // in place and do not call `set` again, so a copy here would go stale.
      relay.scopes.set(share.shareId, { hostDeviceId: deviceId, members: share.devices })
      return { body: owned(share) }
    }),
    [`GET ${P}/owned`]: forSignedIn(({ person }, { realm }) => ({
      body: { shares: [...shares.values()].filter((one) => one.owner === person && one.realm === realm).map(owned) },
    })),
    [`GET ${P}/received`]: forSignedIn(({ person, deviceId }, { realm }) => {
      const own = [...shares.values()].filter((share) => share.realm === realm)
      const found = own.flatMap((share) =>
        [...share.members.values()].flatMap((member) => (member.person === person ? [{ share, member }] : [])),
      )
      // A person has several computers; the relay leads to the one that looked last.
      for (const { share, member } of found) if (deviceId) share.devices.set(member.memberId, deviceId)
      return { body: { shares: found.map(({ share, member }) => received(share, member)) } }
    }),
    [`POST ${P}/preview`]: forSignedIn((_asks, request) => {
      // Looking uses nothing up. An invitation that is both used and expired is shown as used.
      const found = invited(request)
      if (!('share' in found)) return found
      const { share, expiresAt, isUsed } = found
      const { shareId, providerId, providerLabel, hostDeviceId, owner } = share
      return {
        body: {
          ...{ shareId, providerId, providerLabel, expiresAt },
          ...{ deviceName: nameOf(hostDeviceId), owner: personOf(owner) },
          state: isUsed ? 'used' : expiresAt < state.now() ? 'expired' : 'unused',
        },
      }
    }),
    [`POST ${P}/requests`]: forSignedIn(({ person, deviceId }, request) => {
      const found = invited(request)
      if (!('share' in found)) return found
      const { share, expiresAt, isUsed } = found
      const card = cards.get(String(request.body.identityCard))
      // Spent even if one of the checks below refuses, so each new attempt needs a new card.
      cards.delete(String(request.body.identityCard))
      // The card must have been asked for with the SHA-256 of this invitation, in hex, as its
      // nonce. A card made for one link therefore fails with another.
      const nonce = createHash('sha256').update(String(request.body.invitation)).digest('hex')
      if (card?.person !== person || card.nonce !== nonce || !deviceId) {
        return refuse(403, 'PROVIDER_SHARE_IDENTITY_INVALID')
      }
      if (share.owner === person) return refuse(409, 'PROVIDER_SHARE_SELF')
      if ([...share.members.values()].some((member) => member.person === person)) {
        return refuse(409, 'PROVIDER_SHARE_ALREADY_MEMBER')
      }
      // Comes after the check for members, so someone who opens their own used link again hears
      // that they are a member already.
      if (isUsed) return refuse(409, 'PROVIDER_SHARE_LINK_USED')
      if (expiresAt < state.now()) return refuse(410, 'PROVIDER_SHARE_LINK_EXPIRED')
      // Only after the last refusal, so a failed attempt does not use up the link. Rejecting or
      // withdrawing the request later does not free it again.
      found.isUsed = true
      // The upper bound of `randomInt` is exclusive, so the pairing code runs from 100000 to
      // 999999 and has six digits without padding.
      const asked: JoinRequest = {
        ...{ requestId: randomUUID(), share, person, deviceId, status: 'pending', createdAt: state.now() },
        pairingCode: String(randomInt(100_000, 1_000_000)),
        expiresAt: state.now() + REQUEST_LIFETIME_MS,
      }
      requests.set(asked.requestId, asked)
      return { body: told(asked) }
    }),
    [`GET ${P}/requests/:id`]: forSignedIn(({ person }, _request, id = '') => {
      const asked = requests.get(id)
      return asked?.person === person ? { body: told(asked) } : refuse(404, 'NOT_FOUND')
    }),
    [`POST ${P}/requests/:id/withdraw`]: forSignedIn(({ person }, _request, id = '') => {
      const asked = requests.get(id)
      if (asked?.person !== person) return refuse(404, 'NOT_FOUND')
      // A request that is no longer pending stays as it is, and the answer tells its real status
      // instead of an error.
      if (statusOf(asked) === 'pending') asked.status = 'withdrawn'
      return { body: told(asked) }
    }),
    [`POST ${P}/requests/:id/approve`]: forOwner((_share, _request, id) => settle(id, 'approved'), shareOfRequest),
    [`POST ${P}/requests/:id/reject`]: forOwner((_share, _request, id) => settle(id, 'rejected'), shareOfRequest),
    [`POST ${P}/members/:id/pause`]: forOwner((share, _request, id) => setStatus(share, id, 'paused'), shareOfMember),
    [`POST ${P}/members/:id/resume`]: forOwner((share, _request, id) => setStatus(share, id, 'active'), shareOfMember),
    [`POST ${P}/members/:id/remove`]: forOwner((share, _request, id) => removeMember(share, id), shareOfMember),
    [`POST ${P}/received/:id/leave`]: forSignedIn(({ person }, _request, id = '') => {
      const share = shareOfMember(id)
      // Also catches an id that belongs to no share: undefined is not the person. Only the member
      // can leave this way, not the owner on their behalf.
      if (share?.members.get(id)?.person !== person) return refuse(404, 'NOT_FOUND')
      removeMember(share, id)
      return { body: {} }
    }),
    [`POST ${P}/:id/invitations`]: forOwner((share) => {
      const invitation = randomBytes(24).toString('base64url')
      const expiresAt = state.now() + INVITATION_LIFETIME_MS
      // Each call adds another invitation, and earlier ones stay good.
      invitations.set(invitation, { share, expiresAt, isUsed: false })
      return { body: { invitation, expiresAt } }
    }, shareOf),
    [`DELETE ${P}/:id`]: forOwner((share) => {
      // Invitations are left in their map, but `invited` looks the share up here and refuses them
      // from now on.
      shares.delete(share.shareId)
      relay.scopes.delete(share.shareId)
      return { body: {} }
    }, shareOf),
  }
  return { routes }
}
