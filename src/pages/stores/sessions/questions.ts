/*
 * Pure functions that change the open questions of a session record. Each works out the next list
 * and hands it to `withQuestions`, which counts the push and replaces the state only when the
 * array is a new one.
 */
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { SessionRecord } from './record'

/** Agents ask in parallel: every question stays open until it is answered or taken back. */
export function openQuestion(record: SessionRecord, request: InteractionRequest): SessionRecord {
  const { interactions } = record.state
  const isOpen = interactions.some(({ requestId }) => requestId === request.requestId)
  return withQuestions(record, isOpen ? interactions : [...interactions, request])
}

export function closeQuestion(record: SessionRecord, requestId: string): SessionRecord {
  const { interactions } = record.state
  const open = interactions.filter((request) => request.requestId !== requestId)
  // Filtering always makes a new array, so an unknown id has to hand back the old one to leave the
  // state as it is.
  return withQuestions(record, open.length === interactions.length ? interactions : open)
}

/** All open questions as the host lists them. */
export function replaceQuestions(record: SessionRecord, requests: readonly InteractionRequest[]): SessionRecord {
  // Any list with requests in it replaces the old one, even if it holds the same questions.
  return withQuestions(
    record,
    requests.length || record.state.interactions.length ? requests : record.state.interactions,
  )
}

function withQuestions(record: SessionRecord, interactions: readonly InteractionRequest[]): SessionRecord {
  const { state } = record
  return {
    ...record,
    questionPushes: record.questionPushes + 1,
    state: interactions === state.interactions ? state : { ...state, interactions },
  }
}
