import fs from 'node:fs/promises'
import path from 'node:path'
import { isOwnPage, ManagedWindow } from './appWindow'
import type { BridgeServer } from './bridgeServer'
import { type AroundOpening, Browser, type Page } from './browser'
import { Emitter } from './emitter'
import { createEndedSites } from './endedSites'
import type { PageConnection } from './pageConnection'
import { APP_HOST, APP_ORIGIN, COOKIE_NAME, type PageServer } from './pageServer'
import type { AppWindow, ShellFacts, ShellPaths, ShellWindows, Unsubscribe, WindowOptions } from './types'

/** A page or a browser that ends again and again is not started for ever. */
const MAX_LOSSES = 5
const LOSSES_WITHIN_MS = 60_000
/** From then on the windows come back without what they showed: it may be the reason. */
const LOSSES_BEFORE_LEAVING = 2

export interface WindowsOptions {
  readonly program: string
  readonly facts: ShellFacts
  readonly paths: ShellPaths
  readonly env: Readonly<Record<string, string | undefined>>
  readonly server: PageServer
  readonly bridges: BridgeServer
  readonly openExternal: (address: string) => void
  readonly log: (text: string) => void
  /** The last window is lost, and there can't be another one. */
  readonly onAllLost: () => void
}

export interface ManagedWindows extends ShellWindows {
  /** Starts the browser with an empty window that the next page takes. */
  prepare(): void
  /** The dark flag as the pages see it. */
  isDark(): boolean | null
  onDarkChange(listener: (dark: boolean) => void): Unsubscribe
  /** Runs an expression in the focused page, or in any if none has the focus. */
  evaluate(expression: string): Promise<unknown>
  /** Shows a page without a bridge in a window of its own, until the user or the signal closes it. */
  showPlainPage(route: string, size: { width: number; height: number }, closed: AbortSignal): Promise<void>
  /** Opens a window that doesn't count among the others and ends with its browser. */
  openAside(options: WindowOptions, around: AroundOpening): Promise<ManagedWindow>
  /** The program that shows the windows, while it runs. */
  processId(): number | undefined
  /** Lets frames of the windows show a site. */
  admitSite(host: string): void
  /** Clears what its pages have stored, with the next window. */
  forgetSite(host: string): void
  closeAll(): Promise<void>
  kill(): void
}

export function createWindows(options: WindowsOptions): ManagedWindows {
  const { facts, paths, env, server, bridges, log } = options
  const windows = new Map<number, ManagedWindow>()
  /** Those that stand aside. */
  const aside = new Set<AppWindow>()
  const connections = new Map<ManagedWindow, PageConnection>()
  const events = new Emitter<{ opened: (window: AppWindow) => void; dark: (dark: boolean) => void }>()
  const bridgeScript = fs.readFile(path.join(paths.app, 'dist/bridge/bridge.js'), 'utf8')
  bridgeScript.catch(() => {}) // reported by the first window
  let lastId = 0
  let dark: boolean | null = null
  let losses: number[] = []
  let closed = false
  let givenUp = false

  function mayLoadAgain(): boolean {
    losses = [...losses.filter((time) => time > Date.now() - LOSSES_WITHIN_MS), Date.now()]
    const may = losses.length <= MAX_LOSSES
    if (!may) {
      log(`pages were lost ${losses.length} times within a minute: what is lost now stays closed`)
      givenUp = true
    }
    return may
  }

  const profileDir = path.join(paths.userData, 'browser')
  const endedSites = createEndedSites(profileDir)
  const browser = new Browser({
    program: options.program,
    profileDir,
    env: { ...env, BREAKPAD_DUMP_LOCATION: paths.crashDumps },
    serverPort: server.port,
    debugPort: env.TOVRA_SHELL_DEBUG_PORT,
    log,
    prepare: (devtools) =>
      Promise.all([
        devtools.send('Storage.setCookies', {
          cookies: [
            ...server.sites.frameCookies(),
            {
              name: COOKIE_NAME,
              value: server.cookie,
              domain: APP_HOST,
              path: '/',
              httpOnly: true,
              sameSite: 'Strict',
            },
          ],
        }),
        ...['clipboard-read', 'clipboard-write', 'microphone'].map((name) =>
          devtools.send('Browser.setPermission', { origin: APP_ORIGIN, permission: { name }, setting: 'granted' }),
        ),
      ]),
    onForeignPage: (address) => {
      if (/^https?:/.test(address) && !isOwnPage(address)) options.openExternal(address)
    },
    onLost: () => {
      for (const window of aside) windows.get(window.id)?.gone(false)
      const all = ordinary()
      if (!mayLoadAgain()) {
        for (const window of all) window.gone(false)
        return
      }
      for (const window of all) window.lost()
      if (losses.length > LOSSES_BEFORE_LEAVING) for (const window of all) window.beginAnew()
      for (const window of all) {
        load(window).catch((error: Error) => {
          log(`window ${window.id} could not be opened again: ${error.message}`)
          givenUp = true
          window.gone(false)
        })
      }
    },
  })

  /** Gives a window its page. Everything is arranged before the page's first document. */
  async function load(window: ManagedWindow, backgroundColor?: string, around?: AroundOpening): Promise<void> {
    const connection = connections.get(window)
    const boot = {
      token: connection?.token,
      windowId: window.id,
      platform: facts.platform,
      appVersion: facts.version,
      systemLocale: facts.locale,
      startValues: bridges.startValues(window),
      startValuesFrom: Date.now(),
    }
    const source = `if(top===window&&self.origin===${JSON.stringify(APP_ORIGIN)}){const marnuWindow=${JSON.stringify(boot)};${await bridgeScript}}`
    const prepare = async (page: Page) => {
      window.adopt(page)
      const color = backgroundColor ? parseColor(backgroundColor) : undefined
      await Promise.all([
        page.devtools.send('Page.addScriptToEvaluateOnNewDocument', { source }, page.sessionId),
        page.devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, page.sessionId),
        page.devtools.send('Inspector.enable', {}, page.sessionId),
        color && page.devtools.send('Emulation.setDefaultBackgroundColorOverride', { color }, page.sessionId),
      ])
    }
    await openPage(window.route(), prepare, around)
  }

  let prepared: ReturnType<typeof openEmpty> | null = null

  function openEmpty(around?: AroundOpening) {
    if (closed) throw new Error('the app is quitting')
    const door = server.door()
    const page = browser.openPage(door.address, door.key, around)
    page.catch(() => {}) // reported to whoever takes the window
    return { door, page }
  }

  async function openPage(
    route: string,
    prepare: (page: Page) => Promise<unknown>,
    around?: AroundOpening,
  ): Promise<Page> {
    const { door, page: opening } = (!around && prepared) || openEmpty(around)
    if (!around) prepared = null
    try {
      const page = await opening
      const { devtools, sessionId } = page
      const entered = new Promise<void>((resolve) => {
        page.onEvent((event) => event.method === 'Page.frameNavigated' && resolve())
        page.onClosed(resolve)
      })
      // In order: the first commands must be in force when the page goes on. The browser itself answers the last one at
      // once. Then it has handed the others to the page's process, where they stand before the next document: waiting
      // until that process has started and answered as well would only cost time.
      await Promise.all([
        devtools.send('Page.enable', {}, sessionId),
        prepare(page),
        devtools.send('Runtime.runIfWaitingForDebugger', {}, sessionId),
        devtools.send('Browser.getWindowForTarget', { targetId: page.targetId }).then(() => door.enter(route)),
      ])
      entered.then(door.close)
      entered
        .then(() => endedSites.clear(devtools, sessionId))
        .catch((error: Error) => log(`data of ended sites is still there: ${error.message}`))
      return page
    } catch (error) {
      door.close()
      throw error
    }
  }

  const ordinary = () => [...windows.values()].filter((window) => !aside.has(window))
  const focused = () => ordinary().find((window) => window.isFocused())

  async function open(wanted: WindowOptions, around?: AroundOpening): Promise<ManagedWindow> {
    givenUp = false
    const window = new ManagedWindow(++lastId, wanted, {
      log,
      openExternal: options.openExternal,
      onDark(now) {
        if (now === dark) return
        dark = now
        events.emit('dark', now)
      },
      mayLoadAgain,
      isProcessOfWindow: (id) => [...windows.values()].some((other) => other.pageProcessId === id),
      onClosed(gone) {
        windows.delete(gone.id)
        aside.delete(gone)
        const connection = connections.get(gone)
        if (connection) bridges.disconnect(connection)
        connections.delete(gone)
        if (givenUp && !closed && ordinary().length === 0) options.onAllLost()
      },
    })
    const connection = bridges.connect(window, window.answerBridge)
    connections.set(window, connection)
    window.connect(connection)
    if (around) aside.add(window)
    windows.set(window.id, window)
    try {
      await load(window, wanted.backgroundColor, around)
    } catch (error) {
      window.gone(false)
      throw error
    }
    return window
  }

  return {
    prepare() {
      const empty = openEmpty()
      prepared = empty
      const forget = () => {
        if (prepared === empty) prepared = null
      }
      empty.page.then((page) => page.onClosed(forget), forget)
    },
    async open(wanted) {
      const window = await open(wanted)
      events.emit('opened', window)
      return window
    },
    openAside: open,
    processId: () => browser.processId,
    all: ordinary,
    byId: (id) => windows.get(id),
    focused,
    on: (event, listener) => events.on(event, listener),
    isDark: () => dark,
    onDarkChange: (listener) => events.on('dark', listener),
    async evaluate(expression) {
      const window = focused() ?? ordinary()[0]
      if (!window) throw new Error('there is no window')
      return window.evaluate(expression)
    },
    async showPlainPage(route, { width, height }, closed) {
      let gone: Promise<void> = Promise.resolve()
      const page = await openPage(route, async (opened) => {
        gone = new Promise((resolve) => opened.onClosed(resolve))
      })
      placeInMiddle(page, width, height).catch((error: Error) => log(`a dialog was not placed: ${error.message}`))
      const close = () => page.devtools.send('Target.closeTarget', { targetId: page.targetId }).catch(() => {}) // gone
      if (closed.aborted) close()
      else closed.addEventListener('abort', close, { once: true })
      await gone
      closed.removeEventListener('abort', close)
    },
    admitSite(host) {
      const cookies = server.sites.frameCookies(host)
      browser.devtools?.send('Storage.setCookies', { cookies }).catch(() => {}) // its next start brings them
    },
    forgetSite: endedSites.add,
    async closeAll() {
      closed = true
      for (const window of windows.values()) window.expectClose()
      await browser.close()
      for (const window of [...windows.values()]) window.gone(false)
    },
    kill: () => browser.kill(),
  }
}

async function placeInMiddle({ devtools, sessionId, targetId }: Page, width: number, height: number) {
  const expression = '[screen.availLeft + screen.availWidth / 2, screen.availTop + screen.availHeight / 2]'
  const [{ windowId }, { result }] = await Promise.all([
    devtools.send('Browser.getWindowForTarget', { targetId }),
    devtools.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId),
  ])
  const [x, y] = result.value as [number, number]
  const bounds = { left: Math.round(x - width / 2), top: Math.round(y - height / 2), width, height }
  await devtools.send('Browser.setWindowBounds', { windowId, bounds })
}

/** "#rrggbb" or "#rrggbbaa". */
function parseColor(text: string) {
  const [r, g, b, a] = (text.match(/^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})?$/i) ?? [])
    .slice(1)
    .map((part) => (part === undefined ? 255 : Number.parseInt(part, 16)))
  return r === undefined || g === undefined || b === undefined ? undefined : { r, g, b, a: (a ?? 255) / 255 }
}
