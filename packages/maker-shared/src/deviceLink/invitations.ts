import { DEEP_LINK_SCHEMES } from '../brandIdentity'

/** Lets somebody with an account of their own into one thing. */
export interface Invitation {
  readonly invitation: string
  /** The service that knows it. */
  readonly server: string
}

export const MAX_INVITATION_CHARS = 4096

export const isInvitation = (text: string | null | undefined): text is string => /^[\w-]{16,512}$/.test(text ?? '')

/** Reads a link that opens the app. `place`: what stands before its query. Null for whatever is no invitation to there. */
export function readInvitation(text: string, place: RegExp, schemes = DEEP_LINK_SCHEMES): Invitation | null {
  const link = text.length <= MAX_INVITATION_CHARS && URL.canParse(text) ? new URL(text) : null
  if (!link || !schemes.some((scheme) => link.protocol === `${scheme}:`)) return null
  const { username, password, port, hash, hostname, pathname, searchParams } = link
  const names: string[] = []
  searchParams.forEach((_, name) => void names.push(name))
  if (username || password || port || hash || names.sort().join() !== 'invitation,server') return null
  const invitation = searchParams.get('invitation')
  const server = searchParams.get('server') ?? ''
  const isWhole = place.test(hostname + pathname) && /^https?:/.test(server) && URL.canParse(server)
  return isWhole && isInvitation(invitation) ? { invitation, server } : null
}
