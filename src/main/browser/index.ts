import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { browserChannels } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { SidebarTab } from '@marnu/maker-shared/sidebarTabs'
import type { Shell } from '../../shell/types'
import { requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { HostText, Logger } from '../foundation/types'
import type { SidebarTabKeeper } from '../sidebarTabs'
import { createPageActions, failureOf, type Handler } from './actions'
import { type EngineEvent, HISTORY_STEPS } from './engine/protocol'
import { createEngineProcess } from './engineProcess'
import type { BrowserBackend, BrowserCaller, BrowserRuntimeRequest, BrowserRuntimeResult } from './types'
import { webAddressOf } from './webAddress'

export type * from './types'

const VIEW_PATH = '/browser-view'
const KIND = 'web-browser'

export interface WebBrowserOptions {
  readonly shell: Pick<Shell, 'startHelper' | 'browserProgram' | 'bridge'>
  readonly router: Pick<Router, 'serve'>
  /** The tabs of the right sidebar, in which each page has its place, also while no window shows it. */
  readonly tabs: SidebarTabKeeper
  /** Where the logins of the pages lie. */
  readonly profileDir: () => string
  readonly t: HostText
  readonly log: Logger
}

/** Pages of foreign sites in tabs beside the conversation, which the user and the session's agent share. */
export function createWebBrowser({ shell, router, tabs, profileDir, t, log }: WebBrowserOptions): BrowserBackend {
  const stops = createStops(log)
  /** By tab: its session, of those whose page is open. */
  const sessions = new Map<string, string>()
  const downloadsDir = () => downloadsDirOf(profileDir())
  const onEnded = () => sessions.clear()
  const engine = createEngineProcess({ shell, profileDir, downloadsDir, t, onEvent, onEnded })
  let stopViews = () => {}

  const tabsOf = async (sessionId: string) => (await tabs.list(sessionId)).tabs.filter(({ kind }) => kind === KIND)

  async function tabOf(sessionId: string, tabId: string): Promise<SidebarTab> {
    const tab = (await tabsOf(sessionId)).find(({ id }) => id === tabId)
    if (!tab) throw new Error(`tab ${tabId} not in active session ${sessionId}`)
    return tab
  }

  /** The page of a tab. After a restart of the app it loads with its first use. */
  async function openPage(sessionId: string, { id: tabId, state }: SidebarTab) {
    sessions.set(tabId, sessionId)
    return engine.ask('open', { tabId, url: addressIn(state), sessionId })
  }

  async function createTab(sessionId: string, url: string, isByAgent: boolean) {
    const tab: SidebarTab = { id: randomUUID(), kind: KIND, state: { url, isByAgent } }
    await tabs.open(sessionId, tab, { isInFront: !isByAgent })
    const { title } = await openPage(sessionId, tab)
    return { targetId: tab.id, tabId: tab.id, url, title }
  }

  function onEvent(event: EngineEvent): void {
    const sessionId = sessions.get(event.event === 'opened' ? event.openerId : event.tabId)
    if (sessionId === undefined) return
    const work = async () => {
      if (event.event === 'page') {
        const { url, title } = event
        await tabs.change(sessionId, event.tabId, (state) => ({ ...(isRecord(state) && state), url, title }))
      } else if (event.event === 'opened') {
        sessions.set(event.tabId, sessionId)
        await tabs.open(sessionId, { id: event.tabId, kind: KIND, state: { url: event.url } }, { isInFront: true })
      } else {
        sessions.delete(event.tabId)
        await tabs.close(sessionId, event.tabId)
      }
    }
    work().catch((error) => log.warn('a tab does not say what its page shows', { error: errorText(error) }))
  }

  /** The tab that a request names, with its page open. */
  async function pageOf({ targetId }: BrowserRuntimeRequest, { sessionId }: BrowserCaller) {
    if (!targetId) throw new Error('targetId required')
    await openPage(sessionId, await tabOf(sessionId, targetId))
    return targetId
  }

  const handlers: Readonly<Record<string, Handler>> = {
    async tabs(_, { sessionId }) {
      const all = (await tabsOf(sessionId)).map(({ id, state }) => ({
        ...{ targetId: id, suggestedTargetId: id, tabId: id },
        ...{ url: addressIn(state), title: titleIn(state) },
      }))
      // A page can write into its address what was typed there.
      return engine.isRunning() ? engine.ask('hide', { tabs: all }) : { tabs: all }
    },
    open: ({ url }, { sessionId }) => createTab(sessionId, webAddressOf(textOf(url) ?? ''), true),
    async focus(request, { sessionId }) {
      const tabId = await pageOf(request, { sessionId })
      await tabs.setActive(sessionId, tabId)
      return { tabId }
    },
    async close(request, { sessionId }) {
      const { id: tabId } = await tabOf(sessionId, request.targetId ?? '')
      await tabs.close(sessionId, tabId)
      return { tabId }
    },
    ...createPageActions({ engine, pageOf, downloadsOf: (sessionId) => path.join(downloadsDir(), sessionId) }),
  }

  stops.add(
    tabs.onClosed((tab) => {
      if (tab.kind !== KIND || !sessions.delete(tab.id) || !engine.isRunning()) return
      engine.ask('close', { tabId: tab.id }).catch(() => {}) // it is gone already
    }),
    router.serve(browserChannels, {
      webBrowser: {
        async view(_, sessionOf, tab) {
          const [sessionId, tabId] = [requireString(sessionOf, 'sessionId'), requireString(tab, 'tabId')]
          await openPage(sessionId, await tabOf(sessionId, tabId))
          stopViews = shell.bridge.relaySockets(VIEW_PATH, await engine.ask('viewPort'))
          return `${VIEW_PATH}?tab=${encodeURIComponent(tabId)}`
        },
        async navigate(_, sessionId, targetId, address) {
          const caller = { sessionId: requireString(sessionId, 'sessionId') }
          const tabId = await pageOf({ action: 'navigate', targetId: requireString(targetId, 'tabId') }, caller)
          await engine.ask('navigate', { tabId, url: webAddressOf(requireString(address, 'address')) })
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

  return {
    kind: 'rsb-webview',
    async call(request, caller): Promise<BrowserRuntimeResult> {
      const { action } = request
      const handler = Object.hasOwn(handlers, action) ? handlers[action] : undefined
      if (!handler) {
        const message = `unknown action: ${action}`
        return { ok: false, action, errorCode: 'BROWSER_RUNTIME_INVALID_REQUEST', message }
      }
      try {
        return { ok: true, action, status: 200, data: await handler(request, caller) }
      } catch (error) {
        return failureOf(action, error)
      }
    },
    async dispose() {
      stops.dispose()
      stopViews()
      engine.dispose()
    },
  }
}

/** What pages give lies beside what they keep, for as long as the app runs. */
export const downloadsDirOf = (profileDir: string): string => path.join(`${profileDir}-files`, `process-${process.pid}`)

const addressIn = (state: unknown): string => (isRecord(state) && textOf(state.url)) || 'about:blank'
const titleIn = (state: unknown): string => (isRecord(state) && textOf(state.title)) || ''
