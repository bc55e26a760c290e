import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { DevTools, type DevToolsEvent, type TargetInfo } from './devtools'
import { deferred } from './pageServer'
import { clearProfile, prepareProfile } from './profile'

const MAX_START_TRIES = 3
const START_LIMIT_MS = 30_000
const END_LIMIT_MS = 3_000
/** A window that a page opened tells its address with its first request. */
const STRANGER_LIMIT_MS = 500
const NO_DISPLAY = 'there is no display on which a window could open'

export interface BrowserOptions {
  readonly program: string
  readonly profileDir: string
  readonly env: Readonly<Record<string, string | undefined>>
  /** Where the pages are served: the browser reaches every address below ".localhost" there. */
  readonly serverPort: number
  /** Opens a debugging port as well, for tests. */
  readonly debugPort?: string
  readonly log: (text: string) => void
  /** Sends what every new browser needs first. Nothing waits for the answers. */
  readonly prepare: (devtools: DevTools) => Promise<unknown>
  /** A window that nobody here has opened; it is closed at once. */
  readonly onForeignPage: (address: string) => void
  /** The browser has ended although it had these pages, and nobody here asked for that. */
  readonly onLost: () => void
}

/** A page of the browser, alone in its window. */
export interface Page {
  readonly targetId: string
  readonly devtools: DevTools
  readonly sessionId: string
  onEvent(listener: (event: DevToolsEvent) => void): void
  onClosed(listener: () => void): void
}

export type AroundOpening = (open: () => Promise<Page>) => Promise<Page>

interface OpenPage extends Page {
  readonly listeners: Set<(event: DevToolsEvent) => void>
  readonly closedListeners: Set<() => void>
}

interface Running {
  readonly child: ChildProcess
  readonly devtools: DevTools
  readonly pages: Map<string, OpenPage>
  readonly ended: Promise<void>
  /** Set when its end is wanted, or when its last window has closed: it takes no more windows. */
  ending: boolean
}

/** The browser process. It starts with the first page, ends with the last one and starts again when needed. */
export class Browser {
  readonly #options: BrowserOptions
  /** Windows that nobody here has opened, until their address is known. */
  readonly #strangers = new Map<string, (address: string) => void>()
  readonly #expected = new Map<string, (page: Page) => void>()
  #running: Running | null = null
  /** Windows open one after the other: only a browser with a page takes further ones. */
  readonly #inOrder = createWorkQueue()

  constructor(options: BrowserOptions) {
    this.#options = options
  }

  get devtools(): DevTools | null {
    return this.#running?.devtools ?? null
  }

  /** Undefined while it doesn't run. */
  get processId(): number | undefined {
    return this.#running?.child.pid
  }

  /**
   * Opens an app window. The key, a part of the address, tells its page from others. What stands `around` it runs while no
   * other window opens.
   */
  openPage(address: string, key: string, around: AroundOpening = (open) => open()): Promise<Page> {
    return this.#inOrder(() => around(() => this.#openNext(address, key)))
  }

  async #openNext(address: string, key: string): Promise<Page> {
    const arrival = deferred<Page>()
    const timer = setTimeout(() => arrival.reject(new Error('the browser opened no window in time')), START_LIMIT_MS)
    this.#expected.set(key, arrival.resolve)
    try {
      await this.#requestWindow(address, arrival.reject)
      return await arrival.promise
    } finally {
      clearTimeout(timer)
      this.#expected.delete(key)
    }
  }

  /** Ends the browser and waits until it has written its profile. */
  async close(): Promise<void> {
    const running = this.#running
    if (!running) return
    running.ending = true
    running.devtools.send('Browser.close', {}).catch(() => {}) // it ends before it answers
    await this.#awaitEnd(running)
  }

  /** For the moment in which the host itself ends. */
  kill() {
    if (!this.#running) return
    this.#running.ending = true
    this.#running.child.kill()
  }

  async #requestWindow(address: string, reject: (error: Error) => void): Promise<void> {
    const running = this.#running
    if (running?.ending) await this.#awaitEnd(running)
    if (!this.#running) return this.#start(address, reject)
    // A second call hands the address to the running browser and ends.
    const caller = spawn(this.#options.program, [...this.#sharedFlags(), `--app=${address}`], {
      env: this.#options.env,
      stdio: 'ignore',
    })
    caller.on('error', reject)
    caller.on('exit', (code) => code && reject(new Error(`the browser refused a window (code ${code})`)))
    // Should the browser end meanwhile, the caller would become a browser that nobody drives.
    this.#running.ended.then(() => {
      caller.kill()
      reject(new Error('the browser ended while it opened a window'))
    })
  }

  async #awaitEnd(running: Running): Promise<void> {
    const timer = setTimeout(() => running.child.kill('SIGKILL'), END_LIMIT_MS)
    await running.ended
    clearTimeout(timer)
  }

  #sharedFlags(): string[] {
    return [
      `--user-data-dir=${this.#options.profileDir}`,
      '--class=Marnu',
      // Without it every window shows a bar about flags that are not meant for everyday use.
      '--test-type',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ]
  }

  async #start(address: string, reject: (error: Error) => void, tries = 1): Promise<void> {
    const { program, profileDir, env, serverPort, debugPort, log } = this.#options
    await clearProfile(profileDir)
    prepareProfile(profileDir)
    await nextTurn() // starting a process takes a while by itself
    const child = spawn(
      program,
      [
        ...this.#sharedFlags(),
        '--remote-debugging-pipe',
        ...(debugPort ? [`--remote-debugging-port=${debugPort}`] : []),
        ...(env.OPEN_DEVTOOLS === '1' ? ['--auto-open-devtools-for-tabs'] : []),
        `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${serverPort}`,
        ...QUIET_FLAGS,
        '--window-size=1280,840', // until a window has a place of its own
        `--app=${address}`,
      ],
      { env, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
    )
    let complaints = ''
    child.stderr?.on('data', (chunk) => {
      complaints = (complaints + chunk).slice(-2000)
    })
    const { promise: ended, resolve: markEnded } = deferred<void>()
    const pages: Running['pages'] = new Map()
    const devtools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable, (event) =>
      this.#receive(running, event),
    )
    const running: Running = { child, devtools, pages, ended, ending: false }
    this.#running = running

    const onEnd = (end: string) => {
      if (this.#running !== running) return
      const hasNoDisplay = /platform failed to initialize|missing x server/i.test(complaints)
      const reason = hasNoDisplay ? NO_DISPLAY : `${end} ${complaints.trim().split('\n').at(-1) ?? ''}`
      this.#running = null
      const lost = !running.ending && pages.size > 0
      if (lost || !running.ending) log(`the browser ended: ${reason}`)
      markEnded()
      // The browser of a start that was killed a moment ago still had the profile, and took the window.
      if (end === 'code 0' && pages.size === 0 && !running.ending && tries < MAX_START_TRIES) {
        this.#start(address, reject, tries + 1).catch(reject)
        return
      }
      reject(new Error(hasNoDisplay ? NO_DISPLAY : `the browser ended at its start: ${reason}`))
      if (lost) this.#options.onLost()
      for (const page of pages.values()) for (const listener of page.closedListeners) listener()
    }
    child.on('error', (error) => onEnd(error.message))
    child.on('exit', (code, signal) => onEnd(signal ?? `code ${code}`))

    // Written before the browser reads its pipe, so that nothing waits for a round trip.
    Promise.all([
      // The first page needn't be held: its address waits for us.
      devtools.send('Target.setAutoAttach', autoAttach(false)),
      this.#options.prepare(devtools),
    ]).catch((error: Error) => log(`the browser refused its preparation: ${error.message}`))
  }

  #receive(running: Running, event: DevToolsEvent) {
    if (event.method === 'Target.attachedToTarget' && event.params.targetInfo.type === 'iframe') {
      this.#prepareFrame(running, event.params.sessionId)
    } else if (event.method === 'Target.attachedToTarget') {
      if (running.pages.size === 0) {
        running.devtools.send('Target.setAutoAttach', autoAttach(true)).catch(() => {}) // the browser is ending
      }
      this.#attached(running, event.params.sessionId, event.params.targetInfo)
    } else if (event.method === 'Target.detachedFromTarget') {
      const page = running.pages.get(event.params.sessionId)
      if (!page) return
      running.pages.delete(event.params.sessionId)
      if (running.pages.size === 0) running.ending = true
      for (const listener of page.closedListeners) listener()
    } else if (event.sessionId) {
      if (event.method === 'Fetch.requestPaused') this.#strangers.get(event.sessionId)?.(event.params.request.url)
      for (const listener of running.pages.get(event.sessionId)?.listeners ?? []) listener(event)
    }
  }

  /** A frame of another site. Its policy says nothing of calls between browsers, which would lead past it. */
  #prepareFrame({ devtools }: Running, sessionId: string) {
    const source = 'delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection'
    Promise.all([
      devtools.send('Target.setAutoAttach', autoAttachFrames, sessionId),
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source }, sessionId),
      devtools.send('Runtime.runIfWaitingForDebugger', {}, sessionId),
    ]).catch(() => {}) // it is gone
  }

  #attached(running: Running, sessionId: string, { targetId, url }: TargetInfo) {
    const { devtools } = running
    const [key, resolve] = [...this.#expected].find(([expected]) => url.includes(expected)) ?? []
    if (key === undefined || !resolve) {
      // A waiting page can hold up its opener, and a page that is closed must go on, too.
      const goOn = () => devtools.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {}) // it is gone
      if (url.startsWith('devtools:')) return void goOn()
      this.#strangers.set(sessionId, (address) => {
        this.#strangers.delete(sessionId)
        devtools.send('Target.closeTarget', { targetId }).catch(() => {}) // it is gone already
        this.#options.onForeignPage(address)
      })
      if (url) this.#strangers.get(sessionId)?.(url)
      else devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId).catch(() => {}) // as above
      goOn()
      setTimeout(() => this.#strangers.get(sessionId)?.(''), STRANGER_LIMIT_MS).unref()
      return
    }
    const listeners: OpenPage['listeners'] = new Set()
    const closedListeners: OpenPage['closedListeners'] = new Set()
    const page: OpenPage = {
      targetId,
      devtools,
      sessionId,
      listeners,
      closedListeners,
      onEvent: (listener) => listeners.add(listener),
      onClosed: (listener) => closedListeners.add(listener),
    }
    running.pages.set(sessionId, page)
    devtools.send('Target.setAutoAttach', autoAttachFrames, sessionId).catch(() => {}) // it is gone
    resolve(page)
  }
}

/** Pages that are held wait for `Runtime.runIfWaitingForDebugger` before they load anything. */
const autoAttach = (waitForDebuggerOnStart: boolean) => ({
  autoAttach: true,
  waitForDebuggerOnStart,
  flatten: true as const,
  filter: [{ type: 'page' }, { exclude: true }],
})

const autoAttachFrames = {
  ...autoAttach(true),
  filter: [{ type: 'iframe' }, { exclude: true }],
}

/** An app's window, not a browser's: no offers, no questions, no traffic of its own, no slower hidden pages. */
export const QUIET_FLAGS = [
  // Calls between browsers would lead past every policy of a page.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  // Libraries read their call stack when they load, for which the engine would parse the whole code once more.
  '--js-flags=--no-enable-lazy-source-positions',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,CertificateTransparencyComponentUpdater',
  // Without it no policy keeps a frame from taking the focus.
  '--enable-features=BlockingFocusWithoutUserActivation',
  '--disable-quic',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--password-store=basic',
  '--use-mock-keychain',
]
