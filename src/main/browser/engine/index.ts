import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import type { LookupAll } from '../../foundation/addresses'
import { errorText } from '../../foundation/errorCode'
import { guardPages, type HeldBackTexts, type PageGuard } from '../guard'
import { actOnPage } from './acts'
import type { EngineCalls, EngineEvent, PageFacts } from './protocol'
import { readPage } from './snapshot'
import { createViewServer } from './view'

const NAVIGATION_MS = 30_000

export interface EngineOptions {
  /** The browser's program. */
  readonly program: string
  /** Keeps its logins. */
  readonly profileDir: string
  /** What a page says that was held back. */
  readonly texts: HeldBackTexts
  /** Tells the addresses of names in place of the system. */
  readonly lookupFn?: LookupAll
  /** Gives a browser that runs already, in place of a headless one of its own. */
  readonly open?: () => Promise<BrowserContext>
  readonly onPage?: (tabId: string, page: Page) => void
  readonly tell: (event: EngineEvent) => void
}

type Answers = { readonly [Call in keyof EngineCalls]: (input: never) => unknown }

/** The browser for foreign pages. It runs in a process of its own, which ends with the app, and the browser with it. */
export function createPageEngine(options: EngineOptions): Answers {
  const { program, profileDir, texts, lookupFn, open, onPage, tell } = options
  const pages = new Map<string, Page>()
  /** Several can want the same tab while its page opens. */
  const opening = new Map<string, Promise<PageFacts>>()
  let starting: Promise<BrowserContext> | undefined
  let guard: PageGuard | undefined

  async function start(): Promise<BrowserContext> {
    mkdirSync(profileDir, { recursive: true, mode: 0o700 })
    const launch = open ?? chromium.launchPersistentContext.bind(chromium, profileDir)
    const context = await launch({
      executablePath: program,
      headless: true,
      chromiumSandbox: process.getuid?.() !== 0,
      viewport: { width: 1280, height: 800 },
      args: ['--disable-background-networking', '--disable-component-update'],
    })
    guard = await guardPages(context, { texts, ...(lookupFn && { lookupFn }) })
    context.on('close', () => {
      starting = undefined
      for (const tabId of pages.keys()) tell({ event: 'closed', tabId })
      pages.clear()
    })
    context.on('page', (page) => void adopt(page))
    return context
  }
  const browser = () => {
    starting ??= start().catch((error) => {
      starting = undefined
      throw error
    })
    return starting
  }

  /** A page that another one has opened gets a tab as well. */
  async function adopt(page: Page): Promise<void> {
    const opener = await page.opener().catch(() => null) // it is gone
    const openerId = [...pages].find(([, known]) => known === opener)?.[0]
    if (openerId === undefined) return
    const tabId = randomUUID()
    keep(tabId, page)
    tell({ event: 'opened', tabId, openerId, url: page.url() })
  }

  function keep(tabId: string, page: Page): void {
    pages.set(tabId, page)
    onPage?.(tabId, page)
    const tellFacts = () => {
      factsOf(page).then(
        (facts) => tell({ event: 'page', tabId, ...facts }),
        () => {}, // it is closing
      )
    }
    page.on('framenavigated', (frame) => frame === page.mainFrame() && tellFacts())
    page.on('load', tellFacts)
    page.on('close', () => {
      if (pages.delete(tabId)) tell({ event: 'closed', tabId })
    })
  }

  const pageOf = (tabId: string): Page => {
    const page = pages.get(tabId)
    if (!page) throw new Error(`tab ${tabId} not found or destroyed`)
    return page
  }
  const views = createViewServer(pageOf)

  async function navigate(page: Page, url: string, timeoutMs = NAVIGATION_MS): Promise<PageFacts> {
    const go = () => page.goto(url, { timeout: timeoutMs, waitUntil: 'domcontentloaded' })
    await (guard?.named(url, go) ?? go()).catch((error) => {
      throw new Error(/Timeout/.test(errorText(error)) ? `navigation timed out after ${timeoutMs}ms` : errorText(error))
    })
    return factsOf(page)
  }

  async function openPage(tabId: string, url: string): Promise<PageFacts> {
    const page = await (await browser()).newPage()
    keep(tabId, page)
    return url && url !== 'about:blank' ? navigate(page, url) : factsOf(page)
  }

  const answers: { readonly [Call in keyof EngineCalls]: (input: InputOf<Call>) => unknown } = {
    open({ tabId, url }) {
      const known = pages.get(tabId)
      if (known) return factsOf(known)
      const opened = opening.get(tabId) ?? openPage(tabId, url).finally(() => opening.delete(tabId))
      opening.set(tabId, opened)
      return opened
    },
    async close({ tabId }) {
      const page = pages.get(tabId)
      // Whoever closes a tab needs not hear of it.
      pages.delete(tabId)
      await page?.close()
    },
    front: ({ tabId }) => pageOf(tabId).bringToFront(),
    navigate: ({ tabId, url, timeoutMs }) => navigate(pageOf(tabId), url, timeoutMs),
    async move({ tabId, step }) {
      const page = pageOf(tabId)
      if (step === 'back') await page.goBack({ waitUntil: 'commit' })
      else if (step === 'forward') await page.goForward({ waitUntil: 'commit' })
      else if (step === 'reload') await page.reload({ waitUntil: 'commit' })
      else await page.evaluate('window.stop()')
    },
    snapshot: ({ tabId }) => readPage(pageOf(tabId)),
    async screenshot({ tabId, type = 'png' }) {
      const data = await pageOf(tabId).screenshot({ type, ...(type === 'jpeg' && { quality: 85 }) })
      return { mimeType: `image/${type}`, data }
    },
    act: ({ tabId, request }) => actOnPage(pageOf(tabId), request),
    viewPort: () => views.address(),
  }
  return answers
}

type InputOf<Call extends keyof EngineCalls> = Parameters<EngineCalls[Call]> extends [infer Input] ? Input : undefined

async function factsOf(page: Page): Promise<PageFacts> {
  return { url: page.url(), title: await page.title() }
}
