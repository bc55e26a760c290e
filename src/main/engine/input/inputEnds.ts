import type { HeldBack } from '@marnu/maker-shared/inputQueue'
import type { Logger } from '../../foundation/types'
import type { InputEnd, InputRecords } from '../contracts'
import type { QueuePartHost } from './queuePart'
import type { ActiveInputTurn, AgentInputState } from './state'
import type { TurnResult } from './transitions'

interface InputEndsDeps {
  readonly records: Pick<InputRecords, 'readInputEnd'>
  readonly log: Logger
}

interface Followed {
  /** The input that its work goes on with: itself at first. Null while that is looked up. */
  current: string | null
  /** The turn that it is joining, by the input with which that began. */
  joins: string | null
  end: InputEnd | null
  readonly answer: Promise<InputEnd>
  readonly resolve: (end: InputEnd) => void
}

const CANCELLED: InputEnd = { kind: 'cancelled', wasTaken: false }
/** Nobody can say more now. */
const LEFT: InputEnd = { kind: 'left', wasTaken: false }

/** What becomes of the inputs of one session that somebody follows. All of it is read from the state of the queue. */
export class InputEnds {
  readonly #deps: InputEndsDeps
  readonly #queue: Pick<QueuePartHost, 'state' | 'ensureRestored'>
  readonly #followed = new Map<string, Followed>()
  #hasLeft = false

  constructor(deps: InputEndsDeps, queue: Pick<QueuePartHost, 'state' | 'ensureRestored'>) {
    this.#deps = deps
    this.#queue = queue
  }

  follow(clientId: string): Promise<InputEnd> {
    if (this.#hasLeft) return Promise.resolve(LEFT)
    const known = this.#followed.get(clientId)
    if (known) return known.answer
    let resolve: Followed['resolve'] = () => {}
    const answer = new Promise<InputEnd>((settle) => {
      resolve = settle
    })
    this.#followed.set(clientId, { current: clientId, joins: null, end: null, answer, resolve })
    if (isInQueue(this.#queue.state, clientId)) this.look()
    else this.lookUp(clientId)
    return answer
  }

  /** The input with which the work on this one goes on now. */
  currentOf(clientId: string): string {
    return this.#followed.get(clientId)?.current ?? clientId
  }

  /** Call it with each change of the queue. */
  look(): void {
    for (const [clientId, followed] of this.#followed) {
      const end = followed.current === null ? null : this.#findEnd(followed, followed.current)
      if (end) this.#settle(clientId, end)
    }
  }

  /** Call it once the queue has settled the turn. `goesOn`: by itself, with an input that waits. */
  noteTurnEnd({ entry }: ActiveInputTurn, { kind, message, reason }: TurnResult, goesOn: boolean): void {
    const { state } = this.#queue
    const turnId = entry.item.clientId
    const continuation = goesOn ? findContinuation(state) : undefined
    // A turn that fails while it is being stopped was stopped.
    const wasStopped = kind === 'error' && !state.recovery
    const failure = !wasStopped && { ...(message && { message }), ...(reason && { reason }) }
    const end: InputEnd = { kind: wasStopped ? 'cancelled' : kind, wasTaken: true, ...failure }
    for (const followed of this.#followed.values()) {
      const isOwn = followed.current === turnId
      if (!isOwn && followed.joins !== turnId) continue
      if (continuation === undefined) followed.end = end
      else if (isOwn) followed.current = continuation
      else followed.joins = continuation
    }
  }

  /** The app itself has done what the input asked for. */
  noteCarriedOut(clientId: string): void {
    const followed = this.#followed.get(clientId)
    if (followed) followed.end = { kind: 'done', wasTaken: false }
  }

  /** A plug-in keeps it from the agent. The user may send it later; whoever follows it now hears of that. */
  noteHeldBack(clientId: string, { name = '', reason = '' }: Partial<HeldBack> = {}): void {
    const message = [name, reason].filter(Boolean).join(': ')
    this.#settle(clientId, { kind: 'error', wasTaken: false, message, reason: 'HELD_BACK' })
  }

  /** The queue does not have it: its turn may lie in the past, before the last start of the app too. */
  lookUp(clientId: string): void {
    const followed = this.#followed.get(clientId)
    if (!followed) return
    followed.current = null
    this.#findEarlierEnd(clientId).then(
      (found) => {
        if (typeof found !== 'string') return this.#settle(clientId, found)
        followed.current = found
        this.look()
      },
      (error) => {
        const { sessionId } = this.#queue.state
        this.#deps.log.warn('what became of an input is not known', { sessionId, clientId, error })
        this.#settle(clientId, LEFT)
      },
    )
  }

  /** The app ends, or the data owner leaves. */
  dispose(): void {
    this.#hasLeft = true
    for (const clientId of [...this.#followed.keys()]) this.#settle(clientId, LEFT)
  }

  #settle(clientId: string, end: InputEnd): void {
    this.#followed.get(clientId)?.resolve(end)
    this.#followed.delete(clientId)
  }

  #findEnd(followed: Followed, clientId: string): InputEnd | null {
    const { pendingQueue, activeTurn, recovery, steering, error, errorReason } = this.#queue.state
    const failure = { ...(error && { message: error }), ...(errorReason && { reason: errorReason }) }
    if (pendingQueue.some(({ item }) => item.clientId === clientId)) {
      const isJoining = steering.has(clientId)
      if (!isJoining) Object.assign(followed, { joins: null, end: null })
      else if (activeTurn) followed.joins = activeTurn.entry.item.clientId
      const hasFailed = recovery?.kind === 'queue-head' && recovery.clientId === clientId
      return hasFailed ? { kind: 'error', wasTaken: false, ...failure } : null
    }
    if (activeTurn?.entry.item.clientId === clientId) return null
    if (followed.end) return followed.end
    if (recovery?.kind === 'active-turn' && recovery.entry.item.clientId === clientId) {
      return { kind: 'error', wasTaken: recovery.wasTaken, ...failure }
    }
    // Whoever takes an input back does so although it is still joining.
    if (followed.joins === null || steering.has(clientId)) return CANCELLED
    const turnId = followed.joins
    Object.assign(followed, { current: turnId, joins: null })
    return this.#findEnd(followed, turnId)
  }

  /** Its end, or the input with which it still goes on. */
  async #findEarlierEnd(clientId: string): Promise<InputEnd | string> {
    const { state, ensureRestored } = this.#queue
    await ensureRestored()
    if (isInQueue(state, clientId)) return clientId
    const stored = await this.#deps.records.readInputEnd(state.sessionId, clientId)
    if (!stored || state.undelivered.some(({ item, isStopped }) => isStopped && item.clientId === clientId)) {
      return CANCELLED
    }
    const { isLast, ...end } = stored
    const continuation = end.kind === 'error' && isLast ? findContinuation(state) : undefined
    return continuation ?? end
  }
}

function isInQueue({ pendingQueue, activeTurn, recovery }: AgentInputState, clientId: string): boolean {
  const failed = recovery?.kind === 'active-turn' ? [recovery.entry] : []
  const entries = [...pendingQueue, ...failed, ...(activeTurn ? [activeTurn.entry] : [])]
  return entries.some(({ item }) => item.clientId === clientId)
}

/** At most one waits or works. */
function findContinuation({ pendingQueue, activeTurn }: AgentInputState): string | undefined {
  const entries = [...pendingQueue, ...(activeTurn ? [activeTurn.entry] : [])]
  return entries.find(({ item }) => item.autoResumeInfo)?.item.clientId
}
