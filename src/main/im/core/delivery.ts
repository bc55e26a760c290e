import type { Clock } from '../../foundation/clock'
import { errorCode, errorText, isTransientNetworkError } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { ImConnector, SendPlace, StreamingTextHandle } from '../types'
import type { OpenReply } from './openReplies'

const TRIES = 5
const RETRY_MS = 5_000
/** After all these tries: the platform is gone for longer, or takes nothing from us. */
const FIRST_PAUSE_MS = 60_000
const MAX_PAUSE_MS = 6 * 60 * 60_000

interface DeliveryDeps {
  readonly output: ImConnector['output']
  readonly clock: Clock
  readonly log: Logger
}

interface WriteOptions {
  /** Of the message that has grown. */
  readonly handle?: StreamingTextHandle
  /** Whether anybody there still waits for it. */
  readonly isWanted?: () => boolean
}

/** Sees to it that the words of an answer get into their chat, once, whatever the line and the platform do. */
export function createDelivery({ output, clock, log }: DeliveryDeps) {
  /** End the pause before the next try. */
  const resting = new Set<() => void>()
  let isOver = false

  /** Tries again by itself, less and less, and at once when the bot is connected again. */
  async function untilThere(work: () => Promise<void>): Promise<void> {
    for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, MAX_PAUSE_MS)) {
      try {
        await work()
        return
      } catch (error) {
        if (isOver) return
        log.error('an answer did not get to its chat', { error: errorText(error) })
      }
      await new Promise<void>((resolve) => {
        const goOn = () => {
          cancel()
          resting.delete(goOn)
          resolve()
        }
        const cancel = clock.setTimer(goOn, pause)
        resting.add(goOn)
      })
      if (isOver) return
    }
  }

  /** Into the message that has grown so far. Where that is gone, as a new one. */
  async function write(
    reply: OpenReply,
    text: string,
    place: SendPlace,
    { handle, isWanted = () => true }: WriteOptions = {},
  ): Promise<void> {
    const { userId, liveMessageId } = reply
    const edit = handle
      ? () => handle.finalize(text)
      : liveMessageId !== null && output.kind === 'rich-card' && (() => output.patchMarkdownCard(liveMessageId, text))
    if (edit) {
      try {
        return await persistently(edit, isWanted, true)
      } catch (error) {
        handle?.close()
        if (isOver || fateOf(error) !== 'refused') throw error
        log.info('an answer goes as a new message', { error: errorText(error) })
        reply.liveMessageId = null
      }
    }
    const send = () =>
      output.kind === 'rich-card' ? output.sendMarkdownText(userId, text, place) : output.sendText(userId, text, place)
    await persistently(send, isWanted)
  }

  /** A change may be repeated, and is refused for good. A message that the platform may have is not sent twice. */
  async function persistently(send: () => Promise<unknown>, isWanted: () => boolean, isChange = false): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      if (isOver || !isWanted()) throw new Error('the chat is no longer followed')
      try {
        await send()
        return
      } catch (error) {
        const fate = fateOf(error)
        if (fate === 'unknown' && !isChange) {
          log.warn('a part of an answer may not be in its chat', { error: errorText(error) })
          return
        }
        if (isOver || attempt === TRIES || (fate === 'refused' && isChange)) throw error
        log.warn('a part of an answer is sent again', { attempt, error: errorText(error) })
        await new Promise<void>((resolve) => clock.setTimer(resolve, attempt * RETRY_MS))
      }
    }
  }

  /** The bot is connected again: what did not get through goes now. */
  function hurry(): void {
    for (const goOn of [...resting]) goOn()
  }

  return {
    untilThere,
    write,
    hurry,
    dispose(): void {
      isOver = true
      hurry()
    },
  }
}

/** The line broke with the question on its way, or before its answer was there. */
const CUT_CODES = new Set(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET', 'UND_ERR_HEADERS_TIMEOUT', 'UND_ERR_BODY_TIMEOUT'])

/**
 * What became of a message that could not be sent: the platform has said no, it has never heard of it, or it may have it
 * although nobody has said so.
 */
function fateOf(error: unknown): 'refused' | 'not-sent' | 'unknown' {
  const { name, cause } = error instanceof Error ? error : {}
  if (name === 'TimeoutError') return 'unknown'
  const reason = cause ?? error
  const { syscall, message } = (reason ?? {}) as { readonly syscall?: unknown; readonly message?: unknown }
  const hadNoLine = syscall === 'connect' || /before secure TLS connection/.test(String(message).slice(0, 500))
  if (CUT_CODES.has(errorCode(reason) ?? '') && !hadNoLine) return 'unknown'
  return name === 'AbortError' || name === 'TypeError' || isTransientNetworkError(reason) ? 'not-sent' : 'refused'
}
