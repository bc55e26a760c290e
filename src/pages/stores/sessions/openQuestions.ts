/*
 * Pure functions that change the open questions of a session record and the drafts of their
 * answers. Opening, closing and replacing all end in `withQuestions`, which counts the push and
 * drops the drafts of questions that are no longer open. `draftAnswer` goes past it, so writing an
 * answer does not count as a push.
 */
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { type SessionRecord, withState } from './record'
import type { AnswerDraft } from './types'

/** Agents ask in parallel: every question stays open until it is answered or taken back. */
export function openQuestion(record: SessionRecord, request: InteractionRequest): SessionRecord {
  const { interactions } = record.state
  // A request whose id is already open changes nothing: the first one stays, and the same array
  // tells `withQuestions` so.
  const isOpen = interactions.some(({ requestId }) => requestId === request.requestId)
  return withQuestions(record, isOpen ? interactions : [...interactions, request])
}

export function closeQuestion(record: SessionRecord, requestId: string): SessionRecord {
  const { interactions } = record.state
  const open = interactions.filter((request) => request.requestId !== requestId)
  return withQuestions(record, open.length === interactions.length ? interactions : open)
}

/** All open questions as the host lists them. */
export function replaceQuestions(record: SessionRecord, requests: readonly InteractionRequest[]): SessionRecord {
  // An empty list on top of an empty one keeps the old array, so the state keeps its identity.
  return withQuestions(
    record,
    requests.length || record.state.interactions.length ? requests : record.state.interactions,
  )
}

export function draftAnswer(record: SessionRecord, requestId: string, patch: AnswerDraft): SessionRecord {
  const { interactions, answerDrafts } = record.state
  // A draft that comes after its question was closed is dropped, or it would stand there without a
  // question.
  if (!interactions.some((request) => request.requestId === requestId)) return record
  // Fields of the patch win, and those it leaves out keep their earlier value.
  const draft = { ...answerDrafts[requestId], ...patch }
  return withState(record, { answerDrafts: { ...answerDrafts, [requestId]: draft } })
}

function withQuestions(record: SessionRecord, interactions: readonly InteractionRequest[]): SessionRecord {
  // The count rises even when the questions stay the same.
  const next = { ...record, questionPushes: record.questionPushes + 1 }
  const { state } = record
  if (interactions === state.interactions) return next
  const open = new Set(interactions.map(({ requestId }) => requestId))
  const drafts = Object.entries(state.answerDrafts).filter(([requestId]) => open.has(requestId))
  return withState(next, { interactions, answerDrafts: Object.fromEntries(drafts) })
}
