import { GHOST_LOGIC_FILE, GHOST_LOGIC_PATH, type ToGhostLogic } from '@marnu/maker-shared/ghosts/pageMessages'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { HiddenPage, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { InstalledGhost } from '../types'
import { MAX_LOGGED_FAULTS, MAX_MESSAGE_CHARS, MAX_OPEN_REQUESTS, START_LIMIT_MS } from './limits'
import { type AnsweringSlots, refusal } from './slots'

export interface RunningLogic {
  /** False for a message that is too long. */
  send(message: object): boolean
  /** What it has asked and nobody has answered yet. */
  openRequests(): number
  close(): void
}

/** The browser that runs all plug-ins doesn't run. None of them has to answer for it. */
export class NoBrowserError extends Error {}

interface LogicOptions {
  readonly ghost: InstalledGhost
  readonly site: string
  readonly hiddenPages: Shell['hiddenPages']
  readonly slots: Pick<AnsweringSlots, 'answer'>
  readonly log: Logger
  readonly onActive: () => void
  /** It ended by itself after it had started. */
  readonly onEnded: (fault: Error) => void
  /** Ends its start. */
  readonly signal: AbortSignal
  readonly startLimitMs?: number
}

/** Runs the `main.js` of a plug-in and waits until that has run through. Fails with a reason that its author understands. */
export async function startLogic(options: LogicOptions): Promise<RunningLogic> {
  const { ghost, site, hiddenPages, slots, log, onActive, onEnded, signal, startLimitMs = START_LIMIT_MS } = options
  const ended = new AbortController()
  let requests = 0
  let faults = 0
  let isStarted = false
  let settle: { resolve(): void; reject(error: Error): void } | undefined
  const started = new Promise<void>((resolve, reject) => {
    settle = { resolve, reject }
  })

  /** It can speak before the way to it is told. */
  const tellText = (text: string) =>
    opening.then(
      (page) => page.tell(text),
      () => {}, // it never was
    )
  const tell = (message: ToGhostLogic) => tellText(JSON.stringify(message))

  async function answer(id: unknown, message: unknown): Promise<void> {
    if (typeof id !== 'number') return
    if (requests >= MAX_OPEN_REQUESTS) {
      return void tell({
        type: 'answer',
        id,
        answer: refusal('RATE_LIMITED', 'Too many requests wait for their answers.'),
      })
    }
    requests++
    const found = await slots.answer(ghost, message, ended.signal)
    requests--
    if (ended.signal.aborted) return
    onActive()
    const text = textOf({ type: 'answer', id, answer: found })
    if (text) await tellText(text)
    else await tell({ type: 'answer', id, answer: refusal('TOO_LARGE', 'The answer is too long for a message.') })
  }

  function receive(said: string): void {
    // From outside: all of it can be anything.
    const { type, id, message, ...more } = parseJsonRecord(said) ?? {}
    const [reason = '', text = ''] = [more.reason, more.text].map((one) => (typeof one === 'string' ? one : ''))
    if (type === 'ready') settle?.resolve()
    else if (type === 'failed') {
      settle?.reject(new Error(`${GHOST_LOGIC_FILE.slice(1)} failed: ${reason.slice(0, 2000)}`))
    } else if (type === 'fault' && ++faults <= MAX_LOGGED_FAULTS) {
      log.warn('an error in a plug-in', { ghost: ghost.key, error: text.slice(0, 2000) })
    } else if (type === 'send') {
      onActive()
      answer(id, message).catch((error) => {
        log.error('an answer did not reach its plug-in', { ghost: ghost.key, error: errorText(error) })
      })
    }
  }

  function close(): void {
    ended.abort()
    opening.then(
      (page) => page.close(),
      () => {}, // it never was
    )
  }

  signal.addEventListener('abort', () => settle?.reject(new Error('it was stopped')), { once: true })
  const timer = setTimeout(() => settle?.reject(new Error('its main.js did not come to an end in time')), startLimitMs)
  const opening: Promise<HiddenPage> = hiddenPages.open({
    ...{ site, path: GHOST_LOGIC_PATH, onMessage: receive },
    onEnded(reason) {
      ended.abort()
      const text = isStarted ? reason : `its page ended at the start: ${reason}`
      const fault = reason === 'the browser has ended' ? new NoBrowserError(text) : new Error(text)
      if (isStarted) onEnded(fault)
      else settle?.reject(fault)
    },
  })
  opening.catch((error) => settle?.reject(new NoBrowserError(errorText(error))))
  try {
    await started
    isStarted = true
  } catch (error) {
    close()
    throw error
  } finally {
    clearTimeout(timer)
  }
  return {
    send(message) {
      const text = textOf({ type: 'message', message })
      if (!text) return false
      tellText(text)
      return true
    },
    openRequests: () => requests,
    close,
  }
}

/** Undefined for what is too long, or nested so deeply that nobody can write it. */
function textOf(message: ToGhostLogic): string | undefined {
  try {
    const text = JSON.stringify(message)
    return text.length <= MAX_MESSAGE_CHARS ? text : undefined
  } catch {
    return undefined
  }
}
