/*
 * Turns the pushes of a running agent into new session records, without touching the old ones.
 * Streamed answers and thoughts are gathered in the record's texts and shown through putText,
 * other content becomes a row in one piece, and status, errors and tasks change the state alone.
 * Messages are keyed by persistId, so an event and its stored row meet in the same message
 * whichever comes first. A terminal event is applied before endTurn closes what is still open.
 * Where an event brings nothing new, the same record is mostly returned, which callers can compare
 * by identity.
 */
import { type AgentEventData, type AgentStatusData, isTerminalTurnEvent } from '@marnu/maker-shared/agentEvents'
import type { SessionEventPush } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { stripInternalWebCitations } from '@marnu/maker-shared/webCitations'
import { withTurn } from './inputs'
import { findMessage, putMessage } from './messageList'
import { closeQuestion } from './openQuestions'
import { isIn, type SessionRecord, withState } from './record'
import { mergeTask } from './sessionTasks'
import { addPiece, beginText, fillFromStart, type StreamedText } from './streamedText'

/** What an event of the agent changes. The row that will hold it may have arrived before. */
export function applyEvent(record: SessionRecord, push: SessionEventPush, now: () => number): SessionRecord {
  const { event } = push
  const next = applyToState(record, push, now)
  // The event's own change comes first, since endTurn empties the texts that a last piece may
  // build on. Background events never end the turn.
  if (event.turnScope === 'background' || !isTerminalTurnEvent(event)) return next
  return endTurn(next)
}

/** The text of an answer that was streaming when this page began to listen. */
export function applyOpenText(
  record: SessionRecord,
  { persistId, text }: { readonly persistId: string; readonly text: string },
  now: () => number,
): SessionRecord {
  const message = findMessage(record.state.messages, persistId)
  const known = record.texts.get(persistId) ?? beginText(message?.content ?? '')
  // A text that was closed while the answer was on its way is complete.
  if (!record.isFollowed || (message?.isStreaming === false && !known.afterGap.length)) return record
  // Pieces that came after a gap are laid over the text read. If "lo" came at offset 3 and the
  // text read is "hell", the overlap of one unit is cut and "hello" results.
  const next = fillFromStart(known, text)
  // The message is spread last: a row that is there keeps its role, time and streaming mark, and
  // the values before it serve a new one.
  const streaming = { role: 'assistant', createdAt: new Date(now()).toISOString(), isStreaming: true, ...message }
  return putText(record, next, { ...streaming, clientId: persistId, content: next.text })
}

function applyToState(record: SessionRecord, push: SessionEventPush, now: () => number): SessionRecord {
  const { event, persistId } = push
  const { state } = record
  switch (event.type) {
    case 'text':
      return applyText(record, push, event.data, now)
    case 'thinking':
      return applyThinking(record, push, event.data, now)
    case 'tool_use': {
      // A call without an id of its own goes by the id of its message.
      const { toolUseId = persistId, toolName, input } = event.data
      return putRow(record, push, now, { role: 'tool_use', content: JSON.stringify({ toolUseId, toolName, input }) })
    }
    case 'tool_result_full':
      return putRow(record, push, now, { role: 'tool_result', content: event.data.fullText })
    case 'tool_result':
      return putRow(record, push, now, { role: 'tool_result', content: event.data.summary })
    case 'image':
      return putRow(record, push, now, { role: 'image', content: JSON.stringify(event.data) })
    case 'status':
      return event.turnScope === 'background' ? record : applyStatus(record, event.data, now)
    case 'error':
      if (event.turnScope === 'background') return record
      // The turn goes on, so only the label changes and no error is shown.
      if (event.data.willRetry) return withState(record, { status: { ...state.status, label: 'Retrying' } })
      if (!isTerminalTurnEvent(event)) return record
      return withState(record, {
        error: {
          message: event.data.message,
          reason: event.data.reason ?? null,
          // The queue says so when it can.
          canRetry: false,
        },
      })
    case 'agent_task_update':
      return withState(record, { tasks: mergeTask(state.tasks, event.data) })
    case 'interaction_dismissed':
      return closeQuestion(record, event.data.requestId)
    default:
      return record
  }
}

function applyText(
  record: SessionRecord,
  push: SessionEventPush,
  data: AgentEventData['text'],
  now: () => number,
): SessionRecord {
  const { text, isFinal = false, isFullText = false, phase } = data
  // The phase is kept in the message's meta, as there is no field for it among the streamed ones.
  const agentMeta = phase ? { ...push.event.agentMeta, assistantPhase: phase } : push.event.agentMeta
  return applyStreamed(record, push, now, { role: 'assistant', text, isFinal, isWhole: isFullText, agentMeta })
}

function applyThinking(
  record: SessionRecord,
  push: SessionEventPush,
  { text, stage, durationMs }: AgentEventData['thinking'],
  now: () => number,
): SessionRecord {
  // The final stage brings the whole thought and replaces the pieces; the earlier stages are added
  // on.
  const isFinal = stage === 'final'
  return applyStreamed(record, push, now, {
    role: 'thinking',
    text,
    isFinal,
    isWhole: isFinal,
    agentMeta: push.event.agentMeta,
    ...(isFinal && { thinkingFinishedAtMs: now() }),
    ...(durationMs !== undefined && { thinkingDurationMs: durationMs }),
  })
}

interface TextChange extends Pick<SessionMessage, 'role' | 'thinkingFinishedAtMs' | 'thinkingDurationMs'> {
  readonly text: string
  /**
   * Closes the message. A text can be whole without being final: it then replaces what is known
   * and the message stays open.
   */
  readonly isFinal: boolean
  readonly isWhole: boolean
  readonly agentMeta: SessionMessage['agentMeta'] | undefined
}

function applyStreamed(
  record: SessionRecord,
  push: SessionEventPush,
  now: () => number,
  { text, isFinal, isWhole, agentMeta, ...fields }: TextChange,
): SessionRecord {
  const { persistId } = push
  // Without an id there is no message to put the text into, and an unfollowed record keeps no
  // messages.
  if (!persistId || !record.isFollowed) return record
  const message = findMessage(record.state.messages, persistId)
  // Where no pieces are known, as after the end of a turn, the row's content is the start. With
  // "Hello" there, a piece "lo" at offset 3 ends at 5 and adds nothing.
  const known = record.texts.get(persistId) ?? beginText(message?.content ?? '')
  const replaces = isFinal || isWhole
  // A replacing event without text leaves what has streamed so far, so an empty final piece closes
  // the message and doesn't blank it.
  const next = replaces ? (text ? beginText(text) : known) : addPiece(known, { text, offset: push.textOffset })
  // Known already: sent again, or the row was faster.
  const isKnown = replaces ? message?.isStreaming === false && next.text === message.content : next === known
  // Without a message the change goes through even if the text is empty, so that the row appears.
  if (message && isKnown) return record
  // Order matters: defaults for a new row, then the row as it is, then what this event says. The
  // creation time of an existing row thus survives, and its meta is merged key by key.
  return putText(record, next, {
    ...newMessage(push, persistId, now),
    ...message,
    ...fields,
    ...(agentMeta && { agentMeta: { ...message?.agentMeta, ...agentMeta } }),
    content: next.text,
    isStreaming: !isFinal,
  })
}

function putText(record: SessionRecord, text: StreamedText, message: SessionMessage): SessionRecord {
  const { state } = record
  const { clientId } = message
  // Only the shown content loses the citation marks. The text in the map stays as received,
  // because the offsets of later pieces count in it.
  const content = message.role === 'assistant' ? stripInternalWebCitations(message.content) : message.content
  return {
    ...record,
    texts: new Map(record.texts).set(clientId, text),
    state: {
      ...state,
      messages: putMessage(state.messages, { ...message, content }),
      streamingClientId: message.isStreaming
        ? clientId
        : state.streamingClientId === clientId
          ? null
          : state.streamingClientId,
    },
  }
}

/** A message that comes in one piece, as its row will say it. */
function putRow(
  record: SessionRecord,
  push: SessionEventPush,
  now: () => number,
  row: Pick<SessionMessage, 'role' | 'content'>,
): SessionRecord {
  const { persistId } = push
  if (!persistId || !record.isFollowed) return record
  const message = findMessage(record.state.messages, persistId)
  // An event that is sent again, or whose row came first with the same content, changes nothing.
  if (message?.content === row.content) return record
  const messages = putMessage(record.state.messages, { ...newMessage(push, persistId, now), ...message, ...row })
  return withState(record, { messages })
}

/**
 * What a row starts with when its event comes before it is stored. The callers spread the known
 * message and their own content over it, so the empty content is a placeholder. Its time is that
 * of the push, or the page's clock where the push has none.
 */
function newMessage(push: SessionEventPush, clientId: string, now: () => number): Omit<SessionMessage, 'role'> {
  const { event, createdAt = new Date(now()).toISOString() } = push
  const toolUseId = toolUseIdOf(event)
  const parentToolUseId = event.agentMeta && parentToolUseIdOf(event.agentMeta)
  const isError = event.type === 'tool_result_full' && event.data.isError
  const agentMeta = isError ? { ...event.agentMeta, isError } : event.agentMeta
  return {
    clientId,
    content: '',
    createdAt,
    ...(toolUseId && { toolUseId }),
    ...(parentToolUseId && { parentToolUseId }),
    ...(agentMeta && { agentMeta }),
  }
}

function toolUseIdOf({ type, data }: SessionEventPush['event']): string | undefined {
  if (type === 'tool_use' || type === 'tool_result_full' || type === 'image') return data.toolUseId
  // A result may answer several calls; the row is tied to the first.
  return type === 'tool_result' ? data.toolUseIds[0] : undefined
}

function applyStatus(record: SessionRecord, data: AgentStatusData, now: () => number): SessionRecord {
  const { status } = record.state
  const label = data.status.trim()
  // The defaults fail the check below, so both numbers are taken together or not at all: 0 tokens
  // of a window of 200000 count, tokens without a window don't.
  const { contextTokens = -1, contextWindow = 0 } = data
  const said = {
    // The end of the turn ends it, not this text.
    label: !label || (label === 'Done' && status.isRunning) ? status.label : label,
    outputTokens: data.outputTokens ?? status.outputTokens,
    tokenSpeed: data.tokenSpeed ?? status.tokenSpeed,
    ...(contextWindow > 0 && contextTokens >= 0 && { contextTokens, contextWindow }),
  }
  const next = isIn(status, said) ? record : withState(record, { status: { ...status, ...said } })
  // A status can begin a turn but not end it; that is left to the terminal event. While a turn
  // runs, further statuses leave its start time alone.
  if (!data.isRunning || record.turn.isRunning) return next
  return withTurn({ ...next, turn: { isRunning: true, startedAtMs: now() } })
}

/**
 * Also ends the work of a subagent, when its task no longer runs. Counting the end lets an answer
 * that was asked for earlier be told apart as old.
 */
export function endTurn(record: SessionRecord): SessionRecord {
  const { state } = record
  // The list is kept as it is when nothing streams, so that what compares it by identity sees no
  // change.
  const messages = state.messages.some((message) => message.isStreaming)
    ? state.messages.map((message) => (message.isStreaming ? { ...message, isStreaming: false } : message))
    : state.messages
  return withTurn({
    ...record,
    turn: { isRunning: false, startedAtMs: null },
    endedTurns: record.endedTurns + 1,
    texts: new Map(),
    state: {
      ...state,
      messages,
      streamingClientId: null,
      status: { ...state.status, startedAtMs: null, tokenSpeed: 0 },
    },
  })
}
