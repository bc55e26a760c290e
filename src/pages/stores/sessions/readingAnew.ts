import { placeInputs } from './inputs'
import type { SessionRecord } from './record'

/** With what only this page knows, such as the words of an input that has just left the queue. All else is read. */
export function beginAnew(empty: SessionRecord, shown: SessionRecord): SessionRecord {
  const { sends, underway, projection } = shown
  const { interactions, answerDrafts, lastSentId, excerpt } = shown.state
  const state = { ...empty.state, interactions, answerDrafts, lastSentId, excerpt }
  return { ...empty, sends, underway, projection, state }
}

/** What was read in the place of what is shown. The reader may be further up: where both meet, that stays. */
export function takeOver(shown: SessionRecord, read: SessionRecord): SessionRecord {
  const { messages, hasMoreMessages } = shown.state
  const first = read.state.messages.find(({ id }) => id !== undefined)
  const place = first ? messages.findIndex(({ clientId }) => clientId === first.clientId) : -1
  const ids = new Set(read.state.messages.map(({ clientId }) => clientId))
  const earlier = shown.isSeenOnly
    ? []
    : messages.slice(0, Math.max(place, 0)).filter(({ clientId }) => !ids.has(clientId))
  const above = earlier.length ? { messages: [...earlier, ...read.state.messages], hasMoreMessages } : {}
  return placeInputs({
    ...read,
    // An answer that was asked for before is old.
    endedTurns: shown.endedTurns + 1,
    questionPushes: shown.questionPushes + 1,
    state: { ...read.state, ...above, ...(!read.isFollowed && { ...pickHistory(shown), row: shown.state.row }) },
  })
}

function pickHistory({ state }: SessionRecord) {
  const { messages, hasMoreMessages, historyLoaded } = state
  return { messages, hasMoreMessages, historyLoaded }
}
