import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { type SessionEventPush, sessionChannels } from '@marnu/maker-shared/channels'
import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import { sendableQueue } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import { FRAME_MS, STORED_BEFORE_TOLD_MS } from '../limits'

interface Waiting {
  readonly owner: OwnerWork
  push: SessionEventPush
}

/** What the windows hear of a session once the end of its turn is stored. */
interface Held {
  readonly events: (Waiting | 'queue')[]
  ends: number
  queue?: { readonly owner: OwnerWork; readonly projection: InputQueueProjection }
}

/**
 * Brings events to the windows in their order. Pieces of a streaming text and states that replace each other wait for the
 * end of the frame and travel as one; everything else goes at once, behind what waits for its session.
 */
export class EventDelivery {
  readonly #waiting = new Map<string, Waiting[]>()
  readonly #held = new Map<string, Held>()
  #frame: NodeJS.Timeout | undefined

  /**
   * The windows hear of the end of a turn, and of all that follows, when that is stored: whoever has read an answer to its
   * end finds it again, whatever happens to the app. A disk that takes nothing doesn't keep the turn open for them.
   */
  holdUntil(sessionId: string, stored: Promise<unknown>): void {
    this.flush(sessionId)
    const held = this.#held.get(sessionId) ?? { events: [], ends: 0 }
    this.#held.set(sessionId, held)
    held.ends++
    let isOver = false
    const release = () => {
      if (isOver) return
      isOver = true
      clearTimeout(limit)
      held.ends--
      if (!held.ends) this.#release(sessionId, held)
    }
    const limit = setTimeout(release, STORED_BEFORE_TOLD_MS).unref()
    stored.then(release, release)
  }

  #release(sessionId: string, held: Held): void {
    if (this.#held.get(sessionId) !== held) return
    this.#held.delete(sessionId)
    for (const item of held.events) {
      if (item !== 'queue') this.deliver(item.owner, item.push)
      else if (held.queue) this.deliverQueue(held.queue.owner, held.queue.projection)
    }
  }

  /** What the queue makes of the end of a turn comes after that. Of what it says meanwhile only the latest counts. */
  deliverQueue(owner: OwnerWork, projection: InputQueueProjection): void {
    const held = this.#held.get(projection.sessionId)
    if (!held) {
      owner.push(sessionChannels.maker.input.onProjection, sendableQueue(projection))
      return
    }
    if (!held.queue) held.events.push('queue')
    held.queue = { owner, projection }
  }

  deliver(owner: OwnerWork, push: SessionEventPush): void {
    const { sessionId, event } = push
    const held = this.#held.get(sessionId)
    if (held) {
      held.events.push({ owner, push })
      return
    }
    if (!canWait(event)) {
      this.flush(sessionId)
      owner.push(sessionChannels.maker.onEvent, push)
      return
    }
    const queue = this.#waiting.get(sessionId) ?? []
    this.#waiting.set(sessionId, queue)
    const last = queue.at(-1)
    const merged = last?.owner === owner && last.push.persistId === push.persistId && merge(last.push.event, event)
    // What stays of a merged text begins where its first piece did.
    if (last && merged) last.push = { ...(isWholeText(event) ? push : last.push), event: merged }
    else queue.push({ owner, push })
    this.#frame ??= setTimeout(() => this.flush(), FRAME_MS)
  }

  /** Nothing more is stored: what is held goes now. */
  dispose(): void {
    for (const [sessionId, held] of [...this.#held]) this.#release(sessionId, held)
    this.flush()
  }

  /** Sends what waits for the end of the frame, of one session or of all. */
  flush(sessionId?: string): void {
    if (sessionId === undefined) {
      clearTimeout(this.#frame)
      this.#frame = undefined
    }
    for (const id of sessionId === undefined ? [...this.#waiting.keys()] : [sessionId]) {
      const queue = this.#waiting.get(id) ?? []
      this.#waiting.delete(id)
      for (const { owner, push } of queue) owner.push(sessionChannels.maker.onEvent, push)
    }
  }
}

function isWholeText({ type, data }: SessionEvent): boolean {
  return type === 'text' && data.isFullText === true
}

function canWait({ type, data }: SessionEvent): boolean {
  if (type === 'text') return !data.isFinal
  if (type === 'thinking') return data.stage === 'delta'
  return type === 'status' && data.isRunning
}

/** Both events as one, or nothing when that would lose something. */
function merge(earlier: SessionEvent, later: SessionEvent): SessionEvent | undefined {
  if (earlier.sessionTurnGeneration !== later.sessionTurnGeneration || earlier.turnScope !== later.turnScope) return
  const agentMeta = later.agentMeta && { agentMeta: { ...earlier.agentMeta, ...later.agentMeta } }
  if (earlier.type === 'text' && later.type === 'text') {
    if (earlier.data.agentMessageId !== later.data.agentMessageId || earlier.data.phase !== later.data.phase) return
    // A whole text takes the place of all before it, and grows with what follows.
    const data = later.data.isFullText ? later.data : { ...earlier.data, text: earlier.data.text + later.data.text }
    return { ...earlier, ...later, data, ...agentMeta }
  }
  if (earlier.type === 'thinking' && later.type === 'thinking') {
    if (earlier.data.blockId !== later.data.blockId) return
    return { ...earlier, ...later, data: { ...later.data, text: earlier.data.text + later.data.text }, ...agentMeta }
  }
  if (earlier.type === 'status' && later.type === 'status') {
    const status = later.data.status || earlier.data.status
    return { ...earlier, ...later, data: { ...earlier.data, ...later.data, status }, ...agentMeta }
  }
  return undefined
}
