import { isSamePage } from '@marnu/maker-shared/captcha'
import { addressHeldBack, HELD_BACK_ORIGIN, heldBackAddress } from '@marnu/maker-shared/heldBackAddress'
import { LRUCache } from 'lru-cache'
import type { BrowserContext, Page } from 'playwright-core'
import type { LookupAll } from '../../foundation/addresses'
import { watchConnections } from './connections'
import { type Destination, destinationOf, isNumber } from './destinations'
import { type HeldBackTexts, heldBackPage } from './heldBackPage'

export interface PageGuard {
  /** Whoever opens an address that user or agent have named does it in here. All else counts as led there by a page. */
  named<T>(url: string, open: () => Promise<T>): Promise<T>
  /** Holds a page to its one address: what else it would lead to, by a link or by its server, is not even asked for. */
  bind(page: Page, address: string): Promise<void>
}

export interface PageGuardOptions {
  readonly texts: HeldBackTexts
  readonly lookupFn?: LookupAll
}

interface Paused {
  readonly requestId: string
  readonly networkId?: string
  readonly frameId: string
  readonly redirectedRequestId?: string
  readonly resourceType: string
  /** Only where the answer waits, or the failure. */
  readonly responseStatusCode?: number
  readonly responseErrorReason?: string
  readonly request: { readonly url: string; readonly headers: Readonly<Record<string, string>> }
}

interface TargetInfo {
  readonly type: string
  readonly url: string
  readonly openerId?: string
}

const REMEMBERED = 1000
/** Whole pages, and whatever else names the place of the keys by its number. */
const HELD = [{ resourceType: 'Document' as const }, { urlPattern: '*://169.254.*' }]

/**
 * Keeps public pages from leading to what only this computer reaches: its own programs, the devices beside it, the keys
 * of cloud servers. Private addresses open when user or agent name them, and stay open to the tab in which they did.
 * Requests within a page pass by: the browser itself refuses those to a network more private than the page's own.
 */
export async function guardPages(context: BrowserContext, options: PageGuardOptions): Promise<PageGuard> {
  const browser = context.browser()
  if (!browser) throw new Error('the browser has ended')
  // The browser's own session also sees the first request of a page that another page opens.
  const devtools = await browser.newBrowserCDPSession()
  /** The origins of those that are being opened now. */
  const named = new Map<symbol, string>()
  /** By tab, the private origins that are open to it. */
  const opened = new LRUCache<string, Set<string>>({ max: REMEMBERED })
  /** By request, where it led before it was led on. */
  const earlier = new LRUCache<string, Destination>({ max: REMEMBERED })

  /** By tab. */
  const bound = new LRUCache<string, string>({ max: REMEMBERED })
  const connections = watchConnections(devtools)

  devtools.on('Fetch.requestPaused', (paused) => {
    judge(paused).catch(() => fail(paused)) // nothing opens that wasn't looked at
  })
  await devtools.send('Fetch.enable', { patterns: HELD })

  async function judge(paused: Paused): Promise<void> {
    const { request, requestId, networkId = requestId } = paused
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason) {
      return (await connections.isPrivate(networkId)) ? fail(paused) : pass(paused)
    }
    const only = bound.get(paused.frameId)
    // The page stays as it is.
    if (only !== undefined && !isSamePage(request.url, only)) return fail(paused, 'Aborted')
    if (request.url.startsWith(`${HELD_BACK_ORIGIN}/`)) return explain(paused)
    // Only people can name a file here: the browser lets no page lead to one.
    if (!/^https?:/.test(request.url)) return pass(paused)
    const destination = await destinationOf(request.url, options.lookupFn)
    const before = paused.redirectedRequestId ? earlier.get(networkId) : undefined
    earlier.set(networkId, destination)
    if (destination === 'proxied') return pass(paused)
    if (destination === 'open') {
      const isSure = !request.url.startsWith('http:') || isNumber(request.url)
      return isSure ? pass(paused) : connections.send({ requestId, networkId, frameId: paused.frameId })
    }
    if (paused.resourceType !== 'Document') return destination === 'never' ? fail(paused) : pass(paused)
    const tab = await targetOf(paused.frameId)
    if (!tab) return destination === 'never' || (await isLedByPublicPage(request)) ? fail(paused) : pass(paused)
    if (destination === 'private' && (await mayLead(paused, tab, before))) {
      openTo(paused.frameId, request.url)
      return pass(paused)
    }
    await answer(paused, 302, 'Location', heldBackAddress(request.url))
  }

  async function mayLead({ frameId, request }: Paused, tab: TargetInfo, before: Destination | undefined) {
    if (before === 'private' || isOpenTo(frameId, request.url)) return true
    if (tab.openerId && isOpenTo(tab.openerId, request.url)) return true
    if (before) return false
    const from = refererOf(request)
    if (from === undefined && [...named.values()].includes(new URL(request.url).origin)) return true
    if (from !== undefined)
      return from.startsWith(`${HELD_BACK_ORIGIN}/`) || (await destinationOf(from, options.lookupFn)) === 'private'
    // The page has kept its address to itself: it is what the tab shows, or who has opened the tab.
    const opener = tab.openerId && !/^https?:/.test(tab.url) ? await targetOf(tab.openerId) : undefined
    const shown = (opener ?? tab).url
    return /^(?:blob:)?https?:/.test(shown) && (await destinationOf(shown, options.lookupFn)) === 'private'
  }

  const isLedByPublicPage = async (request: Paused['request']) => {
    const from = refererOf(request)
    return from !== undefined && /^(?:open|proxied)$/.test(await destinationOf(from, options.lookupFn))
  }

  const isOpenTo = (tabId: string, url: string) => opened.get(tabId)?.has(new URL(url).origin) ?? false
  function openTo(tabId: string, url: string): void {
    const origins = opened.get(tabId) ?? new Set()
    opened.set(tabId, origins.add(new URL(url).origin))
  }

  /** The tab whose main frame this is. */
  async function targetOf(frameId: string): Promise<TargetInfo | undefined> {
    const found = await devtools.send('Target.getTargetInfo', { targetId: frameId }).catch(() => undefined)
    return found?.targetInfo.type === 'page' ? found.targetInfo : undefined
  }

  async function explain(paused: Paused): Promise<void> {
    const address = addressHeldBack(paused.request.url)
    if (!address || !(await targetOf(paused.frameId))) return fail(paused)
    const isNever = (await destinationOf(address.href, options.lookupFn)) === 'never'
    await answer(paused, 200, 'Content-Type', 'text/html; charset=utf-8', heldBackPage(address, isNever, options.texts))
  }

  async function answer({ requestId }: Paused, responseCode: number, name: string, value: string, body = '') {
    const responseHeaders = [{ name, value }]
    await devtools.send('Fetch.fulfillRequest', {
      ...{ requestId, responseCode, responseHeaders },
      body: Buffer.from(body).toString('base64'),
    })
  }
  const pass = ({ requestId }: Paused) => devtools.send('Fetch.continueRequest', { requestId }).then(() => {})
  const fail = ({ requestId }: Paused, errorReason: 'BlockedByClient' | 'Aborted' = 'BlockedByClient') =>
    devtools.send('Fetch.failRequest', { requestId, errorReason }).then(
      () => {},
      () => {}, // it is gone
    )

  return {
    async named(url, open) {
      const key = Symbol(url)
      named.set(key, URL.parse(url)?.origin ?? url)
      return open().finally(() => named.delete(key))
    },
    async bind(page, address) {
      const session = await context.newCDPSession(page)
      const { targetInfo } = await session.send('Target.getTargetInfo')
      await session.detach()
      bound.set(targetInfo.targetId, address)
    },
  }
}

const refererOf = ({ headers }: Paused['request']): string | undefined => headers.Referer ?? headers.referer
