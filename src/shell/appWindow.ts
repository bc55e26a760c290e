import type { Page } from './browser'
import type { BrowserBounds, DevToolsEvent } from './devtools'
import { Emitter } from './emitter'
import type { PageConnection } from './pageConnection'
import { APP_ORIGIN } from './pageServer'
import type { AppWindow, Rectangle, Unsubscribe, WindowEvents, WindowOptions } from './types'

const PING_EVERY_MS = 5_000
const HUNG_AFTER_PINGS = 3
/** What fails twice within this time does so because of what it shows. */
const SAME_FAILURE_MS = 10 * 60_000

export interface AppWindowHost {
  readonly log: (text: string) => void
  readonly openExternal: (address: string) => void
  readonly onDark: (dark: boolean) => void
  readonly onClosed: (window: ManagedWindow) => void
  readonly isProcessOfWindow: (processId: number) => boolean
  /** False when too much has been loaded anew lately: what fails at once would fail for ever. */
  readonly mayLoadAgain: () => boolean
}

/** One window of the app. It survives its page, its page's process and even its browser. */
export class ManagedWindow implements AppWindow {
  readonly id: number
  readonly label: string
  readonly #host: AppWindowHost
  readonly #events = new Emitter<WindowEvents>()
  #connection: PageConnection | null = null
  #page: Page | null = null
  #alive = true
  #closing = false
  #route: string
  #bounds: Rectangle | null
  #state: BrowserBounds['windowState']
  #focused = false
  #hung = false
  #unanswered = 0
  #pinging: NodeJS.Timeout | undefined
  #processId: number | null = null
  #lastFailure: { readonly route: string; readonly time: number } | undefined

  constructor(id: number, options: WindowOptions, host: AppWindowHost) {
    this.id = id
    this.label = options.label
    this.#route = pageRoute(options.route)
    this.#bounds = options.bounds ?? null
    this.#state = options.fullscreen ? 'fullscreen' : options.minimized ? 'minimized' : 'normal'
    this.#host = host
  }

  get pageProcessId() {
    return this.#processId
  }

  isAlive = () => this.#alive
  isFocused = () => this.#alive && this.#focused
  isMinimized = () => this.#alive && this.#state === 'minimized'
  isFullscreen = () => this.#alive && this.#state === 'fullscreen'
  bounds = () => this.#bounds
  route = () => this.#route

  async focus() {
    if (this.#state === 'minimized') await this.#place({ windowState: 'normal' })
    await this.#page?.devtools.send('Page.bringToFront', {}, this.#page.sessionId)
  }

  minimize = () => this.#place({ windowState: 'minimized' })

  async setFullscreen(on: boolean) {
    if (on !== this.isFullscreen()) await this.#place({ windowState: on ? 'fullscreen' : 'normal' })
  }

  async reload() {
    const page = this.#page
    // A page that hangs doesn't let go of its document. What has crashed is loaded anew.
    if (this.#hung)
      page?.devtools.send('Page.crash', {}, page.sessionId).catch(() => {}) // it can't answer any more
    else await page?.devtools.send('Page.reload', {}, page.sessionId)
  }

  async close() {
    if (!this.#alive) return
    this.#closing = true
    const page = this.#page
    if (!page) return this.gone(false)
    const closed = new Promise<void>((resolve) => this.on('closed', () => resolve()))
    await page.devtools.send('Target.closeTarget', { targetId: page.targetId }).catch(() => {}) // gone already
    await closed
  }

  push(channel: string, ...values: readonly unknown[]) {
    if (this.#alive) this.#connection?.push(channel, values)
  }

  on<K extends keyof WindowEvents>(event: K, listener: WindowEvents[K]): Unsubscribe {
    return this.#events.on(event, listener)
  }

  /** The shell's own messages from the bridge script. */
  readonly answerBridge = (channel: string, args: readonly unknown[]): unknown => {
    const [value] = args
    switch (channel) {
      case '@ready':
        this.#startPinging()
        return this.#tellReady()
      case '@pong':
        return this.#heard()
      case '@focus':
        if (value === this.#focused) return
        this.#focused = value === true
        return this.#events.emit(this.#focused ? 'focus' : 'blur')
      case '@dark':
        return this.#host.onDark(value === true)
      case '@place':
        return this.#readPlace()
      case '@open-external':
        return typeof value === 'string' ? this.#host.openExternal(value) : undefined
      case '@file-path':
        return typeof value === 'string' ? this.#readFilePath(value) : undefined
      default:
        throw new Error(`unknown message ${channel}`)
    }
  }

  connect(connection: PageConnection) {
    this.#connection = connection
  }

  /** Gives the window its page; the page is still before its first document. */
  adopt(page: Page) {
    this.#page = page
    page.onEvent((event) => this.#receive(page, event))
    page.onClosed(() => this.#page === page && this.gone(!this.#closing))
    const { x: left, y: top, width, height } = this.#bounds ?? {}
    const place = async () => {
      // The browser takes a place only for a window of normal state.
      if (this.#bounds) await this.#place({ left, top, width, height } as BrowserBounds)
      if (this.#state !== 'normal') await this.#place({ windowState: this.#state })
      await this.#readPlace()
    }
    place().catch((error: Error) => this.#host.log(`window ${this.id} could not be placed: ${error.message}`))
  }

  /** The page's process or the whole browser has ended, and the page is about to be loaded anew. */
  lost() {
    this.#page = null
    this.#stopPinging()
    this.#processId = null
    this.#focused = false
    this.#events.emit('crashed')
  }

  /** Goes to the first view of the page with the next load. */
  beginAnew() {
    const { pathname, search } = new URL(this.#route, APP_ORIGIN)
    this.#host.log(`window ${this.id} leaves ${this.#route}, where it has failed again`)
    this.#moveTo(pathname + search)
  }

  /** The host closes it together with the whole browser. */
  expectClose() {
    this.#closing = true
  }

  /** The window is no more. */
  gone(byUser: boolean) {
    if (!this.#alive) return
    this.#alive = false
    this.#page = null
    this.#stopPinging()
    this.#host.onClosed(this)
    this.#events.emit('closed', byUser)
  }

  /** For what only the page itself can do, such as reading its clipboard. */
  async evaluate(expression: string): Promise<unknown> {
    const page = this.#page
    if (!page) throw new Error('the window has no page')
    const { result, exceptionDetails } = await page.devtools.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true, userGesture: true },
      page.sessionId,
    )
    if (exceptionDetails) throw new Error(exceptionDetails.text)
    return result.value
  }

  #receive(page: Page, event: DevToolsEvent) {
    switch (event.method) {
      case 'Page.frameNavigated': {
        const { parentId, url, urlFragment = '' } = event.params.frame
        if (parentId !== undefined) return
        if (!isOwnPage(url)) return this.#loadAgain(page)
        this.#events.emit('loading')
        return this.#moveTo(pageRoute(url + urlFragment))
      }
      case 'Page.navigatedWithinDocument':
        if (event.params.frameId === page.targetId) this.#moveTo(pageRoute(event.params.url))
        return
      case 'Fetch.requestPaused':
        return this.#guard(page, event.params)
      case 'Inspector.targetCrashed':
        this.lost()
        this.#page = page
        this.#leaveWhatFails()
        this.#loadAgain(page)
    }
  }

  #moveTo(route: string) {
    if (route === this.#route) return
    this.#route = route
    this.#events.emit('navigated')
  }

  #leaveWhatFails() {
    const { route, time } = this.#lastFailure ?? {}
    const now = Date.now()
    this.#lastFailure = { route: this.#route, time: now }
    if (route === this.#route && time && now - time < SAME_FAILURE_MS) this.beginAnew()
  }

  /** Lets the window go only to the app's own pages. Other web addresses open in the system's browser. */
  #guard(
    page: Page,
    { requestId, frameId, request }: { requestId: string; frameId: string; request: { url: string } },
  ) {
    const stop = frameId === page.targetId && !isOwnPage(request.url)
    const answer = stop
      ? page.devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, page.sessionId)
      : page.devtools.send('Fetch.continueRequest', { requestId }, page.sessionId)
    answer.catch(() => {}) // the request was given up meanwhile
    if (stop) this.#host.openExternal(request.url)
  }

  #loadAgain(page: Page) {
    const answer = this.#host.mayLoadAgain()
      ? page.devtools.send('Page.navigate', { url: APP_ORIGIN + this.#route }, page.sessionId)
      : this.close()
    answer.catch((error: Error) => this.#host.log(`window ${this.id} could not load its page: ${error.message}`))
  }

  async #place(bounds: BrowserBounds) {
    const page = this.#page
    if (!page) return
    const { windowId } = await page.devtools.send('Browser.getWindowForTarget', { targetId: page.targetId })
    await page.devtools.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async #readPlace() {
    const page = this.#page
    const place = await page?.devtools.send('Browser.getWindowForTarget', { targetId: page.targetId }).catch(() => null) // the window is closing
    if (!place) return
    const { bounds } = place
    const { left, top, width, height, windowState } = bounds
    const wasFullscreen = this.isFullscreen()
    this.#state = windowState
    if (windowState === 'normal' && left !== undefined && top !== undefined && width && height) {
      this.#bounds = { x: left, y: top, width, height }
    }
    if (this.isFullscreen() !== wasFullscreen) this.#events.emit('fullscreen', this.isFullscreen())
  }

  /** The bridge script has put the file under this name for the moment. */
  async #readFilePath(name: string): Promise<string | undefined> {
    const page = this.#page
    if (!page) return undefined
    const expression = `globalThis[Symbol.for(${JSON.stringify(name)})]`
    const { result } = await page.devtools.send('Runtime.evaluate', { expression }, page.sessionId)
    if (!result.objectId) return undefined
    const { path } = await page.devtools.send('DOM.getFileInfo', { objectId: result.objectId }, page.sessionId)
    return path || undefined
  }

  async #tellReady() {
    await this.#findProcess().catch(() => {}) // the browser is ending
    if (this.#alive) this.#events.emit('ready')
  }

  /** The browser doesn't say which process shows a page: it is the busiest one that belongs to no other window. */
  async #findProcess() {
    const page = this.#page
    if (!page || this.#processId !== null) return
    const { processInfo } = await page.devtools.send('SystemInfo.getProcessInfo', {})
    const free = processInfo.filter(({ type, id }) => type === 'renderer' && !this.#host.isProcessOfWindow(id))
    this.#processId = free.sort((a, b) => b.cpuTime - a.cpuTime)[0]?.id ?? null
  }

  #startPinging() {
    this.#stopPinging()
    this.#pinging = setInterval(() => {
      if (!this.#connection?.connected) return
      // Pings are counted, not seconds: a host that slept itself must not blame the page.
      if (!this.#hung && this.#unanswered >= HUNG_AFTER_PINGS) {
        this.#hung = true
        this.#events.emit('unresponsive')
      }
      this.#unanswered++
      this.#connection.push('@ping', [])
    }, PING_EVERY_MS).unref()
  }

  #heard() {
    this.#unanswered = 0
    if (!this.#hung) return
    this.#hung = false
    this.#events.emit('responsive')
  }

  #stopPinging() {
    clearInterval(this.#pinging)
    this.#unanswered = 0
    this.#hung = false
  }
}

export function isOwnPage(address: string): boolean {
  return address === APP_ORIGIN || address.startsWith(`${APP_ORIGIN}/`)
}

/** Path, query and hash on the app's origin. */
function pageRoute(address: string): string {
  const url = new URL(address, APP_ORIGIN)
  if (url.origin !== APP_ORIGIN) throw new Error(`not a page of the app: ${address}`)
  return url.pathname + url.search + url.hash
}
