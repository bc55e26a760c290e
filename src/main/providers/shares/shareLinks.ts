import { type Invitation, isInvitation, readInvitation } from '@marnu/maker-shared/deviceLink/invitations'
import { isSafeUrl, parseUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'

const MAX_TEXT_CHARS = 8192
/** Each region has its own. */
const APPS = ['marnu', 'marnucn', 'marnudev']
/** Below the service's address: a page that opens the app, or says where to get it. */
const PROVIDER_SHARE_INVITATION_PATH = '/provider-share/join'
const WEB_ADDRESS = /https?:\/\/[^\s<>"'“”‘’，。！？、（）「」[\])]+/gi

/** The link to hand on. What is secret in it stands behind the "#", so that no server sees it. */
export const shareLinkOf = ({ invitation, server }: Invitation): string =>
  `${server}${PROVIDER_SHARE_INVITATION_PATH}#${invitation}?app=marnu`

/** The one address of a service; null for what is none, or where others could read along. */
export function shareServiceAt(address: string): string | null {
  const url = isSafeUrl(address) ? parseUrl(address) : null
  if (!url || url.search || url.hash) return null
  return withoutTrailingSlashes(url.origin + url.pathname)
}

/** Reads a link of the app's own, or a pasted text with one web link in it. The server has no slash at its end. */
export function readShareLink(text: string): Invitation | null {
  const found = readInvitation(text.trim(), /^provider-share\/join$/, APPS) ?? parseProviderShareLink(text)
  const server = found && shareServiceAt(found.server)
  return server ? { ...found, server } : null
}

function parseProviderShareLink(text: string): Invitation | null {
  if (text.length > MAX_TEXT_CHARS) return null
  const found = [...text.matchAll(WEB_ADDRESS)].flatMap(([address]) => {
    const url = parseUrl(address.replace(/(?<![.,;!?])[.,;!?]+$/, ''))
    return url?.pathname.endsWith(PROVIDER_SHARE_INVITATION_PATH) ? [url] : []
  })
  const [url, ...others] = found
  if (!url || others.length || url.search || url.username || url.password) return null
  const [invitation, app, ...rest] = url.hash.slice(1).split('?')
  if (rest.length || (app !== undefined && !APPS.some((name) => app === `app=${name}`))) return null
  const server = url.origin + url.pathname.slice(0, -PROVIDER_SHARE_INVITATION_PATH.length)
  return isInvitation(invitation) ? { invitation, server } : null
}
