import { DEEP_LINK_SCHEMES, DEEP_LINK_URL_PREFIX } from '../brandIdentity'

// A session that its owner shares with people who have accounts of their own.

export interface SessionGuest {
  readonly memberId: string
  readonly name: string
}

/** Who is in a session of the user's. */
export interface SharedSession {
  readonly guests: readonly SessionGuest[]
}

/** A session of somebody else's into which the user was let. */
export interface JoinedSession {
  readonly sharedTaskId: string
  readonly sessionId: string
  readonly title: string
  readonly ownerName: string
  /** By which its computer is asked, as a linked device is. */
  readonly deviceId: string
  readonly isOnline: boolean
}

/** No id of a device is longer, so the name of somebody else's can't be taken for one. */
export const MAX_DEVICE_ID_CHARS = 128

/** Whether a computer is that of somebody who has let the user into one session. */
export const isOfSomebodyElse = (deviceId: string | undefined): boolean =>
  deviceId !== undefined && deviceId.length > MAX_DEVICE_ID_CHARS

export interface Invitation {
  readonly invitation: string
  /** The service that knows it. */
  readonly server: string
}

export const MAX_INVITATION_CHARS = 4096

export const invitationLink = ({ invitation, server }: Invitation): string =>
  `${DEEP_LINK_URL_PREFIX}shared-task/join?${new URLSearchParams({ invitation, server })}`

/** Null for whatever is no invitation. */
export function parseInvitationLink(text: string): Invitation | null {
  const link = text.length <= MAX_INVITATION_CHARS && URL.canParse(text) ? new URL(text) : null
  if (!link || !DEEP_LINK_SCHEMES.some((scheme) => link.protocol === `${scheme}:`)) return null
  const { username, password, port, hash, hostname, pathname, searchParams } = link
  const isNamed =
    (hostname === 'shared-task' && pathname === '/join') || (hostname === 'shared-session' && /^\/?$/.test(pathname))
  const invitation = searchParams.get('invitation') ?? ''
  const server = searchParams.get('server') ?? ''
  const names: string[] = []
  searchParams.forEach((_, name) => void names.push(name))
  if (username || password || port || hash || !isNamed || names.sort().join() !== 'invitation,server') return null
  return /^[\w-]{16,512}$/.test(invitation) && /^https?:/.test(server) && URL.canParse(server)
    ? { invitation, server }
    : null
}
