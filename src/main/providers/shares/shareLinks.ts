import { isSafeUrl, parseUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'

/** Which invitation, and whose service has issued it. */
export interface ShareIntent {
  readonly invitation: string
  /** The base address of the service, without a slash at its end. */
  readonly server: string
}

const MAX_LINK_CHARS = 4096
const MAX_TEXT_CHARS = 8192
const APPS = ['marnu', 'marnucn', 'marnudev']
/** Below the service's address: a page that opens the app, or says where to get it. */
const PROVIDER_SHARE_INVITATION_PATH = '/provider-share/join'
const WEB_ADDRESS = /https?:\/\/[^\s<>"'“”‘’，。！？、（）「」[\])]+/gi

const isInvitation = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{16,512}$/.test(value)

/** The link to hand on. What is secret in it stands behind the "#", so that no server sees it. */
export const shareLinkOf = ({ invitation, server }: ShareIntent): string =>
  `${server}${PROVIDER_SHARE_INVITATION_PATH}#${invitation}?app=marnu`

/** The one address of a service; null for what is none, or where others could read along. */
export function shareServiceAt(address: string): string | null {
  const url = isSafeUrl(address) ? parseUrl(address) : null
  if (!url || url.search || url.hash) return null
  return withoutTrailingSlashes(url.origin + url.pathname)
}

/** Reads a link of the app's own, or a pasted text with one web link in it. */
export const readShareLink = (text: string): ShareIntent | null =>
  parseProviderShareInvitationIntent(text.trim()) ?? parseProviderShareLink(text)

function parseProviderShareInvitationIntent(link: string): ShareIntent | null {
  const url = link.length <= MAX_LINK_CHARS ? parseUrl(link) : null
  if (!url || !APPS.includes(url.protocol.slice(0, -1))) return null
  const { username, password, port, hash, host, pathname, searchParams } = url
  if (username || password || port || hash || host !== 'provider-share' || pathname !== '/join') return null
  if ([...searchParams.keys()].toSorted().join() !== 'invitation,server') return null
  return intentOf(searchParams.get('invitation'), searchParams.get('server') ?? '')
}

function parseProviderShareLink(text: string): ShareIntent | null {
  if (text.length > MAX_TEXT_CHARS) return null
  const found = [...text.matchAll(WEB_ADDRESS)].flatMap(([address]) => {
    const url = parseUrl(address.replace(/(?<![.,;!?])[.,;!?]+$/, ''))
    return url?.pathname.endsWith(PROVIDER_SHARE_INVITATION_PATH) ? [url] : []
  })
  const [url, ...others] = found
  if (!url || others.length || url.search || url.username || url.password) return null
  const [invitation, app, ...rest] = url.hash.slice(1).split('?')
  if (rest.length || (app !== undefined && !APPS.some((name) => app === `app=${name}`))) return null
  return intentOf(invitation, url.origin + url.pathname.slice(0, -PROVIDER_SHARE_INVITATION_PATH.length))
}

function intentOf(invitation: unknown, address: string): ShareIntent | null {
  const server = shareServiceAt(address)
  return server !== null && isInvitation(invitation) ? { invitation, server } : null
}
