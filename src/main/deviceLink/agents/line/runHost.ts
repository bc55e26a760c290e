import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { steadyNow } from '../../../foundation/clock'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { PeerKey } from '../../types'
import type { Talk } from './talk'
import type { RunMethod, RunTiming } from './types'

/** What works here for another computer. */
export interface HostedTalk {
  readonly talk: Talk
  /** Called more than once, it ends once. */
  end(reason: string): Promise<void>
  stop?(): void
}

export interface RunHostOptions<Run extends HostedTalk> {
  readonly begin: (device: PeerKey) => Run
  readonly maxRuns: number
  /** So many of them one device may have at the same time. */
  readonly maxRunsOfOne?: number
  readonly timing: RunTiming
  readonly log: Logger
}

/** A request that this computer refuses. Its `code` tells the other one that another try makes no sense. */
class RunRefusal extends Error {
  constructor(
    readonly code: 'REMOTE_AGENT_NOT_FOUND' | 'REMOTE_AGENT_INVALID' | 'REMOTE_AGENT_UNAVAILABLE',
    message: string,
  ) {
    super(`[${code}] ${message}`)
  }
}

interface Known<Run> {
  readonly device: PeerKey
  readonly run: Run
  readAt: number
  /** So far its words were given to a read. */
  given: number
  endedAt?: number
}

/** The runs that other computers have here, each from its "open" until it is closed, or until nobody has read it for long. */
export function createRunHost<Run extends HostedTalk>(options: RunHostOptions<Run>) {
  const { begin, maxRuns, maxRunsOfOne = maxRuns, timing, log } = options
  const known = new Map<string, Known<Run>>()
  const sweeping = setInterval(sweep, Math.min(timing.unreadMs / 4, 15_000)).unref()

  function end(one: Known<Run>, reason: string): void {
    if (one.endedAt !== undefined) return
    one.endedAt = steadyNow()
    log.info('work for another computer ends', { device: one.device, reason })
    one.run.end(reason).catch((error) => {
      log.warn('work for another computer did not end well', { error: errorText(error) })
    })
  }

  function sweep(): void {
    const now = steadyNow()
    for (const [key, one] of known) {
      if (one.endedAt === undefined && now - one.readAt > timing.unreadMs) end(one, 'controller-gone')
      if (one.endedAt !== undefined && now - one.endedAt > timing.rememberMs) known.delete(key)
    }
  }

  function open(device: PeerKey, key: string): JsonRecord {
    if (known.has(key)) return {}
    const working = [...known.values()].filter(({ endedAt }) => endedAt === undefined)
    const own = working.filter((one) => one.device === device)
    if (working.length >= maxRuns || own.length >= maxRunsOfOne)
      throw new RunRefusal('REMOTE_AGENT_UNAVAILABLE', 'too much works here for others')
    known.set(key, { device, run: begin(device), readAt: steadyNow(), given: 0 })
    return {}
  }

  async function read(one: Known<Run>, from: unknown, isAhead: boolean): Promise<JsonRecord> {
    const { talk } = one.run
    const { outgoing } = talk
    if (typeof from !== 'number') throw new Error('a read needs its place')
    // One that is asked again begins where it did, though a later one may have confirmed more.
    outgoing.confirm(Math.max(from, outgoing.start))
    let late: NodeJS.Timeout | undefined
    let hasWaited = false
    const isLate = new Promise<void>((resolve) => {
      late = setTimeout(() => {
        hasWaited = true
        resolve()
      }, timing.readWaitMs)
    })
    const place = () => (isAhead ? Math.max(from, one.given) : from)
    // Another read may have been given what woke this one.
    while (outgoing.end <= place() && !talk.ended && !hasWaited) {
      await Promise.race([outgoing.whenMore(place()), isLate])
    }
    clearTimeout(late)
    // A later read may have confirmed more meanwhile.
    const at = Math.max(place(), outgoing.start)
    const text = outgoing.read(at)
    one.given = at + text.length
    return { text, at, ...(talk.ended && { isOver: true }) }
  }

  return {
    /** A request of a device. Whether it may ask for this at all is settled before. */
    async answer(device: PeerKey, method: RunMethod, request: unknown): Promise<unknown> {
      const { run: id, from, isAhead, at, text } = isRecord(request) ? request : {}
      if (typeof id !== 'string' || !/^[\w-]{1,64}$/.test(id)) {
        throw new RunRefusal('REMOTE_AGENT_INVALID', 'a run needs its id')
      }
      const key = `${device}\n${id}`
      if (method === 'open') return open(device, key)
      const one = known.get(key)
      if (!one) throw new RunRefusal('REMOTE_AGENT_NOT_FOUND', 'the run has ended')
      one.readAt = steadyNow()
      try {
        if (method === 'read') return await read(one, from, isAhead === true)
        if (method === 'write') {
          if (typeof at !== 'number' || !(at >= 0) || typeof text !== 'string') throw new Error('a write says nothing')
          one.run.talk.receive(at, text)
        }
        if (method === 'stop') one.run.stop?.()
        if (method === 'close') end(one, 'closed')
        return {}
      } catch (error) {
        // Nothing that follows in the stream can be trusted.
        end(one, 'invalid')
        throw new RunRefusal('REMOTE_AGENT_INVALID', errorText(error))
      }
    },
    /** Also those that have just ended. */
    runs: (): readonly { readonly device: PeerKey; readonly run: Run }[] => [...known.values()],
    /** It may not have them here any more. */
    endRunsOf(device: PeerKey): void {
      for (const one of known.values()) if (one.device === device) end(one, 'access-revoked')
    },
    /** For the end of the owner's stay, and of the app. */
    async dispose(): Promise<void> {
      clearInterval(sweeping)
      for (const one of known.values()) end(one, 'account-changed')
      await Promise.allSettled([...known.values()].map(({ run }) => run.end('account-changed')))
      known.clear()
    },
  }
}
