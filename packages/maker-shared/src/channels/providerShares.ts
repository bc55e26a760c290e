import { push, request } from './define'
import type { UseOfOthers } from './spending'

/** What the account of somebody else says of them. */
export interface SharePerson {
  readonly displayName: string
  readonly avatarUrl: string | null
}

export interface ShareMember extends SharePerson {
  readonly memberId: string
  readonly status: 'active' | 'paused'
  readonly joinedAt: number
  /** In the last 30 days. Nothing while they have asked no model. */
  readonly use?: UseOfOthers
}

/** Somebody wants to be let in. The code is on their screen, too. */
export interface ShareRequest extends SharePerson {
  readonly requestId: string
  readonly pairingCode: string
  readonly createdAt: number
  readonly expiresAt: number
}

/** A provider of this computer that others may use. */
export interface OwnedShare {
  readonly shareId: string
  readonly providerId: string
  readonly providerLabel: string
  readonly hostDeviceId: string
  readonly createdAt: number
  readonly members: readonly ShareMember[]
  readonly requests: readonly ShareRequest[]
}

/** A provider of somebody else that the user may use. */
export interface ReceivedShare {
  readonly shareId: string
  readonly memberId: string
  readonly providerId: string
  readonly providerLabel: string
  readonly hostDeviceId: string
  readonly deviceName: string
  readonly owner: SharePerson
  readonly status: 'active' | 'paused'
  readonly hostOnline: boolean
}

export interface SharePreview {
  readonly shareId: string
  readonly providerId: string
  readonly providerLabel: string
  readonly deviceName: string
  readonly owner: SharePerson
  readonly state: 'unused' | 'used' | 'expired'
  readonly expiresAt: number
}

/** How a wish to be let in has gone so far. */
export interface ShareRequestState {
  readonly requestId: string
  readonly status: 'pending' | 'approved' | 'rejected' | 'withdrawn' | 'expired'
  readonly pairingCode: string
  readonly expiresAt: number
  readonly shareId?: string
  readonly memberId?: string
}

/** The user's own wish, and what it is about. */
export interface AskedShare {
  readonly request: ShareRequestState
  readonly preview: SharePreview | null
}

export interface ProviderShares {
  readonly owned: readonly OwnedShare[]
  readonly received: readonly ReceivedShare[]
  /** Those that nobody has answered yet. */
  readonly asked: readonly AskedShare[]
}

export type ProviderShareCommand =
  | { readonly action: 'list' }
  | { readonly action: 'end'; readonly shareId: string }
  | { readonly action: 'approve' | 'reject' | 'withdraw'; readonly requestId: string }
  /** "leave" is the guest's, all else the owner's. */
  | { readonly action: 'pause' | 'resume' | 'remove' | 'leave'; readonly memberId: string }

/** Providers that one account lets others use. The owner's computer asks the provider; its key stays there. */
export const providerShareChannels = {
  providerShare: {
    command: request<(command: ProviderShareCommand) => ProviderShares>('provider-share:command'),
    /** A link by which one person can ask to be let in. The first one begins the sharing. */
    invite:
      request<(providerId: string) => { readonly link: string; readonly expiresAt: number }>('provider-share:invite'),
    /** What a link, or a text with one in it, leads to. */
    preview: request<(text: string) => SharePreview>('provider-share:preview'),
    /** Asks its owner to be let in. */
    join: request<(text: string) => AskedShare>('provider-share:join'),
    /** Who is in, who asks, or what they have used is different now. */
    onOwnedChanged: push('provider-share:owned-changed'),
    onReceivedChanged: push('provider-share:received-changed'),
    /** Somebody asks to be let in. */
    onRequested: push<{ readonly share: OwnedShare; readonly request: ShareRequest }>('provider-share:requested'),
    /** The owner has answered the user, or nobody has in time. */
    onSettled: push<AskedShare>('provider-share:settled'),
    /** The user wants to see who uses a provider. */
    onOpenManage: push<{ readonly providerId: string }>('provider-share:open-manage'),
  },
}

const PREFIX = 'share-'

/** By which id a shared provider stands among the user's own. */
export const sharedProviderId = (shareId: string): string => PREFIX + shareId

/** The name that it has there. */
export const nameOfShared = ({ providerLabel, owner }: Pick<ReceivedShare, 'providerLabel' | 'owner'>): string =>
  `${providerLabel} · ${owner.displayName}`.slice(0, 128)

/** Nothing for a provider of the user's own. */
export const shareIdOf = (providerId: string): string | undefined =>
  providerId.startsWith(PREFIX) ? providerId.slice(PREFIX.length) : undefined
