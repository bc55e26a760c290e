import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { CallTool, ToolAnswer } from './chromeMcp'

const OPEN_MS = 15_000
const NAVIGATION_MS = 30_000
/** When the address of a page is looked at after a deed. */
const PROBE_DELAYS_MS = [0, 150]

/** A page of the browser, as its server lists it. */
export interface ListedPage {
  readonly id: number
  readonly url: string
  readonly title: string
  readonly selected: boolean
}

/** From the structured answer alone: the text holds titles that pages choose. */
export const pagesIn = ({ structured: { pages } }: ToolAnswer): readonly ListedPage[] =>
  (Array.isArray(pages) ? pages : []).filter(isRecord).map(({ id, url, title, selected }) => ({
    ...{ id: Number(id), url: textOf(url) ?? '', title: textOf(title) ?? '', selected: selected === true },
  }))

export const listPages = async (call: CallTool): Promise<readonly ListedPage[]> => pagesIn(await call('list_pages'))

/** Where the page is after it. */
export async function navigatePage(call: CallTool, pageId: number, url: string, timeout = NAVIGATION_MS) {
  const how = { pageId, type: 'url', url, timeout }
  const pages = pagesIn(await call('navigate_page', how, { timeoutMs: timeout + OPEN_MS }))
  return pages.find(({ id }) => id === pageId)?.url ?? url
}

/** Opens a tab, behind the others unless it is wanted in front. */
export async function openChromeMcpTab(
  call: CallTool,
  wanted: string,
  { isInFront = false, mayGo }: { readonly isInFront?: boolean; readonly mayGo: (url: string) => Promise<void> },
): Promise<{ readonly id: number; readonly url: string }> {
  const target = wanted.trim() || 'about:blank'
  if (target !== 'about:blank') await mayGo(target)
  const answer = await call('new_page', { url: 'about:blank', timeout: OPEN_MS, background: !isInFront })
  const pages = pagesIn(answer)
  const page = pages.find(({ selected }) => selected) ?? pages.at(-1)
  if (!page) throw new Error('Chrome MCP did not return the created page.')
  if (target === 'about:blank') return { id: page.id, url: page.url || target }
  return { id: page.id, url: await navigatePage(call, page.id, target) }
}

/** The address of a page. The browser says it, and not the page, which may be busy. */
export async function probeExistingSessionLocation(call: CallTool, pageId: number): Promise<string> {
  const page = (await listPages(call)).find(({ id }) => id === pageId)
  if (!page) throw new Error('The tab has closed.')
  if (!page.url.trim()) throw new Error('Location probe returned an empty URL')
  return page.url.trim()
}

interface NavigationCheck {
  readonly pageId: number
  /** The tabs that were there before the deed. */
  readonly before: ReadonlySet<number>
  /** Throws where the page may not be. */
  readonly check: (pageId: number, url: string) => Promise<void>
}

/**
 * After a deed: waits until the page has come to rest, at an address where it may be, as well as each tab that has opened.
 * Answers where the page was last seen.
 */
export async function verifyStableNavigation(call: CallTool, { pageId, before, check }: NavigationCheck) {
  let last: string | undefined
  let pages: readonly ListedPage[] | undefined
  async function probe(delay: number): Promise<boolean> {
    if (delay > 0) await wait(delay)
    pages = await listPages(call).catch(() => undefined) // it is on its way
    const url = pages?.find(({ id }) => id === pageId)?.url.trim()
    if (!url) return false
    await check(pageId, url)
    const isSame = url === last
    last = url
    return isSame
  }
  let isStable = false
  for (const delay of PROBE_DELAYS_MS) isStable = await probe(delay)
  const isAtRest = isStable || (last !== undefined && (await probe(PROBE_DELAYS_MS.at(-1) ?? 0)))
  const shown = pages ?? (await listPages(call))
  for (const { id, url } of shown) if (!before.has(id)) await check(id, url)
  // A click can close its own tab.
  if (isAtRest || !shown.some(({ id }) => id === pageId)) return last
  throw new Error('Unable to verify stable post-interaction navigation')
}

const RETRY_MS = 800

interface ReplacedTarget {
  readonly oldTargetId: number
  readonly navigatedUrl: string
  readonly listTabs: () => Promise<readonly Pick<ListedPage, 'id' | 'url'>[]>
  readonly retryDelayMs?: number
}

/** The tab that shows a page now: the browser can have put another one in the place of the old. */
export async function resolveTargetAfterNavigation({ oldTargetId, navigatedUrl, ...rest }: ReplacedTarget) {
  const { listTabs, retryDelayMs = RETRY_MS } = rest
  async function find(isLast: boolean): Promise<number | undefined> {
    const tabs = await listTabs()
    if (tabs.some(({ id }) => id === oldTargetId)) return oldTargetId
    const [shown, another] = tabs.filter(({ url }) => url === navigatedUrl)
    if (shown && !another) return shown.id
    return isLast && tabs.length === 1 ? tabs[0]?.id : undefined
  }
  try {
    const found = await find(false)
    if (found !== undefined) return found
    await wait(retryDelayMs)
    return (await find(true)) ?? oldTargetId
  } catch {
    return oldTargetId // whoever uses it next hears what is wrong
  }
}
