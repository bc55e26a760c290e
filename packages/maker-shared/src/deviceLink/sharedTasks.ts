import { DEEP_LINK_URL_PREFIX } from '../brandIdentity'
import { type Invitation, readInvitation } from './invitations'

export { MAX_INVITATION_CHARS } from './invitations'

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

export const invitationLink = ({ invitation, server }: Invitation): string =>
  `${DEEP_LINK_URL_PREFIX}shared-task/join?${new URLSearchParams({ invitation, server })}`

/** Null for whatever is no invitation. */
export const parseInvitationLink = (text: string): Invitation | null =>
  readInvitation(text, /^(?:shared-task\/join|shared-session\/?)$/)
