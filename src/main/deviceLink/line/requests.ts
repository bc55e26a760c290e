/*
 * Matches answers from other devices to the requests that wait for them. Each request gets a
 * random id and an entry in one map; an answer, a failure or the timer takes the entry out, so the
 * first of them wins and the later ones find nothing. The readers below turn payloads of unknown
 * shape into a result or a request.
 */
import { randomUUID } from 'node:crypto'
import { isRecord, recordOf } from '@marnu/maker-shared/records'
import type { Clock } from '../../foundation/clock'
import type { PeerKey, RemoteInvokeResult } from '../types'
import { DeviceLinkError } from './deviceLinkError'

interface Waiting {
  readonly peer: PeerKey
  readonly resolve: (answer: RemoteInvokeResult) => void
  readonly reject: (error: DeviceLinkError) => void
  readonly cancelTimer: () => void
}

export type Requests = ReturnType<typeof createRequests>

/** The requests of this computer that wait for an answer. */
export function createRequests(clock: Clock) {
  const waiting = new Map<string, Waiting>()
  // Whoever gets the entry back has to resolve or reject it, since nothing else can reach its
  // promise any more. An id that is unknown or already settled gives undefined, and the callers
  // then do nothing.
  function settle(id: string): Waiting | undefined {
    const found = waiting.get(id)
    waiting.delete(id)
    found?.cancelTimer()
    return found
  }
  return {
    /** `isUnsent` is asked when no answer has come in time: what has not left by then never does. */
    begin(peer: PeerKey, timeoutMs: number, isUnsent: (id: string) => boolean) {
      const id = randomUUID()
      const answer = new Promise<RemoteInvokeResult>((resolve, reject) => {
        // `inFlight` is true when the request had already left, so the other device may have
        // carried it out. `isUnsent` is not called for a request that is settled already.
        const late = () =>
          settle(id)?.reject(
            new DeviceLinkError('INVOKE_TIMEOUT', 'the other device has not answered', { inFlight: !isUnsent(id) }),
          )
        waiting.set(id, { peer, resolve, reject, cancelTimer: clock.setTimer(late, timeoutMs) })
      })
      return { id, answer }
    },
    answer(peer: PeerKey, id: string | undefined, answer: unknown): void {
      // The peer has to match too: an answer with the right id from another device leaves the
      // request waiting.
      if (id !== undefined && waiting.get(id)?.peer === peer) settle(id)?.resolve(readResult(answer))
    },
    fail: (id: string, error: DeviceLinkError) => settle(id)?.reject(error),
    // The array is a copy, so a caller can fail each id while going through it.
    of: (peer: PeerKey) => [...waiting].flatMap(([id, one]) => (one.peer === peer ? [id] : [])),
  }
}

/** What another device has answered, whatever it was. */
export function readResult(answer: unknown): RemoteInvokeResult {
  const { ok, result, error } = recordOf(answer)
  // Anything but a literal true is a failure: `{ ok: 1, result: 5 }` loses its result.
  if (ok === true) return { ok, result }
  const { code, message } = recordOf(error)
  return { ok: false, error: { code: readCode(code), message: typeof message === 'string' ? message : '' } }
}

/**
 * Takes 2 to 64 characters, the first a capital: `NOT_FOUND` stays, while `not found` and `E`
 * become `INTERNAL`.
 */
const readCode = (code: unknown) =>
  typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,63}$/.test(code) ? code : 'INTERNAL'

/** A request of another device, or null. */
export function readRequest(payload: unknown) {
  if (!isRecord(payload) || typeof payload.channel !== 'string' || !Array.isArray(payload.args)) return null
  return { channel: payload.channel, args: payload.args as readonly unknown[] }
}
