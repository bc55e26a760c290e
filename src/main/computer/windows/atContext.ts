import type { AtBrowserTab, AtContextCatalogRequest, AtDesktopWindow } from '@marnu/maker-shared/channels'
import { isRecord, recordOf } from '@marnu/maker-shared/records'
import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import { isWebAddress } from '@marnu/maker-shared/references/hrefs'

const MAX_LIMIT = 50
const DEFAULT_LIMIT = 40

type CatalogRequest = AtContextCatalogRequest & { readonly query: string; readonly limit: number }

const lineOf = (value: unknown, most: number): string => oneLine(value).slice(0, most)
const finds = (query: string, ...texts: readonly string[]) =>
  texts.some((text) => text.toLowerCase().includes(query.toLowerCase()))

/** What a page asks for, or null when it makes no sense. */
export function parseAtContextCatalogRequest(value: unknown): CatalogRequest | null {
  if (!isRecord(value)) return null
  const limit = Number(value.limit ?? DEFAULT_LIMIT)
  if (!Number.isSafeInteger(limit) || limit < 1 || limit > MAX_LIMIT) return null
  const sessionId = typeof value.sessionId === 'string' && lineOf(value.sessionId, 256)
  const workingDir = typeof value.workingDir === 'string' && value.workingDir.trim().slice(0, 32_768)
  return {
    ...(sessionId && { sessionId }),
    ...(workingDir && { workingDir }),
    query: typeof value.query === 'string' ? lineOf(value.query, 200) : '',
    limit,
  }
}

/** An open page, as its tab remembers it. */
export interface OpenPage {
  readonly tabId: string
  readonly title: unknown
  readonly url: unknown
}

export function listAtBrowserTabs(pages: readonly OpenPage[], query: string, limit: number): readonly AtBrowserTab[] {
  const tabs = pages.flatMap(({ tabId, title: told, url: address }): AtBrowserTab[] => {
    const url = publicReferenceUrl(lineOf(address, 4096))
    const id = lineOf(tabId, 256)
    const title = lineOf(told, 200) || url
    return url && id && title && finds(query, title, url) ? [{ tabId: id, title, url }] : []
  })
  return tabs.slice(0, limit)
}

/** Without the user name and password that an address may hold. */
function publicReferenceUrl(address: string): string | undefined {
  if (!isWebAddress(address)) return undefined
  const url = new URL(address)
  url.username = ''
  url.password = ''
  return url.href
}

/** Every window of ours is called after the app. */
const isMarnuWindow = (appName: string, title: string): boolean =>
  /^marnu\b/i.test(appName) || /(^|[-–—] )marnu$/i.test(title)

/** The windows that a message can name, from what the driver has listed. */
export function readAtDesktopWindows(
  listing: unknown,
  query: string,
  limit: number,
  ownPid = process.pid,
): readonly AtDesktopWindow[] {
  const { windows } = recordOf(listing)
  const seen = new Set<string>()
  const found: AtDesktopWindow[] = []
  for (const window of Array.isArray(windows) ? windows : []) {
    if (found.length >= limit) break
    if (!isRecord(window)) continue
    const { is_visible, is_minimized, is_on_screen, window_id, hwnd } = window
    if (is_visible === false || is_minimized === true || is_on_screen === false) continue
    const windowId = Number(window_id ?? hwnd ?? Number.NaN)
    const pid = Number(window.pid)
    if (!Number.isSafeInteger(windowId) || windowId < 0 || !Number.isSafeInteger(pid) || pid <= 0) continue
    const appName = lineOf(window.app_name, 200) || `PID ${pid}`
    const told = lineOf(window.title, 200)
    if (pid === ownPid || isMarnuWindow(appName, told)) continue
    const title = told.includes('\uFFFD') ? appName : told
    const key = `${pid} ${windowId}`
    if (!title || !finds(query, title, appName) || seen.has(key)) continue
    seen.add(key)
    found.push({ windowId, pid, appName, title })
  }
  return found
}
