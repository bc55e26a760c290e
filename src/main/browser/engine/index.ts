import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { type BrowserContext, chromium, type Download, type Page } from 'playwright-core'
import type { LookupAll } from '../../foundation/addresses'
import { errorText } from '../../foundation/errorCode'
import { guardPages, type HeldBackTexts, type PageGuard, refusalAt } from '../guard'
import {
  copyBeside,
  createViews,
  keepDownload,
  type PageRoom,
  type PageScriptSources,
  REST_MS,
  type ShownFacts,
  untilRest,
} from '../view'
import { type Artifact, Artifacts } from './artifacts'
import { isLook, runPageAction } from './pageActions'
import type { EngineCalls, EngineEvent, PageFacts, PageFields, ShownTab } from './protocol'
import { PageRefusal } from './refusal'
import { isAnswering, terminateExecution } from './scripts'
import { seldom } from './seldom'
import { factsOf } from './snapshot'
import { Tab } from './tab'
import { withoutLog } from './targets'

const NAVIGATION_MS = 30_000
/** Some pages change their title without end, and all windows hear of it. */
const FACTS_MS = 300
const MOST_TRIES = 3
/** Further ones make room: they load anew for whoever uses their tabs next. */
const MOST_PAGES = 40

export interface EngineOptions {
  /** The browser's program. */
  readonly program: string
  /** Keeps its logins. */
  readonly profileDir: string
  /** In which sites answer where they can. */
  readonly language?: string
  readonly isDark?: boolean
  /** What a page says that was held back. */
  readonly texts: HeldBackTexts
  /** Tells the addresses of names in place of the system. */
  readonly lookupFn?: LookupAll
  /** Gives a browser that runs already and has windows of its own, in place of one that only the app shows. */
  readonly open?: () => Promise<BrowserContext>
  /** `noteTouch` is called when somebody uses mouse or keys there. */
  readonly onPage?: (tabId: string, page: Page, noteTouch: () => void) => void
  /** Keeps the files that pages give, while it runs. */
  readonly artifactsDir: string
  /** Where people look for what they have downloaded. */
  readonly downloadsDir: string
  readonly scripts: PageScriptSources
  readonly tell: (event: EngineEvent) => void
}

/** Whose page it is, and how people see it. */
interface KeptPage {
  readonly sessionId: string
  readonly isBound?: boolean | undefined
  readonly room?: PageRoom | undefined
  /** The tab whose page has opened it. */
  readonly opener?: Tab | undefined
}

type Answers = { readonly [Call in keyof EngineCalls]: (input: never) => unknown }

/** The browser for foreign pages. It runs in a process of its own, which ends with the app, and the browser with it. */
export function createPageEngine(options: EngineOptions): Answers & { end(): Promise<void>; dispose(): void } {
  const { program, profileDir, language, downloadsDir, scripts, tell, lookupFn } = options
  const tabs = new Map<string, Tab>()
  const artifacts = new Artifacts(options.artifactsDir)
  /** Several can want the same tab while its page opens. */
  const opening = new Map<string, Promise<Tab>>()
  const loading = new Map<string, Promise<PageFacts>>()
  const views = createViews()
  let starting: Promise<BrowserContext> | undefined
  let guard: PageGuard | undefined
  const uses = new Set<string>()
  let isOver = false
  let look = lookOf(options.isDark)

  async function launch(tries = 1): Promise<BrowserContext> {
    const launched = chromium.launchPersistentContext(profileDir, {
      executablePath: program,
      headless: true,
      chromiumSandbox: process.getuid?.() !== 0,
      // Each page has the room that people give it.
      viewport: null,
      colorScheme: look,
      // A click opens one page, not hundreds.
      ignoreDefaultArgs: ['--hide-scrollbars', '--mute-audio', '--disable-popup-blocking'],
      args: [
        ...['--disable-background-networking', '--disable-component-update'],
        // Without a window the browser takes no notice of the system's language.
        ...(language && language !== 'en'
          ? [`--accept-lang=${[...new Set([language, language.split('-')[0], 'en'])].join(',')}`]
          : []),
      ],
      // Who ends this process ends it by `end`.
      ...{ handleSIGTERM: false, handleSIGINT: false, handleSIGHUP: false },
    })
    return launched.catch(async (error) => {
      // That of the app's last run may still be writing what it keeps.
      if (tries >= MOST_TRIES || isOver) throw error
      await pause(1000)
      return launch(tries + 1)
    })
  }

  async function start(): Promise<BrowserContext> {
    mkdirSync(profileDir, { recursive: true, mode: 0o700 })
    const context = await (options.open ?? launch)()
    guard = await guardPages(context, { texts: options.texts, ...(lookupFn && { lookupFn }) })
    context.on('close', () => {
      // The tabs stay, and load anew for whoever looks at them next.
      starting = undefined
      tabs.clear()
    })
    context.on('page', (page) => void adopt(page).catch(() => {})) // it has closed meanwhile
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
    if (views.isOwn(page)) return
    if (options.open) keepOfPeople(page)
    const opener = await page.opener().catch(() => null) // it is gone
    const openerId = [...tabs].find(([, tab]) => tab.page === opener)?.[0] ?? views.openerOfHidden()
    const [from, openerTab] = openerId === undefined ? [] : [views.pageOf(openerId), tabs.get(openerId)]
    // The tabs of a browser with windows are opened without an opener, by `open`.
    if (openerId === undefined && options.open) return
    // What belongs to no tab belongs to no session, either.
    if (openerId === undefined || from?.isBound) return void page.close()
    const keepFirst = (download: Download) => void (from?.isWanted && from.keepDownload(download))
    page.on('download', keepFirst)
    // Many open a page only to begin a download, and it closes at once.
    if (page.url() === 'about:blank' || !page.url())
      await Promise.race([page.waitForEvent('close').catch(() => {}), pause(300)])
    if (page.isClosed()) return
    const tabId = randomUUID()
    tell({ event: 'opened', tabId, openerId, url: page.url(), isByPeople: Boolean(from?.isWanted) })
    if (from?.isWanted && !from.opensBehind) from.lead(tabId)
    page.off('download', keepFirst)
    await keep(tabId, page, { sessionId: openerTab?.sessionId ?? '', room: from?.room, opener: openerTab })
  }

  /** What people save in a window of the browser where no agent has a tab. */
  function keepOfPeople(page: Page): void {
    page.on('download', (download) => {
      const isOfTab = [...tabs.values()].some((tab) => tab.page === page)
      if (!isOfTab) void keepDownload(download, downloadsDir, () => {})
    })
  }

  async function keep(tabId: string, page: Page, { sessionId, isBound = false, room, opener }: KeptPage): Promise<Tab> {
    const tab = new Tab(page, {
      ...{ sessionId, opener, refusalAt: (at) => refusalAt(at, lookupFn), asksForLogins: !options.open },
      isLeftUnasked: () => views.pageOf(tabId)?.isLeftUnasked ?? false,
    })
    tabs.set(tabId, tab)
    options.onPage?.(tabId, page, () => tab.noteTouch())
    const tellFacts = seldom<ShownFacts>(FACTS_MS, (facts) => {
      // By now another page can stand in its place.
      if (tabs.get(tabId) === tab) tell({ event: 'page', tabId, ...facts })
    })
    const onDownload = (file: Promise<Artifact>) => {
      if (!options.open || !tab.isUsedByPeople()) return
      const copying = file.then(({ path, suggestedFilename }) => copyBeside(path, downloadsDir, suggestedFilename))
      copying.catch(() => {}) // the browser's own window says what became of it
    }
    if (!isBound) artifacts.watch(page, sessionId, onDownload)
    page.on('close', async () => {
      if (tabs.get(tabId) !== tab || !tabs.delete(tabId)) return
      // All of them close when the browser ends, and then their tabs stay.
      await pause(200)
      if (!isOver && page.context().browser()?.isConnected()) tell({ event: 'closed', tabId })
    })
    if (options.open) {
      // People see it in its own window.
      const tellNow = () => {
        factsOf(page).then(tellFacts, () => {}) // it is closing
      }
      page.on('framenavigated', (frame) => frame === page.mainFrame() && tellNow())
      page.on('load', tellNow)
      return tab
    }
    await views.watch(tabId, page, {
      ...{ scripts, downloadsDir, isBound, secrets: tab.secrets, logins: tab.logins, ...(room && { room }) },
      onFacts: tellFacts,
      onFilesWanted: (wanted) => tell({ event: 'files-wanted', tabId, ...wanted }),
    })
    dress(page)
    return tab
  }

  /** While a page is on its way this takes until it has come. */
  const dress = (page: Page) => void page.emulateMedia({ colorScheme: look }).catch(() => {}) // it has closed

  const tabOf = (tabId: string): Tab => {
    const tab = tabs.get(tabId)
    if (!tab) throw new PageRefusal(`tab ${tabId} not found or destroyed`, { status: 404 })
    return tab
  }
  /** People's input goes first: whatever takes the page away from them or changes it waits. */
  async function untilPeopleRest(tabId: string): Promise<void> {
    const tab = tabs.get(tabId)
    await (views.pageOf(tabId)?.untilPeopleRest() ??
      untilRest(() => (tab ? tab.lastTouch + REST_MS - performance.now() : 0)))
  }
  const hide = (answer: PageFields) => [...tabs.values()].reduce((shown, { secrets }) => secrets.hideIn(shown), answer)

  async function navigate(tab: Tab, url: string, timeoutMs = NAVIGATION_MS): Promise<PageFacts> {
    const { page, dialogs, navigations, logins } = tab
    await tab.devtools
    const go = async () => {
      // A page that hangs doesn't even leave.
      if (!(await isAnswering(tab))) await terminateExecution(tab)
      const load = () => page.goto(url, { timeout: timeoutMs, waitUntil: 'domcontentloaded' })
      await logins.untilAsked(guard?.named(url, load) ?? load())
    }
    await tab
      .whileActing(() => navigations.hold(() => dialogs.guard(go)))
      .catch((error) => {
        if (!/Timeout/.test(errorText(error))) throw withoutLog(error)
        throw new Error(`navigation timed out after ${timeoutMs}ms`)
      })
    // The page itself says nothing yet.
    return logins.open ? { url: logins.open.url, title: '' } : factsOf(page)
  }

  async function create({ tabId, url, sessionId, isBound }: ShownTab): Promise<Tab> {
    const context = await browser()
    // In a browser with windows a new tab comes in front of the one in which somebody types.
    if (options.open) await Promise.all([...tabs.keys()].map(untilPeopleRest))
    const page = await (options.open ? context.newPage() : views.newPage(context))
    const tab = await keep(tabId, page, { sessionId, isBound })
    if (isBound) await guard?.bind(page, url)
    if (url && url !== 'about:blank') {
      const load = navigate(tab, url).finally(() => loading.delete(tabId))
      load.catch(() => {}) // whoever waits for it hears of it; all others see it
      loading.set(tabId, load)
    }
    return tab
  }

  /** That which nobody has used for the longest time, unless somebody looks at it or hears it. */
  function makeRoom(): void {
    if (tabs.size < MOST_PAGES || options.open) return
    const idle = [...uses.keys()].find((tabId) => {
      const page = views.pageOf(tabId)
      return page && !page.isSeen && !page.facts.isAudible
    })
    if (idle === undefined) return
    const tab = tabs.get(idle)
    tabs.delete(idle)
    uses.delete(idle)
    void tab?.page.close().catch(() => {}) // it has closed already
  }

  /** The page of a tab, which may still load. */
  async function open(tab: ShownTab): Promise<Tab> {
    // The latest use stands last.
    uses.delete(tab.tabId)
    uses.add(tab.tabId)
    const present = opening.get(tab.tabId) ?? tabs.get(tab.tabId)
    if (present) return present
    makeRoom()
    const created = create(tab).finally(() => opening.delete(tab.tabId))
    opening.set(tab.tabId, created)
    return created
  }

  const answers: { readonly [Call in keyof EngineCalls]: (input: InputOf<Call>) => unknown } = {
    async open(tab) {
      const { page } = await open(tab)
      return (await loading.get(tab.tabId)) ?? factsOf(page)
    },
    show: async (tab) => void (await open(tab)),
    go({ tabId, url }) {
      // What is wrong with it stands in the page.
      void navigate(tabOf(tabId), url).catch(() => {})
    },
    async renew(tab) {
      const old = tabs.get(tab.tabId)
      tabs.delete(tab.tabId)
      // One that hangs takes its time.
      void old?.page.close().catch(() => {})
      await open(tab)
    },
    dress({ isDark }) {
      look = lookOf(isDark)
      if (!options.open) for (const { page } of tabs.values()) dress(page)
    },
    giveFiles: ({ tabId, paths }) => views.pageOf(tabId)?.giveFiles(paths),
    async close({ tabId }) {
      const tab = tabs.get(tabId)
      // Whoever closes a tab needs not hear of it.
      tabs.delete(tabId)
      await tab?.page.close()
    },
    rest: ({ tabIds }) => Promise.all(tabIds.map(untilPeopleRest)).then(() => {}),
    front: ({ tabId }) => tabOf(tabId).page.bringToFront(),
    async navigate({ tabId, url, timeoutMs }) {
      await untilPeopleRest(tabId)
      return navigate(tabOf(tabId), url, timeoutMs)
    },
    async move({ tabId, step }) {
      const { page } = tabOf(tabId)
      if (step === 'back') await page.goBack({ waitUntil: 'commit' })
      else if (step === 'forward') await page.goForward({ waitUntil: 'commit' })
      else if (step === 'reload') await page.reload({ waitUntil: 'commit' })
      // A page that is on its way hears no script.
      else await (await tabOf(tabId).devtools).send('Page.stopLoading')
    },
    async run({ tabId, action, fields }) {
      if (isLook(action, fields)) return runPageAction(action, { tab: tabOf(tabId), fields, artifacts })
      await untilPeopleRest(tabId)
      const tab = tabOf(tabId)
      return tab.whileActing(() => runPageAction(action, { tab, fields, artifacts }))
    },
    async examine({ sessionId }) {
      const ofSession = [...tabs].filter(([, tab]) => tab.sessionId === sessionId)
      const pages = ofSession.map(async ([targetId, tab]) => ({
        ...{ targetId, dialogs: tab.dialogs.state(), network: tab.network.summary() },
        isAnswering: await isAnswering(tab),
      }))
      return hide({ pages: await Promise.all(pages), files: artifacts.list(sessionId) })
    },
    hide,
    viewPort: () => views.address(),
  }
  return {
    ...answers,
    /** The browser writes down what it keeps. */
    async end(): Promise<void> {
      isOver = true
      await (await starting?.catch(() => undefined))?.close()
    },
    dispose: () => artifacts.dispose(),
  }
}

const lookOf = (isDark = false) => (isDark ? ('dark' as const) : ('light' as const))

type InputOf<Call extends keyof EngineCalls> = Parameters<EngineCalls[Call]> extends [infer Input] ? Input : undefined
