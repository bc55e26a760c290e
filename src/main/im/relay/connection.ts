/*
 * Keeps one signed-in socket to the relay open and sorts what arrives into answers and other
 * messages. `keepUp` runs `connect`, which gets a token, opens the socket, says hello and stays
 * until the socket closes. `features` is null except between a welcome and the next `drop`, and
 * without it neither sending nor ordinary receiving works. `ask` files a waiter in `waiting` under
 * a random id, which ends by the answer, the timeout, a failed send or a lost connection.
 */
import { randomUUID } from 'node:crypto'
import { HookNotConnectedError, HookPrefsTimeoutError } from '@marnu/slack-hook-protocol/errors'
import {
  type BrokenMessage,
  type FromDesktop,
  type FromRelay,
  type RelayMessage,
  readRelayMessage,
} from '@marnu/slack-hook-protocol/messages'
import type { RelayProvider } from '@marnu/slack-hook-protocol/values'
import type { AccessTokens } from '../../cloud'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { keepUp, openSocket, type PlatformSocket, RefusedError } from '../socket'
import type { ImHost } from '../types'

const WELCOME_MS = 15_000
const ANSWER_MS = 15_000
/** A short cut is nothing to tell of. */
const MANY_FAILURES = 3
/** How the relay closes a connection whose token it doesn't take. */
const TOKEN_REFUSED = 4401

export interface ConnectionOptions {
  readonly provider: RelayProvider
  readonly url: string
  readonly host: Pick<ImHost, 'network' | 'onWake' | 'log'>
  readonly tokens: Pick<AccessTokens, 'ready'>
  readonly hello: () => FromDesktop['hello']
  /** All but answers, in their order. */
  readonly onMessage: (message: RelayMessage) => void
  /** The relay has said something that breaks the rules. */
  readonly onBroken: (message: BrokenMessage) => void
  /** Welcome, or gone. */
  readonly onChange: () => void
  readonly clock?: Clock
}

/** The answers to a request, by its type. */
interface Answers {
  readonly 'tool.request': FromRelay['tool.response']
  readonly 'msg.op': FromRelay['msg.op.result']
  readonly 'provider.behavior.get': FromRelay['provider.behavior.state']
  readonly 'provider.behavior.set': FromRelay['provider.behavior.state']
  readonly 'prefs.set': FromRelay['prefs.state']
  readonly 'provider.prefs.set': FromRelay['provider.prefs.state']
}

interface Waiting {
  readonly resolve: (answer: unknown) => void
  readonly reject: (error: Error) => void
  readonly cancelTimer: () => void
}

/** One connection to the relay. It keeps itself up until it is closed. */
export function openRelayConnection(options: ConnectionOptions) {
  const { provider, url, host, tokens, hello, onMessage, onBroken, onChange, clock = systemClock } = options
  const { log } = host
  const own = new AbortController()
  const { signal } = own
  const waiting = new Map<string, Waiting>()
  let socket: PlatformSocket | undefined
  let features: readonly string[] | null = null
  let failures = 0

  // Removes the waiter and stops its timer before the caller resolves or rejects it. A second call
  // for the same id gets undefined, so an answer and a timeout can't both end one request.
  function settle(id: string): Waiting | undefined {
    const found = waiting.get(id)
    waiting.delete(id)
    found?.cancelTimer()
    return found
  }

  function receive(text: string, welcomed: () => void): void {
    if (signal.aborted) return
    const message = readRelayMessage(text)
    if (message.type === null) {
      log.warn('the relay has said what it may not', { provider, failure: message.failure, type: message.named.type })
      return void onBroken(message)
    }
    if (message.type === 'welcome') {
      // Set before anybody is told, so that whoever sends from within `onChange` already gets past
      // the check in `send`.
      features = message.payload.features
      failures = 0
      welcomed()
      return void onChange()
    }
    // Whoever has not said "welcome" is no relay yet.
    if (!features) return
    const { payload } = message
    // The result of a message operation names its request in `opId`, other answers in `replyTo`.
    // When nobody waits for the id any more, for instance after a timeout, the message goes to
    // `onMessage` like one without an id.
    const id = 'replyTo' in payload ? payload.replyTo : message.type === 'msg.op.result' ? message.payload.opId : null
    const asked = id === null ? undefined : settle(id)
    if (asked) asked.resolve(payload)
    else onMessage(message)
  }

  async function connect(noteConnected: () => void): Promise<void> {
    const token = await tokens.ready()
    if (!token) throw new RefusedError('nobody is signed in')
    const welcome = new AbortController()
    // Started before the socket opens, so the 15 seconds cover opening, hello and welcome
    // together. The welcome or the closing of the socket stops it through `limit`.
    const limit = clock.setTimer(() => welcome.abort(), WELCOME_MS)
    const opened = await openSocket(
      host,
      url,
      (data) =>
        receive(typeof data === 'string' ? data : '', () => {
          limit()
          noteConnected()
        }),
      AbortSignal.any([signal, welcome.signal]),
      { authorization: `Bearer ${token.value}` },
    )
    socket = opened
    // Sent on the socket directly, because `send` refuses everything until the welcome has come.
    opened.send(JSON.stringify({ type: 'hello', payload: hello() }))
    const { code } = await opened.closed
    limit()
    // Comes before the token is renewed, so that open requests fail at once and don't wait for the
    // renewal.
    drop()
    // Any other close code is an ordinary end of `connect`. For a refused token, `keepUp` learns
    // of the refusal only once the renewal is through.
    if (code !== TOKEN_REFUSED) return
    await token.renew()
    throw new RefusedError('the relay does not take the token')
  }

  function drop(): void {
    socket = undefined
    const wasConnected = features !== null
    features = null
    for (const id of [...waiting.keys()]) settle(id)?.reject(new HookNotConnectedError(provider))
    // An attempt that never got a welcome changes nothing for the outside, and after `close`
    // nobody is told.
    if (wasConnected && !signal.aborted) onChange()
  }

  const ended = keepUp({
    ...{ host, signal, connect },
    onPause() {
      failures++
      // Equality makes this tell once: pauses one and two are silent, the third calls `onChange`,
      // the fourth is silent again. A welcome sets the count back to 0.
      if (failures === MANY_FAILURES) onChange()
    },
  }).catch((error) => log.error('the relay is not followed any more', { provider, error: errorText(error) }))

  function send<Type extends keyof FromDesktop>(type: Type, payload: FromDesktop[Type]): boolean {
    if (!features || !socket) return false
    try {
      socket.send(JSON.stringify({ type, payload }))
      return true
    } catch (error) {
      log.info('nothing was sent to the relay', { provider, type, error: errorText(error) })
      return false
    }
  }

  return {
    provider,
    send,
    isConnected: () => features !== null,
    /** It does not come about. It is tried further. */
    isFailing: () => failures >= MANY_FAILURES,
    has: (feature: string) => features?.includes(feature) ?? false,
    /** Rejects when the relay is out of reach, or doesn't answer in time. */
    ask<Type extends keyof Answers>(
      type: Type,
      build: (id: string) => FromDesktop[Type],
      timeoutMs = ANSWER_MS,
    ): Promise<Answers[Type]> {
      const id = randomUUID()
      return new Promise((resolve, reject) => {
        const late = () => settle(id)?.reject(new HookPrefsTimeoutError('the relay has not answered'))
        const cancelTimer = clock.setTimer(late, timeoutMs)
        // The waiter is filed before the request goes out, so an answer can't come too early for
        // it. If nothing could be sent, it is taken back at once and the caller doesn't sit out
        // the timeout.
        waiting.set(id, { resolve: (answer) => resolve(answer as Answers[Type]), reject, cancelTimer })
        if (!send(type, build(id))) settle(id)?.reject(new HookNotConnectedError(provider))
      })
    },
    async close(): Promise<void> {
      // Aborting first makes `receive` ignore what still comes in and lets `keepUp` end. The last
      // `drop` matters when `connect` was left before its own; otherwise it finds nothing to do.
      own.abort()
      await ended
      drop()
    },
  }
}

export type RelayConnection = ReturnType<typeof openRelayConnection>
