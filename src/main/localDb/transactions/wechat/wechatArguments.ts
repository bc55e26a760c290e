/*
 * Turns untyped transaction arguments into typed objects. The readers lean on the shared `expect…`
 * helpers, which get a path such as "outbox.2.clientId", so that a refusal names the exact field.
 * `readOutbox` also checks its chunks against each other and puts them in order.
 */
import { MAX_OUTBOX_CHUNKS } from '../../limits'
import { type Args, asRecord, expectArray, expectEnum, expectId, expectString, refuse } from '../transactionArguments'

export const MAX_CURSOR_CHARS = 65_536
const MAX_CHUNK_CHARS = 16_384
const MAX_CHUNK_MEDIA_CHARS = 262_144

export const OUTBOX_KINDS = ['final', 'error', 'interrupted', 'overload', 'notice'] as const

/** A part of an answer, sent as one message. */
export interface OutboxChunk {
  readonly id: string
  /** The service gets it with each try. */
  readonly clientId: string
  readonly kind: (typeof OUTBOX_KINDS)[number]
  readonly chunkIndex: number
  readonly text: string
  /** JSON list of { absPath, clientId }. */
  readonly mediaJson?: string
}

/** What an answer to a message needs, encrypted. */
export interface StoredContext {
  readonly nonce: string
  readonly ciphertext: string
  readonly tag: string
}

export interface TaskName {
  readonly bindingEpoch: string
  readonly taskId: string
}

export const readTaskName = (given: Args): TaskName => ({
  bindingEpoch: expectId(given.bindingEpoch, 'bindingEpoch'),
  taskId: expectId(given.taskId, 'taskId'),
})

/**
 * The minimum itself passes: by default 0 is accepted and -1 is refused. NaN, Infinity, fractions
 * such as 1.5 and whole numbers above 2^53 - 1 are refused too, and a string such as "3" is not
 * converted.
 */
export function expectInteger(value: unknown, path: string, minimum = 0): number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= minimum
    ? value
    : refuse(`${path} must be a whole number of at least ${minimum}`)
}

/** Such as "BINDING_CLOSED": never words, which could tell what somebody wrote. */
export function expectMachineCode(value: unknown, path: string): string {
  const code = expectString(value, path, 128)
  // The pattern is tied to both ends, so a single space or line break anywhere is enough for a
  // refusal, as is an empty string.
  return /^[\w.:-]+$/.test(code) ? code : refuse(`${path} must be a code`)
}

export function readContext(value: unknown, path: string): StoredContext {
  const { nonce, ciphertext, tag } = asRecord(value, path)
  return {
    nonce: expectId(nonce, `${path}.nonce`),
    ciphertext: expectId(ciphertext, `${path}.ciphertext`),
    tag: expectId(tag, `${path}.tag`),
  }
}

/** At least one, in the order in which they are sent. */
export function readOutbox(value: unknown, label = 'outbox'): readonly Required<OutboxChunk>[] {
  const chunks = expectArray(value, label, MAX_OUTBOX_CHUNKS).map((item, index) =>
    readChunk(asRecord(item, `${label}.${index}`), `${label}.${index}`),
  )
  if (!chunks.length) refuse(`${label} must contain at least one chunk`)
  // Indexes 0, 1, 1 make a set of 2 for 3 chunks and are refused. Gaps are allowed: 0, 2 passes.
  if (new Set(chunks.map(({ chunkIndex }) => chunkIndex)).size < chunks.length) {
    refuse(`${label} contains duplicate chunkIndex`)
  }
  // Sorts the new array that `map` made, so the caller's own list keeps its order.
  return chunks.sort((a, b) => a.chunkIndex - b.chunkIndex)
}

/**
 * A mediaJson that is missing or null becomes an empty list, which is why `readOutbox` can promise
 * `Required` chunks. The JSON itself isn't parsed here.
 */
const readChunk = (given: Args, path: string) => ({
  id: expectId(given.id, `${path}.id`),
  clientId: expectId(given.clientId, `${path}.clientId`),
  kind: expectEnum(given.kind, OUTBOX_KINDS, `${path}.kind`),
  chunkIndex: expectInteger(given.chunkIndex, `${path}.chunkIndex`),
  text: expectString(given.text, `${path}.text`, MAX_CHUNK_CHARS),
  mediaJson: expectString(given.mediaJson ?? '[]', `${path}.mediaJson`, MAX_CHUNK_MEDIA_CHARS),
})
