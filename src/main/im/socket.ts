import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../foundation/errorCode'
import type { ImHost } from './types'

const PING_MS = 10_000
/** Nothing has come for so long: the line is dead, though nobody has said so. */
const SILENCE_MS = 14_000
/** The socket itself tells nobody of them. */
const PONG = 'undici:websocket:pong'
const MAX_FRAME_CHARS = 16 * 1024 * 1024
const FIRST_PAUSE_MS = 1000
const MAX_OFFLINE_PAUSE_MS = 10_000
const MAX_REFUSED_PAUSE_MS = 5 * 60_000

export interface PlatformSocket {
  send(data: string | Uint8Array): void
  /** Resolves when it is over, whoever has ended it. */
  readonly closed: Promise<{ readonly code: number; readonly reason: string }>
  close(code?: number): void
}

/**
 * A web socket by the app's own way out. It ends with the signal, and when the line goes dead. `onMessage` gets it, too: the
 * first message can be there before anybody else has it.
 */
export async function openSocket(
  { network }: Pick<ImHost, 'network'>,
  url: string,
  onMessage: (data: string | Uint8Array, socket: PlatformSocket) => void,
  signal: AbortSignal,
  headers: Readonly<Record<string, string>> = {},
): Promise<PlatformSocket> {
  const { WebSocket, ping } = await import('undici')
  const dispatcher = await network.dispatcherFor(url, {}, signal)
  signal.throwIfAborted()
  const socket = new WebSocket(url, { dispatcher, headers })
  socket.binaryType = 'arraybuffer'
  let heardAt = Date.now()
  let end: (end: { code: number; reason: string }) => void = () => {}
  const closed = new Promise<{ code: number; reason: string }>((resolve) => {
    end = resolve
  })
  const stop = () => socket.close()
  const onPong = (message: unknown) => {
    if ((message as { readonly websocket?: unknown }).websocket === socket) heardAt = Date.now()
  }
  subscribe(PONG, onPong)
  const timer = setInterval(() => {
    if (Date.now() - heardAt > PING_MS + SILENCE_MS) return over(1006, 'nothing was heard any more')
    if (socket.readyState === WebSocket.OPEN) ping(socket)
  }, PING_MS).unref()
  function over(code: number, reason: string): void {
    clearInterval(timer)
    unsubscribe(PONG, onPong)
    signal.removeEventListener('abort', stop)
    end({ code, reason })
    socket.close()
  }
  signal.addEventListener('abort', stop, { once: true })
  const opened: PlatformSocket = {
    send: (data) => socket.send(data),
    closed,
    close: (code = 1000) => socket.close(code),
  }
  socket.addEventListener('message', ({ data }) => {
    heardAt = Date.now()
    if (typeof data === 'string') {
      if (data.length <= MAX_FRAME_CHARS) onMessage(data, opened)
    } else onMessage(new Uint8Array(data as ArrayBuffer), opened)
  })
  await new Promise<void>((resolve, reject) => {
    socket.addEventListener('open', () => resolve())
    socket.addEventListener('error', (event) =>
      reject(new Error((event as { message?: string }).message || 'no connection')),
    )
    socket.addEventListener('close', ({ code, reason }) => {
      over(code, reason)
      reject(new Error(`the connection was refused: ${code} ${reason}`))
    })
  })
  return opened
}

/** The platform says no, and will say so again soon: it is asked less and less. */
export class RefusedError extends Error {
  override readonly name = 'RefusedError'
}

/** No further try helps: the user has to do something. The message is for people. */
export class FinalError extends Error {
  override readonly name = 'FinalError'
}

/** Longer after each failure, and over at once when the network is back or the computer awake. */
export async function restAfterFailure(
  { onWake }: Pick<ImHost, 'onWake'>,
  signal: AbortSignal,
  { failures, isRefused, atLeastMs = 0 }: { failures: number; isRefused: boolean; atLeastMs?: number },
): Promise<void> {
  const longest = isRefused ? MAX_REFUSED_PAUSE_MS : MAX_OFFLINE_PAUSE_MS
  const pause = Math.min(longest, FIRST_PAUSE_MS * 2 ** Math.min(failures, 12))
  await restUntilWake({ onWake }, signal, Math.max(atLeastMs, pause))
}

export async function restUntilWake(
  { onWake }: Pick<ImHost, 'onWake'>,
  signal: AbortSignal,
  limitMs: number,
): Promise<void> {
  const awake = new AbortController()
  const stop = onWake(() => awake.abort())
  await wait(limitMs, undefined, { signal: AbortSignal.any([signal, awake.signal]), ref: false }).catch(() => {}) // early
  stop()
}

interface KeepUpOptions {
  readonly host: Pick<ImHost, 'onWake' | 'log'>
  readonly signal: AbortSignal
  /** One connection from begin to end. Resolves when it has ended and another one is to follow at once. */
  readonly connect: (noteConnected: () => void) => Promise<void>
  readonly onPause: () => void
}

/** Connects again and again until it is aborted; fails only with a `FinalError`. */
export async function keepUp({ host, signal, connect, onPause }: KeepUpOptions): Promise<void> {
  for (let failures = 0; !signal.aborted; ) {
    let isRefused = false
    try {
      await connect(() => {
        failures = 0
      })
    } catch (error) {
      if (signal.aborted) return
      if (error instanceof FinalError) throw error
      isRefused = error instanceof RefusedError
      host.log.info('the connection is tried again', { error: errorText(error) })
    }
    if (signal.aborted) return
    onPause()
    await restAfterFailure(host, signal, { failures: failures++, isRefused })
  }
}
