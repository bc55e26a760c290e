import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import type { LookupAll } from '../../foundation/addresses'
import { errorText } from '../../foundation/errorCode'
import { guardPages, type HeldBackTexts, type PageGuard } from '../guard'
import { type CheckAddress, checkAddress } from './addressCheck'
import { Artifacts } from './artifacts'
import { runPageAction } from './pageActions'
import type { EngineCalls, EngineEvent, PageFacts, PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { isAnswering, terminateExecution } from './scripts'
import { factsOf } from './snapshot'
import { Tab } from './tab'
import { withoutLog } from './targets'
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
  /** Keeps the files that pages give, while it runs. */
  readonly artifactsDir: string
  readonly tell: (event: EngineEvent) => void
  readonly checkAddress?: CheckAddress
}

type Answers = { readonly [Call in keyof EngineCalls]: (input: never) => unknown }

/** The browser for foreign pages. It runs in a process of its own, which ends with the app, and the browser with it. */
export function createPageEngine(options: EngineOptions): Answers & { dispose(): void } {
  const { program, profileDir, texts, lookupFn, open, onPage, tell, checkAddress: check = checkAddress } = options
  const tabs = new Map<string, Tab>()
  const artifacts = new Artifacts(options.artifactsDir)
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
      for (const tabId of tabs.keys()) tell({ event: 'closed', tabId })
      tabs.clear()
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
    const [openerId, { sessionId = '' } = {}] = [...tabs].find(([, tab]) => tab.page === opener) ?? []
    if (openerId === undefined) return
    const tabId = randomUUID()
    keep(tabId, page, sessionId)
    tell({ event: 'opened', tabId, openerId, url: page.url() })
    // It was on its way before anybody could hold it.
    if (await check({ url: page.url(), isMainFrame: true })) await page.close()
  }

  function keep(tabId: string, page: Page, sessionId: string): Tab {
    const tab = new Tab(page, { sessionId, checkAddress: check })
    tabs.set(tabId, tab)
    artifacts.watch(page, sessionId)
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
      if (tabs.delete(tabId)) tell({ event: 'closed', tabId })
    })
    return tab
  }

  const tabOf = (tabId: string): Tab => {
    const tab = tabs.get(tabId)
    if (!tab) throw new PageRefusal(`tab ${tabId} not found or destroyed`, { status: 404 })
    return tab
  }
  const views = createViewServer(tabOf)
  const hide = (answer: PageFields) => [...tabs.values()].reduce((shown, { secrets }) => secrets.hideIn(shown), answer)

  async function navigate(tab: Tab, url: string, timeoutMs = NAVIGATION_MS): Promise<PageFacts> {
    const { page, dialogs, navigations } = tab
    await tab.devtools
    const go = async () => {
      // A page that hangs doesn't even leave.
      if (!(await isAnswering(tab))) await terminateExecution(tab)
      const load = () => page.goto(url, { timeout: timeoutMs, waitUntil: 'domcontentloaded' })
      await (guard?.named(url, load) ?? load())
    }
    await navigations
      .hold(() => dialogs.guard(go))
      .catch((error) => {
        if (!/Timeout/.test(errorText(error))) throw withoutLog(error)
        throw new Error(`navigation timed out after ${timeoutMs}ms`)
      })
    return factsOf(page)
  }

  async function openPage(tabId: string, url: string, sessionId: string): Promise<PageFacts> {
    const page = await (await browser()).newPage()
    const tab = keep(tabId, page, sessionId)
    return url && url !== 'about:blank' ? navigate(tab, url) : factsOf(page)
  }

  const answers: { readonly [Call in keyof EngineCalls]: (input: InputOf<Call>) => unknown } = {
    open({ tabId, url, sessionId }) {
      const known = tabs.get(tabId)
      if (known) return factsOf(known.page)
      const opened = opening.get(tabId) ?? openPage(tabId, url, sessionId).finally(() => opening.delete(tabId))
      opening.set(tabId, opened)
      return opened
    },
    async close({ tabId }) {
      const tab = tabs.get(tabId)
      // Whoever closes a tab needs not hear of it.
      tabs.delete(tabId)
      await tab?.page.close()
    },
    front: ({ tabId }) => tabOf(tabId).page.bringToFront(),
    navigate: ({ tabId, url, timeoutMs }) => navigate(tabOf(tabId), url, timeoutMs),
    async move({ tabId, step }) {
      const { page } = tabOf(tabId)
      if (step === 'back') await page.goBack({ waitUntil: 'commit' })
      else if (step === 'forward') await page.goForward({ waitUntil: 'commit' })
      else if (step === 'reload') await page.reload({ waitUntil: 'commit' })
      else await page.evaluate('window.stop()')
    },
    run: ({ tabId, action, fields }) => runPageAction(action, { tab: tabOf(tabId), fields, artifacts }),
    hide,
    viewPort: () => views.address(),
  }
  return { ...answers, dispose: () => artifacts.dispose() }
}

type InputOf<Call extends keyof EngineCalls> = Parameters<EngineCalls[Call]> extends [infer Input] ? Input : undefined
