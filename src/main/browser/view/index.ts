import { randomBytes, randomUUID } from 'node:crypto'
import http from 'node:http'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { BrowserContext, Page } from 'playwright-core'
import { WebSocketServer } from 'ws'
import { createScreens } from './screens'
import { OWN_PAGE, ShownPage, type ShownPageOptions } from './shownPage'

export { copyBeside, keepDownload } from './downloads'
export type { PageScriptSources } from './pageScripts'
export type { PageRoom } from './screens'
export type { FilesWanted, ShownFacts } from './shownPage'
export { REST_MS, untilRest } from './untilRest'

/** A picture that is pasted comes in one piece. */
const MOST_INPUT_BYTES = 32 * 1024 * 1024
const OPENING_MS = 20_000
const OPENS_MS = 3000

type PageOptions = Omit<ShownPageOptions, 'place'>

/**
 * Shows tabs to the app's own pages, and hands on what people do there. The socket is reached through the app's page server
 * alone, which knows the path.
 */
export function createViews() {
  const path = `/${randomBytes(24).toString('base64url')}`
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: MOST_INPUT_BYTES })
  const shown = new Map<string, ShownPage>()
  const screens = new WeakMap<BrowserContext, Promise<ReturnType<typeof createScreens>>>()
  let listening: Promise<number> | undefined

  function listen(): Promise<number> {
    const server = http.createServer((_, response) => void response.writeHead(404).end())
    server.on('upgrade', (request, socket, head) => {
      const url = new URL(request.url ?? '', 'http://view')
      if (url.pathname !== path) return void socket.destroy()
      const page = shown.get(url.searchParams.get('tab') ?? '')
      sockets.handleUpgrade(request, socket, head, (viewer) => {
        if (!page) return viewer.close(4404)
        viewer.on('message', (data, isBinary) => {
          const said = isBinary ? undefined : parseJsonRecord(String(data))
          if (said) page.take(said, viewer).catch(() => {}) // the page has moved on meanwhile
        })
        page.attach(viewer).catch(() => viewer.close(4404)) // it has closed
      })
    })
    return listenOnLoopback(server)
  }

  const devtoolsOf = async (context: BrowserContext) => {
    const browser = context.browser()
    if (!browser) throw new Error('the browser has ended')
    return browser.newBrowserCDPSession()
  }
  const screensOf = (context: BrowserContext) => {
    const present = screens.get(context) ?? devtoolsOf(context).then(createScreens)
    screens.set(context, present)
    return present
  }

  return {
    async address(): Promise<{ readonly port: number; readonly path: string }> {
      listening ??= listen()
      return { port: await listening, path }
    },
    /** A page with a window of its own, since that decides how large and how sharp it is. */
    async newPage(context: BrowserContext): Promise<Page> {
      const url = OWN_PAGE + randomUUID()
      const devtools = await devtoolsOf(context)
      const opened = context.waitForEvent('page', { predicate: (page) => page.url() === url, timeout: OPENING_MS })
      const [page] = await Promise.all([opened, devtools.send('Target.createTarget', { url, newWindow: true })])
      await devtools.detach()
      return page
    },
    isOwn: (page: Page) => page.url().startsWith(OWN_PAGE),
    /** Resolves once all of it can be seen and used. */
    async watch(tabId: string, page: Page, options: PageOptions): Promise<void> {
      const place = await screensOf(page.context())
      const watched = new ShownPage(page, { ...options, place })
      shown.set(tabId, watched)
      page.on('close', () => shown.get(tabId) === watched && shown.delete(tabId))
      await watched.ready
    },
    pageOf: (tabId: string) => shown.get(tabId),
    /** The tab in which people have just asked for a page behind it: the browser doesn't tell who has opened such a one. */
    openerOfHidden(): string | undefined {
      const isAsking = (page: ShownPage) => page.opensBehind && performance.now() - page.lastInput < OPENS_MS
      const asking = [...shown].filter(([, page]) => isAsking(page))
      return asking.sort(([, one], [, other]) => other.lastInput - one.lastInput)[0]?.[0]
    },
  }
}
