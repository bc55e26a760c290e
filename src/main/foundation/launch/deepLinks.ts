import { DEEP_LINK_SCHEMES, DEEP_LINK_URL_PREFIX } from '@marnu/maker-shared/brandIdentity'
import type { DeepLinkAction } from '@marnu/maker-shared/channels'
import { parseInvitationLink } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { parseSessionHref } from '@marnu/maker-shared/references/hrefs'

const MAX_LINK_CHARS = 16_384

/** Whether a text is an address of the app's own, whatever it names. */
export const matchDeepLinkPrefix = (text: string): boolean =>
  DEEP_LINK_SCHEMES.some((scheme) => text.toLowerCase().startsWith(`${scheme}:`))

/**
 * Where a link leads. Any page and any message can hold one, so it names a view and nothing else: no folder, no text to
 * send. Null when it only brings the app to the front.
 */
export function actionOfDeepLink(text: string): DeepLinkAction | null {
  const refused: DeepLinkAction = { type: 'refused', reason: 'link', name: nameOfLink(text) }
  if (text.length > MAX_LINK_CHARS) return refused
  const colon = text.indexOf(':')
  // Whoever hands a link on may write its scheme in another way.
  const link = `${text.slice(0, colon).toLowerCase()}${text.slice(colon)}`
  const [, view] = /^[^:]+:\/\/([\w-]+)(?:[/?#]|$)/.exec(link) ?? []
  if (view === 'focus') return null
  if (view === 'import') {
    const [, data] = /^[^:]+:\/\/import\/provider\/?(\?.*)$/.exec(link) ?? []
    return data ? { type: 'provider-import', link: `${DEEP_LINK_URL_PREFIX}import/provider${data}` } : refused
  }
  if (view === 'provider-share') return { type: 'provider-share', link }
  if (view === 'shared-task' || view === 'shared-session') {
    return parseInvitationLink(link) ? { type: 'shared-session', link } : refused
  }
  if (view === 'session') return parseSessionHref(link) ? { type: 'session', href: link } : refused
  if (view !== 'settings') return refused
  const connect = parseSettingsConnectParam(link)
  return connect === null ? { type: 'settings' } : { type: 'settings', connect }
}

/** Fit to be shown: what follows the view can hold a key, in whatever form. */
const nameOfLink = (text: string): string => /^[\w+.-]{1,40}:(?:\/\/[\w.-]{0,80})?/.exec(text)?.[0] ?? ''

/** The id of the provider that a link to the settings wants to connect: null for none, empty for what is no id. */
function parseSettingsConnectParam(link: string): string | null {
  const [address = ''] = link.split('#')
  const query = address.includes('?') ? address.slice(address.indexOf('?') + 1) : ''
  const pair = query.split('&').find((entry) => entry.startsWith('connect='))
  if (pair === undefined) return null
  // What would have to be decoded is no id in any case.
  const id = pair.slice('connect='.length)
  return /^[\w-]{1,128}$/.test(id) ? id : ''
}
