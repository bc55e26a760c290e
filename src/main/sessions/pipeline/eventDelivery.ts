import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { type SessionEventPush, sessionChannels } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import { FRAME_MS } from '../limits'

interface Waiting {
  readonly owner: OwnerWork
  push: SessionEventPush
}

/**
 * Brings events to the windows in their order. Pieces of a streaming text and states that replace each other wait for the
 * end of the frame and travel as one; everything else goes at once, behind what waits for its session.
 */
export class EventDelivery {
  readonly #waiting = new Map<string, Waiting[]>()
  #frame: NodeJS.Timeout | undefined

  deliver(owner: OwnerWork, push: SessionEventPush): void {
    const { sessionId, event } = push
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

  /** Sends what waits, of one session or of all. */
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
