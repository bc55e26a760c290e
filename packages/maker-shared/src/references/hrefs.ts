import { BRAND_IDENTITY, DEEP_LINK_SCHEMES } from '../brandIdentity'
import { isGhostKey } from '../ghosts/identity'

// The links by which messages name tasks, tabs, windows and resources. They come from outside: whatever is not exactly
// of the expected form names nothing.

/** What follows the app's prefix and the kind, or null for any other link. */
function stripDeepLinkPrefix(href: string, kindPath: string): string | null {
  const prefix = DEEP_LINK_SCHEMES.map((scheme) => `${scheme}://${kindPath}`).find((start) => href.startsWith(start))
  return prefix === undefined ? null : href.slice(prefix.length)
}

export function parsePluginResourceReferenceHref(href: string) {
  const rest = stripDeepLinkPrefix(href, 'plugin-resource/')
  if (rest === null || rest.length > 1500 || /[?#]/.test(rest)) return null
  const parts = rest.split('/')
  const ghostId = decodeBoundedComponent(parts[0], 32)
  const tool = decodeBoundedComponent(parts[1], 64)
  const resourceId = decodeBoundedComponent(parts[2], 256)
  if (parts.length > 3 || !ghostId || !tool || !resourceId) return null
  return isPluginResource(ghostId, tool, resourceId) ? { ghostId, tool, resourceId } : null
}

export function parsePluginHref(href: string): string | null {
  const key = decodeBoundedComponent(stripDeepLinkPrefix(href, 'plugin/') ?? '', 200)
  return isGhostKey(key) ? key : null
}

export function parseBrowserTabReferenceHref(href: string) {
  const [id, query] = splitAtQuery(stripDeepLinkPrefix(href, 'browser-tab/'), 5000)
  const tabId = decodeBoundedComponent(id, 256)
  const url = queryValue(query, 'url', 4096)
  return tabId && url && isWebAddress(url) ? { tabId, url } : null
}

export function parseDesktopWindowReferenceHref(href: string) {
  const [ids = '', query] = splitAtQuery(stripDeepLinkPrefix(href, 'desktop-window/'), 1000)
  const [, pid, windowId] = /^(\d+)\/(\d+)$/.exec(ids) ?? []
  const appName = queryValue(query, 'app', 200)
  const window = { pid: Number(pid), windowId: Number(windowId) }
  return appName && isDesktopWindow(window.pid, window.windowId) ? { ...window, appName } : null
}

/** Names an installed plug-in by its key. */
export const pluginHref = (key: string): string => `${BRAND_IDENTITY.primaryScheme}://plugin/${encodeURIComponent(key)}`

/** Names a web page that is open in a tab. */
export const browserTabHref = ({ tabId, url }: { readonly tabId: string; readonly url: string }): string =>
  `${BRAND_IDENTITY.primaryScheme}://browser-tab/${encodeURIComponent(tabId)}?url=${encodeURIComponent(url)}`

/** Names a window of another program. */
export function desktopWindowHref(window: {
  readonly pid: number
  readonly windowId: number
  readonly appName: string
}): string {
  const { pid, windowId, appName } = window
  return `${BRAND_IDENTITY.primaryScheme}://desktop-window/${pid}/${windowId}?app=${encodeURIComponent(appName)}`
}

export function parseSessionHref(href: string): { sessionId: string; messageClientId: string | null } | null {
  const [address = ''] = stripDeepLinkPrefix(href, 'session/')?.split('#') ?? []
  const [path = '', ...query] = address.split('?')
  const sessionId = decodeBoundedComponent(path.replace(/(?<!\/)\/+$/, ''))
  return sessionId === null ? null : { sessionId, messageClientId: queryValue(query.join('?'), 'message') }
}

/** Names a session, or one of its messages. */
export function sessionHref({ sessionId, messageClientId }: { sessionId: string; messageClientId?: string }): string {
  const message = messageClientId === undefined ? '' : `?message=${encodeURIComponent(messageClientId)}`
  return `${BRAND_IDENTITY.primaryScheme}://session/${encodeURIComponent(sessionId)}${message}`
}

export const isPluginResource = (ghostId: string, tool: string, resourceId: string): boolean =>
  /^[a-z0-9][a-z0-9-]{0,31}$/.test(ghostId) &&
  /^[a-z][a-z0-9_-]{0,63}$/.test(tool) &&
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones that may not be there
  !/[\u0000-\u001f\u007f\u2028\u2029]/.test(resourceId)

export const isWebAddress = (url: string): boolean => URL.canParse(url) && /^https?:$/.test(new URL(url).protocol)

export const isDesktopWindow = (pid: number, windowId: number): boolean =>
  Number.isSafeInteger(pid) && pid > 0 && Number.isSafeInteger(windowId) && windowId >= 0

/** Null for what is missing, empty, too long or not decodable. */
function decodeBoundedComponent(component: string | undefined, bound = Number.POSITIVE_INFINITY): string | null {
  try {
    const decoded = decodeURIComponent(component ?? '')
    return decoded && decoded.length <= bound ? decoded : null
  } catch {
    return null
  }
}

/** The first parameter of this name decides. */
function queryValue(query: string | undefined, name: string, bound?: number): string | null {
  const pair = query?.split('&').find((entry) => entry.startsWith(`${name}=`))
  return decodeBoundedComponent(pair?.slice(name.length + 1), bound)
}

/** What stands before the query, which must be something, and the query. */
function splitAtQuery(rest: string | null, bound: number): [string?, string?] {
  if (rest === null || rest.length > bound) return []
  const [, before, query] = /^([^?#]+)\?([^#]*)/.exec(rest) ?? []
  return before === undefined || query === undefined ? [] : [before, query]
}
