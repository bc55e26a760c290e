import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { browserChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, type JsonRecord, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { SidebarTab } from '@marnu/maker-shared/sidebarTabs'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import type { FileDialog, Shell, Unsubscribe } from '../../shell/types'
import { requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { HostText, Logger } from '../foundation/types'
import type { SidebarTabKeeper } from '../sidebarTabs'
import { createPageActions } from './actions'
import { type ActionHandler, createCalls } from './calls'
import { type EngineEvent, HISTORY_STEPS, type PageFields } from './engine/protocol'
import { createEngineProcess, type PageTheme } from './engineProcess'
import { createProjectPages, type ProjectPagesOptions } from './projectPages'
import type { BrowserBackend, BrowserCaller, BrowserRuntimeRequest } from './types'
import type { FilesWanted } from './view'
import { webAddressOf } from './webAddress'

export type * from './types'

const VIEW_PATH = '/browser-view'
const KIND = 'web-browser'
const CAPTCHA = 'captcha'
const SHOWN_ACTIVITY = 20
/** All windows get those of all tabs. */
const MOST_ICON_CHARS = 8000

export interface WebBrowserOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'browserProgram' | 'bridge' | 'paths' | 'dialogs' | 'windows'>
  readonly router: Pick<Router, 'serve'>
  /** The tabs of the right sidebar, in which each page has its place, also while no window shows it. */
  readonly tabs: SidebarTabKeeper
  /** Where the logins of the pages lie. */
  readonly profileDir: () => string
  /** Undefined where nobody can sign in. */
  readonly captchaAddress: () => Promise<string | undefined>
  /** The folder of a session, whose files are pages, too. */
  readonly workingDirOf: ProjectPagesOptions['workingDirOf']
  readonly isPathAllowed: ProjectPagesOptions['isPathAllowed']
  /** Copies of what the user has attached to messages. */
  readonly attachedDir: () => string
  /** Its pages end with a session. */
  readonly onSessionDeleted?: (listener: (sessionId: string) => void) => Unsubscribe
  readonly t: HostText
  /** The user's, in which sites answer where they can. */
  readonly language?: () => string
  /** The app's, which sites follow where they can. */
  readonly theme?: PageTheme
  readonly log: Logger
}

/** Pages of foreign sites in tabs beside the conversation, which the user and the session's agent share. */
export function createWebBrowser(options: WebBrowserOptions): BrowserBackend {
  const { shell, router, tabs, profileDir, captchaAddress, attachedDir, t, language, theme, log } = options
  const stops = createStops(log)
  const projectPages = createProjectPages(options)
  /** By tab: its session, of those whose page is open. */
  const sessions = new Map<string, string>()
  const artifactsDir = () => artifactsDirOf(profileDir())
  const onEnded = () => sessions.clear()
  const engine = createEngineProcess({
    shell,
    profileDir,
    artifactsDir,
    t,
    ...(language && { language }),
    ...(theme && { theme }),
    onEvent,
    onEnded,
  })
  let stopViews = () => {}

  const tabsOf = async (sessionId: string) => (await tabs.list(sessionId)).tabs.filter(({ kind }) => kind === KIND)

  async function tabOf(sessionId: string, tabId: string): Promise<SidebarTab> {
    const tab = (await tabsOf(sessionId)).find(({ id }) => id === tabId)
    if (!tab) throw new Error(`tab ${tabId} not in active session ${sessionId}`)
    return tab
  }

  /** What the browser is to load: a site, or a file of the session's project. */
  const servedAddress = async (sessionId: string, typed: string) =>
    (await projectPages.servedAddress(sessionId, typed.trim())) ?? webAddressOf(typed)
  /** The same as users know it, and as it still holds after a restart. */
  const knownAddress = async (sessionId: string, typed: string) =>
    projectPages.shownAddress(await servedAddress(sessionId, typed))

  /** The page of a tab. After a restart of the app it loads with its first use. */
  async function openPage(sessionId: string, { id: tabId, state }: SidebarTab) {
    sessions.set(tabId, sessionId)
    return engine.ask('open', { tabId, url: await servedAddress(sessionId, addressIn(state)), sessionId })
  }

  async function createTab(sessionId: string, url: string, isByAgent: boolean) {
    const tab: SidebarTab = { id: randomUUID(), kind: KIND, state: { url, isByAgent, isUnseen: isByAgent } }
    await tabs.open(sessionId, tab, { isInFront: !isByAgent })
    try {
      const { title } = await openPage(sessionId, tab)
      return { targetId: tab.id, tabId: tab.id, url, title }
    } catch (error) {
      // Nobody has been told its name.
      await tabs.close(sessionId, tab.id)
      throw error
    }
  }

  function onEvent(event: EngineEvent): void {
    const sessionId = sessions.get(event.event === 'opened' ? event.openerId : event.tabId)
    if (sessionId === undefined) return
    follow(event, sessionId).catch((error) => {
      log.warn('a tab does not say what its page shows', { error: errorText(error) })
    })
  }

  async function follow(event: EngineEvent, sessionId: string): Promise<void> {
    const { tabId } = event
    if (event.event === 'page') {
      const { title, favicon = '', isAudible = false } = event
      const facts = {
        url: projectPages.shownAddress(event.url),
        title: title.slice(0, 300),
        favicon: favicon.length < MOST_ICON_CHARS ? favicon : '',
        isAudible,
      }
      await tabs.change(sessionId, tabId, (state) => ({ ...(isRecord(state) && state), ...facts }))
    } else if (event.event === 'opened') {
      const { url, openerId, isByPeople } = event
      sessions.set(tabId, sessionId)
      const state = { url: projectPages.shownAddress(url), openerId, isByAgent: !isByPeople, isUnseen: !isByPeople }
      try {
        await tabs.open(sessionId, { id: tabId, kind: KIND, state }, { isInFront: false, after: openerId })
      } catch (error) {
        // There are too many tabs: nobody would see the page.
        sessions.delete(tabId)
        await engine.ask('close', { tabId })
        throw error
      }
    } else if (event.event === 'files-wanted') {
      await engine.ask('giveFiles', { tabId, paths: await chooseFiles(event) })
    } else {
      sessions.delete(tabId)
      await tabs.close(sessionId, tabId)
    }
  }

  async function chooseFiles({ accept, kind }: FilesWanted): Promise<readonly string[]> {
    const { dialogs, windows } = shell
    const parent = windows.focused()
    const dialog = { ...filtersOf(accept), ...(parent && { parent }) }
    if (kind === 'files') return dialogs.openFiles(dialog)
    const chosen = await (kind === 'folder' ? dialogs.openDirectory(dialog) : dialogs.openFile(dialog))
    return chosen === null ? [] : [chosen]
  }

  /** Where the app's own pages see a tab. */
  async function viewOf(tabId: string): Promise<string> {
    stopViews = shell.bridge.relaySockets(VIEW_PATH, await engine.ask('viewPort'))
    return `${VIEW_PATH}?tab=${encodeURIComponent(tabId)}`
  }

  /** The tab that a request names, with its page open. */
  async function pageOf({ targetId }: BrowserRuntimeRequest, { sessionId }: BrowserCaller) {
    if (!targetId) throw new Error('targetId required')
    await openPage(sessionId, await tabOf(sessionId, targetId))
    return targetId
  }

  async function listTabs(sessionId: string): Promise<PageFields> {
    const all = (await tabsOf(sessionId)).map(({ id, state }) => ({
      ...{ targetId: id, suggestedTargetId: id, tabId: id },
      ...{ url: addressIn(state), title: titleIn(state) },
    }))
    // A page can write into its address what was typed there.
    return engine.isRunning() ? engine.ask('hide', { tabs: all }) : { tabs: all }
  }

  const handlers: Readonly<Record<string, ActionHandler>> = {
    tabs: (_, { sessionId }) => listTabs(sessionId),
    /** Starts nothing: what is wrong would be another thing afterwards. */
    async doctor(_, { sessionId }) {
      const { pages, files } = engine.isRunning() ? await engine.ask('examine', { sessionId }) : {}
      const stateOf = (tab: JsonRecord) => recordsIn(pages).find(({ targetId }) => targetId === tab.targetId)
      const listed = recordsIn((await listTabs(sessionId)).tabs)
      return {
        ...{ backend: 'rsb-webview', isRunning: engine.isRunning(), activeSessionId: sessionId },
        tabs: listed.map((tab) => ({ ...tab, isOpen: stateOf(tab) !== undefined, ...stateOf(tab) })),
        artifacts: files ?? [],
        recentActivity: calls.recent(sessionId, SHOWN_ACTIVITY),
      }
    },
    open: async ({ url }, { sessionId }) =>
      createTab(sessionId, await knownAddress(sessionId, textOf(url) ?? ''), true),
    async focus(request, { sessionId }) {
      const tabId = await pageOf(request, { sessionId })
      // Who is typing would go on in another page.
      await engine.ask('rest', { tabIds: (await tabsOf(sessionId)).map(({ id }) => id) })
      await tabs.setActive(sessionId, tabId)
      return { tabId }
    },
    async close(request, { sessionId }) {
      const { id: tabId } = await tabOf(sessionId, request.targetId ?? '')
      if (engine.isRunning()) await engine.ask('rest', { tabIds: [tabId] })
      await tabs.close(sessionId, tabId)
      return { tabId }
    },
    ...createPageActions({
      ...{ engine, pageOf, servedAddress },
      foldersOf: ({ sessionId, workingDir }) => ({
        ...{ workingDir, given: path.join(artifactsDir(), sessionId), attached: attachedDir() },
      }),
    }),
  }

  async function closeAll(sessionId: string): Promise<void> {
    for (const { id } of await tabsOf(sessionId)) await tabs.close(sessionId, id)
  }
  const stopDeletions = options.onSessionDeleted?.((sessionId) => {
    closeAll(sessionId).catch((error) => {
      log.warn('pages of a deleted session stay open', { error: errorText(error) })
    })
  })
  stops.add(
    theme?.onDarkChange((isDark) => {
      if (engine.isRunning()) engine.ask('dress', { isDark }).catch(() => {}) // it has ended just now
    }) ?? (() => {}),
    () => stopDeletions?.(),
    tabs.onClosed((tab) => {
      if (tab.kind !== KIND || !sessions.delete(tab.id) || !engine.isRunning()) return
      engine.ask('close', { tabId: tab.id }).catch(() => {}) // it is gone already
    }),
    router.serve(browserChannels, {
      captcha: {
        async open(_, kind) {
          const page = URL.parse((await captchaAddress()) ?? '')
          if (!page || !isSafeUrl(page.href)) throwIpcError('PRECONDITION_FAILED', 'there is no captcha page')
          page.searchParams.set('action', requireString(kind, 'kind', { maxLength: 20 }))
          await engine.ask('renew', { tabId: CAPTCHA, url: page.href, sessionId: '', isBound: true })
          return { view: await viewOf(CAPTCHA), address: page.href }
        },
        close: () => engine.ask('close', { tabId: CAPTCHA }),
      },
      webBrowser: {
        async view(_, sessionOf, tab) {
          const [sessionId, tabId] = [requireString(sessionOf, 'sessionId'), requireString(tab, 'tabId')]
          const { state } = await tabOf(sessionId, tabId)
          sessions.set(tabId, sessionId)
          if (isRecord(state) && state.isUnseen) {
            await tabs.change(sessionId, tabId, (now) => ({ ...(isRecord(now) && now), isUnseen: false }))
          }
          await engine.ask('show', { tabId, url: await servedAddress(sessionId, addressIn(state)), sessionId })
          return viewOf(tabId)
        },
        async renew(_, sessionOf, tab) {
          const [sessionId, tabId] = [requireString(sessionOf, 'sessionId'), requireString(tab, 'tabId')]
          const { state } = await tabOf(sessionId, tabId)
          await engine.ask('renew', { tabId, url: await servedAddress(sessionId, addressIn(state)), sessionId })
        },
        async navigate(_, sessionOf, tab, address) {
          const [sessionId, tabId] = [requireString(sessionOf, 'sessionId'), requireString(tab, 'tabId')]
          const url = await servedAddress(sessionId, requireString(address, 'address'))
          const { state } = await tabOf(sessionId, tabId)
          sessions.set(tabId, sessionId)
          await engine.ask('show', { tabId, url: await servedAddress(sessionId, addressIn(state)), sessionId })
          await engine.ask('go', { tabId, url })
        },
        async move(_, sessionId, targetId, wanted) {
          const caller = { sessionId: requireString(sessionId, 'sessionId') }
          const tabId = await pageOf({ action: 'move', targetId: requireString(targetId, 'tabId') }, caller)
          const step = HISTORY_STEPS.find((known) => known === wanted)
          if (step) await engine.ask('move', { tabId, step })
        },
      },
    }),
  )

  const calls = createCalls(handlers, log)
  return {
    kind: 'rsb-webview',
    call: calls.call,
    async dispose() {
      calls.end()
      stops.dispose()
      projectPages.dispose()
      stopViews()
      engine.dispose()
    },
  }
}

/** What pages give lies beside what they keep, for as long as the app runs. */
export const artifactsDirOf = (profileDir: string): string => path.join(`${profileDir}-files`, `process-${process.pid}`)

/** A field says which files it takes as ".png, image/*". */
function filtersOf(accept: string): Pick<FileDialog, 'filters'> {
  const extensions = accept.split(',').flatMap((one) => /^\s*\.([\w-]{1,20})\s*$/.exec(one)?.[1] ?? [])
  return extensions.length ? { filters: [{ name: extensions.join(', '), extensions }] } : {}
}

const addressIn = (state: unknown): string => (isRecord(state) && textOf(state.url)) || 'about:blank'
const titleIn = (state: unknown): string => (isRecord(state) && textOf(state.title)) || ''
