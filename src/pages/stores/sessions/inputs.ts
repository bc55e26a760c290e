import type { InputQueueProjection, WrittenInput } from '@marnu/maker-shared/inputQueue'
import { isUsersOwn } from '@marnu/maker-shared/references/messageSource'
import { findMessage, putMessage, removeMessages } from './messageList'
import { isIn, type PendingSend, type SessionRecord } from './record'
import { type Continuation, HISTORY_NOT_LOADED, type SessionError, type SessionState } from './types'

// Where the user's inputs stand on the page: in the queue while they wait, in the conversation from then on, even before
// their row is stored. So an input never vanishes on its way and never stands in both places.

export function addSend(record: SessionRecord, input: WrittenInput): SessionRecord {
  const { status, pendingQueue, queuePaused, continuation } = record.state
  const isBehindOthers = pendingQueue.some(({ isHeld }) => !isHeld) || continuation?.kind === 'usage-limit'
  const isWaiting = status.isRunning || isBehindOthers || queuePaused
  return placeInputs({
    ...record,
    sends: [...withoutSend(record, input.clientId), { input, isWaiting, isAccepted: false }],
    state: isWaiting ? record.state : { ...record.state, lastSentId: input.clientId },
  })
}

/** The host has answered. A refused input goes back to where it was written. */
export function settleSend(record: SessionRecord, clientId: string, isAccepted: boolean): SessionRecord {
  const sends = isAccepted
    ? record.sends.map((send) => (send.input.clientId === clientId ? { ...send, isAccepted } : send))
    : withoutSend(record, clientId)
  return placeInputs({ ...record, sends })
}

export function applyProjection(record: SessionRecord, projection: InputQueueProjection): SessionRecord {
  const { activeClientId, pendingQueue, queuePaused, queueAbortPending } = projection
  const known = [record.underway, ...record.sends.map(({ input }) => input), ...(record.projection?.pendingQueue ?? [])]
  const inQueue = new Set(pendingQueue.map(({ clientId }) => clientId))
  const underway = known.find((input) => input && input.clientId === activeClientId) ?? null
  const { rights } = projection
  return placeInputs({
    ...record,
    projection,
    underway,
    // A queue that was told after the answer and has no such input is done with it.
    sends: record.sends.filter(
      ({ input, isAccepted }) => !isAccepted && !inQueue.has(input.clientId) && input.clientId !== activeClientId,
    ),
    state: {
      ...record.state,
      steeringIds: projection.steeringQueueClientIds,
      editingIds: projection.editingClientIds ?? [],
      canSteer: projection.canSteer ?? false,
      turnLimit: rights ? { rights, isUsersOwn: underway !== null && isUsersOwn(underway) } : null,
      isOthersTurn: projection.isOthersTurn === true,
      continuation: continuationOf(projection),
      queuePaused,
      queueAbortPending,
      error: errorOf(projection, record.state.error),
    },
  })
}

function continuationOf({ pendingQueue }: InputQueueProjection): Continuation | null {
  for (const { clientId, autoResumeInfo } of pendingQueue) if (autoResumeInfo) return { clientId, ...autoResumeInfo }
  return null
}

function errorOf(projection: InputQueueProjection, shown: SessionError | null): SessionError | null {
  const { error: message, errorReason, recovery } = projection
  // The queue knows nothing of a conversation that could not be read.
  if (!message) return shown?.reason === HISTORY_NOT_LOADED ? shown : null
  const error = { message, reason: errorReason ?? null, canRetry: recovery !== null }
  return shown && isIn(shown, error) ? shown : error
}

/** To be called after every change of the queue, of the sends and of stored user messages. */
export function placeInputs(record: SessionRecord): SessionRecord {
  const { projection, sends, underway, state } = record
  const isStored = ({ clientId }: WrittenInput) => {
    const message = findMessage(state.messages, clientId)
    return message !== undefined && !message.isPendingPersist
  }
  const queued = (projection?.pendingQueue ?? []).filter(({ autoResumeInfo }) => !autoResumeInfo)
  const waiting = sends.filter(({ isWaiting }) => isWaiting).map(({ input }) => input)
  // A paused queue shows all that the user can resume, also an input that stands in the conversation from an earlier try.
  const pendingQueue = [...queued, ...waiting].filter((input) => state.queuePaused || !isStored(input))
  const begun = sends.filter(({ isWaiting }) => !isWaiting).map(({ input }) => input)
  const shown = [...(underway ? [underway] : []), ...begun].filter((input) => !isStored(input))
  return withTurn({
    ...record,
    state: {
      ...state,
      pendingQueue: sameItems(state.pendingQueue, pendingQueue) ? state.pendingQueue : pendingQueue,
      messages: record.isFollowed ? showPending(state.messages, shown) : state.messages,
    },
  })
}

/** A turn runs for the user from the moment that an input leaves for it. */
export function withTurn(record: SessionRecord): SessionRecord {
  const { turn, projection, sends, underway, state } = record
  const { status } = state
  const begun = sends.find((send) => !send.isWaiting)?.input ?? underway
  const isRunning = turn.isRunning || Boolean(projection?.activeClientId) || begun !== null
  const startedAtMs = isRunning
    ? (status.startedAtMs ?? turn.startedAtMs ?? projection?.activeSinceMs ?? timeOf(begun))
    : null
  const heldUpBy = projection?.heldUpBy
  const isSame = status.isRunning === isRunning && status.startedAtMs === startedAtMs && status.heldUpBy === heldUpBy
  if (isSame) return record
  const label = isRunning ? status.label : ''
  return { ...record, state: { ...state, status: { ...status, isRunning, startedAtMs, label, heldUpBy } } }
}

function timeOf(input: WrittenInput | null): number | null {
  return input && Date.parse(input.chatMessage.createdAt)
}

function showPending(messages: SessionState['messages'], shown: readonly WrittenInput[]): SessionState['messages'] {
  const ids = new Set(shown.map(({ clientId }) => clientId))
  const gone = messages.filter((message) => message.isPendingPersist && !ids.has(message.clientId))
  const kept = gone.length ? removeMessages(messages, new Set(gone.map(({ clientId }) => clientId))) : messages
  return shown.reduce((list, { clientId, chatMessage }) => {
    if (findMessage(list, clientId)) return list
    // One that waited was written before the answer that it now stands below.
    const latest = list.at(-1)?.createdAt ?? ''
    const createdAt = latest > chatMessage.createdAt ? latest : chatMessage.createdAt
    return putMessage(list, { ...chatMessage, clientId, createdAt, isPendingPersist: true, isLocalSend: true })
  }, kept)
}

function withoutSend({ sends }: SessionRecord, clientId: string): readonly PendingSend[] {
  return sends.filter(({ input }) => input.clientId !== clientId)
}

function sameItems(a: readonly WrittenInput[], b: readonly WrittenInput[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index])
}
