/*
 * Keeps direct lines to other devices in one hidden page and moves parts of bytes over them.
 * Commands go to the page as numbered JSON and are settled by the answer with the same number,
 * while the bytes travel as requests of the page to the site that `serve` answers. `connect` and
 * `accept` set up the two ends of a line; after that `send` lays a part out for the page to fetch,
 * and `take` waits for one that the page posts. Lines leave the map through `end` alone, which
 * also fails those who still wait and lets an unused page close later.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import {
  type FromLinePage,
  type IceServers,
  LINE_IN_PATH,
  LINE_OUT_PATH,
  LINE_PAGE_SCRIPT,
  type LineCommand,
  MAX_PART_BYTES,
} from '@marnu/maker-shared/deviceLink/linePage'
import { parseJson } from '@marnu/maker-shared/records'
import type { HiddenPage, Shell, SiteRequest } from '../../../shell/types'
import type { Logger } from '../../foundation/types'
import {
  FILE_PEER_IDLE_MS,
  MAX_EARLY_PARTS,
  MAX_LINES_OF_A_DEVICE,
  PAGE_ANSWER_LIMIT_MS,
  PAGE_IDLE_MS,
  PART_LIMIT_MS,
} from './limits'

export interface DirectLinesOptions {
  readonly shell: Pick<Shell, 'sites' | 'linePages'>
  /** The script of the page that holds the lines. */
  readonly script: string
  readonly iceServers: () => IceServers
  /** Each use has a page of its own. */
  readonly site?: string
  /** Takes what comes on a line without being asked for. */
  readonly onPart?: (peer: string, line: string, bytes: Uint8Array) => void
  /**
   * Called once for a line, after it has left the map, so `isOpen` is already false by then.
   */
  readonly onEnd?: (line: string) => void
  readonly log: Pick<Logger, 'debug' | 'warn'>
}

interface Line {
  /** The device at the other end. */
  readonly peer: string
  idle: NodeJS.Timeout | undefined
  /**
   * Takes the abort listener of `accept` off its signal; for a line made by `connect` it does
   * nothing.
   */
  forget(): void
  /** By the ids of their parts. */
  readonly arrived: Map<string, Uint8Array>
  /**
   * Who waits in `take`, by part as well. The end of the line fails them.
   */
  readonly awaited: Map<string, { settle(bytes: Uint8Array): void; fail(error: Error): void }>
}

interface Page {
  readonly page: HiddenPage
  readonly ready: Promise<void>
}

export type DirectLines = ReturnType<typeof createDirectLines>

const closed = () => new Error('FILE_PEER_CLOSED')

/** Lines from computer to computer that no service in between carries. They live in a page of a browser without windows. */
export function createDirectLines({
  shell,
  script,
  iceServers,
  site = 'device-lines',
  onPart,
  onEnd,
  log,
}: DirectLinesOptions) {
  const lines = new Map<string, Line>()
  // Parts laid out by `send`, until the page fetches them, the command fails or the page ends.
  const leaving = new Map<string, Uint8Array>()
  const answers = new Map<number, { settle(value: string): void; fail(error: Error): void }>()
  // One promise for all commands, so that two at the same time share a page. It is unset when
  // opening fails or the page ends or is closed, and the next command then opens a new one.
  let opening: Promise<Page> | undefined
  let lastId = 0
  let isSiteOpen = false
  let lonely: NodeJS.Timeout | undefined

  async function serve({ path, query, method, body }: SiteRequest) {
    const headers = { 'cache-control': 'no-store' }
    const none = new Uint8Array()
    if (path === '/') {
      const html = `<!doctype html><script src="${LINE_PAGE_SCRIPT}"></script>`
      return { headers: { ...headers, 'content-type': 'text/html' }, body: Buffer.from(html) }
    }
    if (path === LINE_PAGE_SCRIPT) {
      return { headers: { ...headers, 'content-type': 'text/javascript' }, body: await readFile(script) }
    }
    const part = query.get('part') ?? ''
    if (path === LINE_OUT_PATH) {
      // A part can be fetched once: the first request takes it out, and a second one for it gets
      // null.
      const bytes = leaving.get(part)
      leaving.delete(part)
      return bytes ? { headers, body: bytes } : null
    }
    if (path !== LINE_IN_PATH || method !== 'POST') return null
    const id = query.get('line') ?? ''
    const line = lines.get(id)
    const bytes = await body(MAX_PART_BYTES)
    // An empty part still counts, since an empty array is truthy. An unknown line, no bytes or a
    // refusal by `arrive` ends in a 409.
    return line && bytes && arrive(id, line, part, bytes)
      ? { headers, body: none }
      : { status: 409, headers, body: none }
  }

  /** False when nobody takes what comes. */
  function arrive(id: string, line: Line, part: string, bytes: Uint8Array): boolean {
    // Who waits for this very part comes before `onPart`. Without either, the part is kept for a
    // later `take`, and once MAX_EARLY_PARTS of them lie there the next is refused, which bounds
    // the memory a line can take.
    const waiting = line.awaited.get(part)
    if (waiting) waiting.settle(bytes)
    else if (onPart) onPart(line.peer, id, bytes)
    else if (line.arrived.size >= MAX_EARLY_PARTS) return false
    else line.arrived.set(part, bytes)
    return true
  }

  function hear(text: string): void {
    const message = parseJson(text) as FromLinePage
    // Nothing is left to do here, as `onMessage` has marked the page as ready before.
    if ('isReady' in message) return
    if ('lost' in message) {
      end(message.lost, 'lost')
      return
    }
    // An answer that comes after its time limit finds nobody and is dropped.
    const waiting = answers.get(message.id)
    answers.delete(message.id)
    if (message.ok) waiting?.settle(message.value)
    else waiting?.fail(new Error(message.error))
  }

  async function openPage(): Promise<Page> {
    // The site stays open when the page closes, and a later page uses it again.
    if (!isSiteOpen) shell.sites.open(site, serve)
    isSiteOpen = true
    // A promise runs its function at once, so the real `markReady` is in place before the page can
    // send a message.
    let markReady = () => {}
    const ready = new Promise<void>((resolve) => {
      markReady = resolve
    })
    const page = await shell.linePages.open({
      ...{ site, path: '/' },
      onMessage(text) {
        markReady()
        hear(text)
      },
      onEnded(reason) {
        log.warn(`the page of direct lines has ended: ${reason}`)
        // Unset before the lines end, so that a command given from `onEnd` opens a new page
        // instead of using the ended one.
        opening = undefined
        endAll(reason)
      },
    })
    return { page, ready }
  }

  async function run(command: LineCommand, limitMs = PAGE_ANSWER_LIMIT_MS): Promise<string> {
    opening ??= openPage()
    const opened = opening
    const { page, ready } = await opened.catch((error) => {
      // All who share a failed opening come by here; the check keeps a late one from unsetting an
      // attempt begun since.
      if (opening === opened) opening = undefined
      throw error
    })
    const id = ++lastId
    return new Promise<string>((resolve, reject) => {
      // The time runs from when the page is open and includes the wait until it is ready.
      const timer = setTimeout(() => fail(new Error('FILE_PEER_TIMEOUT')), limitMs)
      const fail = (error: Error) => {
        clearTimeout(timer)
        answers.delete(id)
        reject(error)
      }
      const settle = (value: string) => {
        clearTimeout(timer)
        resolve(value)
      }
      answers.set(id, { settle, fail })
      void ready.then(() => page.tell(JSON.stringify({ ...command, id })))
    })
  }

  /** Each use keeps the line for some time. */
  function touch(id: string, peer: string): Line {
    const line = lines.get(id)
    // A line of another device is answered like one that does not exist.
    if (line?.peer !== peer) throw closed()
    clearTimeout(line.idle)
    line.idle = setTimeout(() => close(id, 'idle'), FILE_PEER_IDLE_MS).unref()
    return line
  }

  function end(id: string, reason: string): void {
    const line = lines.get(id)
    if (!line) return
    // Taken out first, so that a second call for the same line, even from `onEnd`, stops at the
    // check above.
    lines.delete(id)
    clearTimeout(line.idle)
    line.forget()
    // `fail` takes its entry out of the map during the loop, which a Map allows.
    for (const { fail } of line.awaited.values()) fail(closed())
    onEnd?.(id)
    log.debug('a direct line has ended', { peer: line.peer, reason })
    clearTimeout(lonely)
    if (!lines.size) lonely = setTimeout(closePage, PAGE_IDLE_MS).unref()
  }

  /** Without lines there is nothing for it to do. */
  function closePage(): void {
    // `add` does not stop the timer, so a line may have come since it was set; then the page
    // stays.
    const last = lines.size ? undefined : opening
    if (last) opening = undefined
    void last?.then(({ page }) => page.close()).catch(() => {}) // it never opened
  }

  function endAll(reason: string): void {
    // `end` and not `close`, as the page is gone and can be told nothing. The keys are copied
    // because `end` deletes them.
    for (const id of [...lines.keys()]) end(id, reason)
    for (const { fail } of answers.values()) fail(closed())
    answers.clear()
    leaving.clear()
  }

  // For ends that are decided on this side; a loss that the page reports goes straight to `end`.
  // Without the check for `opening`, `run` would open a page just to close a line in it.
  function close(id: string, reason: string): void {
    if (!lines.has(id)) return
    // The other end hears of it.
    if (opening) run({ action: 'close', line: id }).catch(() => {}) // it is gone by itself
    end(id, reason)
  }

  // In `accept` the id comes from the caller, so one already in use is refused, as is a line
  // beyond the limit of its device. The idle time starts here, so a line that is never used ends
  // too.
  function add(id: string, peer: string): void {
    const own = [...lines.values()].filter((line) => line.peer === peer)
    if (lines.has(id) || own.length >= MAX_LINES_OF_A_DEVICE) throw new Error('INVALID_FILE_PEER_REQUEST')
    lines.set(id, { peer, idle: undefined, forget: () => {}, arrived: new Map(), awaited: new Map() })
    touch(id, peer)
  }

  async function opened<T>(id: string, work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (error) {
      // Gives back the line's place in the limit of its device, which would otherwise stay taken
      // until the idle time is over.
      close(id, 'never stood')
      throw error
    }
  }

  return {
    /** Opens a line to a device, which gets to know of it by `ask` and answers what `accept` has answered there. */
    async connect(peer: string, ask: (line: string, sdp: string) => Promise<string>): Promise<string> {
      const line = randomUUID()
      add(line, peer)
      await opened(line, async () => {
        const sdp = await run({ action: 'offer', line, iceServers: iceServers() })
        await run({ action: 'answer', line, sdp: await ask(line, sdp) })
      })
      return line
    },
    /** It ends as soon as the device may ask for nothing any more. */
    async accept(peer: string, line: string, sdp: string, shutOut?: AbortSignal): Promise<string> {
      add(line, peer)
      const stop = () => close(line, 'revoked')
      shutOut?.addEventListener('abort', stop, { once: true })
      const added = lines.get(line)
      // Otherwise a signal that is not aborted would gather a listener for each line that has
      // ended.
      if (added) added.forget = () => shutOut?.removeEventListener('abort', stop)
      return opened(line, () => run({ action: 'accept', line, iceServers: iceServers(), sdp }))
    },
    isOpen: (line: string) => lines.has(line),
    /** Answers by which id the part arrives. */
    send(peer: string, line: string, bytes: Uint8Array): string {
      touch(line, peer)
      const part = randomUUID()
      // Laid out before the command, as the page may ask for it at once. The array is kept and not
      // copied here, so the caller must leave it unchanged until it has left.
      leaving.set(part, bytes)
      run({ action: 'send', line, part, size: bytes.length }, PART_LIMIT_MS).catch((error) => {
        leaving.delete(part)
        log.debug('a part did not leave on its direct line', { error: String(error) })
        close(line, 'a part did not leave')
      })
      return part
    },
    async take(peer: string, id: string, part: string, signal: AbortSignal): Promise<Uint8Array> {
      const line = touch(id, peer)
      // Parts that came early are handed over once; a second `take` for the same id waits for a
      // new arrival.
      const here = line.arrived.get(part)
      line.arrived.delete(part)
      if (here) return here
      return new Promise<Uint8Array>((resolve, reject) => {
        const stop = () => fail(new Error('FILE_PEER_TIMEOUT'))
        const done = () => {
          line.awaited.delete(part)
          signal.removeEventListener('abort', stop)
        }
        const fail = (error: Error) => {
          done()
          reject(error)
        }
        const settle = (bytes: Uint8Array) => {
          done()
          resolve(bytes)
        }
        line.awaited.set(part, { settle, fail })
        signal.addEventListener('abort', stop, { once: true })
        // A signal that was aborted earlier gives no event any more, so it is looked at once by
        // hand.
        if (signal.aborted) stop()
      })
    },
    close(peer: string, line: string, reason: string): void {
      // Quiet for an unknown line or one of another device, where `touch` throws.
      if (lines.get(line)?.peer === peer) close(line, reason)
    },
    dispose(): void {
      for (const id of [...lines.keys()]) close(id, 'over')
      // The end of the last line has set this timer, but the page is closed now and not later.
      clearTimeout(lonely)
      closePage()
      if (isSiteOpen) shell.sites.close(site)
    },
  }
}
