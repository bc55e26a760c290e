/*
 * Turns method calls into numbered JSON messages for the browser, and the stream of bytes that
 * comes back into answers and events. Two tables of types tie each command to its parameters and
 * answer, and each event to its content; nothing checks them at run time. A command waits in a map
 * under its number until the message with the same number settles it. What has no number goes to
 * the one event callback. When either stream fails or the input closes, all waiting commands are
 * rejected, and so are later ones.
 */
import type { Readable, Writable } from 'node:stream'

type BrowserWindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export interface BrowserBounds {
  readonly left?: number
  readonly top?: number
  readonly width?: number
  readonly height?: number
  readonly windowState?: BrowserWindowState
}

export interface TargetInfo {
  readonly targetId: string
  readonly type: string
  readonly url: string
}

type Nothing = Record<string, never>

/** The commands that the shell uses, each with its parameters and its answer. */
interface Commands {
  'Browser.close': [Nothing, unknown]
  'Browser.getWindowForTarget': [{ targetId: string }, { windowId: number; bounds: BrowserBounds }]
  'Browser.setPermission': [{ origin: string; permission: { name: string }; setting: 'granted' }, unknown]
  'Browser.setWindowBounds': [{ windowId: number; bounds: BrowserBounds }, unknown]
  'DOM.getFileInfo': [{ objectId: string }, { path: string }]
  'Emulation.setDefaultBackgroundColorOverride': [{ color: { r: number; g: number; b: number; a: number } }, unknown]
  'Fetch.continueRequest': [{ requestId: string }, unknown]
  'Fetch.enable': [{ patterns: readonly { urlPattern?: string; resourceType?: string }[] }, unknown]
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' }, unknown]
  'Inspector.enable': [Nothing, unknown]
  'Page.addScriptToEvaluateOnNewDocument': [{ source: string }, unknown]
  'Page.bringToFront': [Nothing, unknown]
  'Page.crash': [Nothing, unknown]
  'Page.enable': [Nothing, unknown]
  'Page.navigate': [{ url: string }, unknown]
  'Page.reload': [Nothing, unknown]
  'Runtime.addBinding': [{ name: string }, unknown]
  'Runtime.callFunctionOn': [
    { objectId: string; functionDeclaration: string; arguments: readonly { value: unknown }[] },
    unknown,
  ]
  'Runtime.enable': [Nothing, unknown]
  'Runtime.evaluate': [
    { expression: string; returnByValue?: boolean; awaitPromise?: boolean; userGesture?: boolean },
    { result: { value?: unknown; objectId?: string }; exceptionDetails?: { text: string } },
  ]
  'Runtime.runIfWaitingForDebugger': [Nothing, unknown]
  'Storage.clearDataForStorageKey': [{ storageKey: string; storageTypes: 'all' }, unknown]
  'Storage.overrideQuotaForOrigin': [{ origin: string; quotaSize: number }, unknown]
  'Storage.setCookies': [{ cookies: readonly Cookie[] }, unknown]
  'SystemInfo.getProcessInfo': [Nothing, { processInfo: readonly { type: string; id: number; cpuTime: number }[] }]
  'Target.attachToTarget': [{ targetId: string; flatten: true }, { sessionId: string }]
  'Target.closeTarget': [{ targetId: string }, unknown]
  'Target.createTarget': [{ url: string }, { targetId: string }]
  'Target.setAutoAttach': [
    {
      autoAttach: boolean
      /**
       * A new target then stands still until Runtime.runIfWaitingForDebugger is sent to its
       * session, which leaves time to set it up before its first script runs.
       */
      waitForDebuggerOnStart: boolean
      flatten: true
      filter?: readonly { type?: string; exclude?: boolean }[]
    },
    unknown,
  ]
}

interface Cookie {
  readonly name: string
  readonly value: string
  readonly domain: string
  readonly path: string
  readonly httpOnly: boolean
  /**
   * Browsers accept None only together with secure.
   */
  readonly sameSite: 'Strict' | 'None'
  readonly secure?: boolean
  readonly partitionKey?: { readonly topLevelSite: string; readonly hasCrossSiteAncestor: boolean }
}

/** The events that the shell reads. Others pass unseen. */
interface Events {
  'Fetch.requestPaused': { requestId: string; frameId: string; request: { url: string } }
  'Inspector.targetCrashed': Nothing
  'Page.frameNavigated': { frame: { id: string; parentId?: string; url: string; urlFragment?: string } }
  'Runtime.bindingCalled': { name: string; payload: string }
  'Page.navigatedWithinDocument': { frameId: string; url: string }
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean }
  'Target.detachedFromTarget': { sessionId: string; targetId?: string }
}

/**
 * A union with one member for each event, so that a check of method also narrows params.
 */
export type DevToolsEvent = {
  [K in keyof Events]: { readonly method: K; readonly params: Events[K]; readonly sessionId?: string }
}[keyof Events]

/**
 * The length is that of the decoded text in UTF-16 units, not in bytes.
 */
type OnEvent = (event: DevToolsEvent, length: number) => void

interface Pending {
  /**
   * Taking never lets the resolve functions of all commands, each with its own answer type, stand
   * in one map.
   */
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

export interface MessageLimit {
  readonly bytes: number
  /** The message was dropped. */
  readonly onExceeded: (sessionId: string | undefined) => void
}

/** At the end of each message of a page. */
const SESSION_BYTES = 100

/** Commands to the browser over its debugging pipe: JSON texts, each ended by a zero byte. */
export class DevTools {
  readonly #pending = new Map<number, Pending>()
  readonly #output: Writable
  #lastId = 0
  #chunks: Buffer[] = []
  #size = 0
  #closed = false

  constructor(output: Writable, input: Readable, onEvent: OnEvent, limit?: MessageLimit) {
    this.#output = output
    const add = (part: Buffer) => {
      this.#chunks.push(part)
      // Counts the whole message, even after its beginning has been thrown away. With a limit of
      // 1000, parts of 800 and 400 bytes give 1200: the last 100 bytes stay, and the message still
      // counts as too long at its end.
      this.#size += part.length
      // Of what is too long only the end is kept, which names the page.
      if (limit && this.#size > limit.bytes) this.#chunks = [Buffer.concat(this.#chunks).subarray(-SESSION_BYTES)]
    }
    const close = () => this.#close()
    output.on('error', close)
    input.on('error', close)
    input.on('close', close)
    input.on('data', (chunk: Buffer) => {
      let start = 0
      // A chunk may end anywhere, and may hold several messages. If A, B and C are texts, then A,
      // zero, B, zero, C delivers A and B and keeps C for the next chunk.
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        add(chunk.subarray(start, end))
        // Decoded only when complete, as a character of several bytes may be split between two
        // chunks.
        const text = Buffer.concat(this.#chunks).toString('utf8')
        const isTooLong = limit && this.#size > limit.bytes
        // Emptied before anybody is called, so that the next message starts from nothing even if a
        // handler throws.
        this.#chunks = []
        this.#size = 0
        start = end + 1
        // A cut message is no longer valid JSON, so the session is read from its last characters.
        // It is undefined if the message doesn't end with one.
        if (isTooLong) limit.onExceeded(/"sessionId":"(\w+)"\}$/.exec(text)?.[1])
        else this.#receive(text, onEvent)
      }
      if (start < chunk.length) add(chunk.subarray(start))
    })
  }

  send<K extends keyof Commands>(method: K, params: Commands[K][0], sessionId?: string): Promise<Commands[K][1]> {
    return new Promise((resolve, reject) => {
      if (this.#closed) return reject(new Error('the browser has ended'))
      const id = ++this.#lastId
      // Noted before the write, so that the answer finds it. Without a session JSON.stringify
      // leaves the field out, and the command goes to the browser itself.
      this.#pending.set(id, { resolve, reject })
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #receive(text: string, onEvent: OnEvent) {
    const message: { id?: number; result?: unknown; error?: { message: string } } = JSON.parse(text)
    if (message.id === undefined) return onEvent(message as DevToolsEvent, text.length)
    const pending = this.#pending.get(message.id)
    this.#pending.delete(message.id)
    if (message.error) pending?.reject(new Error(message.error.message))
    else pending?.resolve(message.result as never)
  }

  #close() {
    // Set before the rejections, so a command sent in response to one is refused too. Several
    // stream events may lead here; after the first the map is empty and nothing happens twice.
    this.#closed = true
    for (const { reject } of this.#pending.values()) reject(new Error('the browser has ended'))
    this.#pending.clear()
  }
}
