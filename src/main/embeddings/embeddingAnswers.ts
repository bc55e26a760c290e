/*
 * Turns the service's untyped answer into vectors of numbers, or throws an EmbeddingError. Both
 * shapes of answer go the same way: entries are put in order by their index, which also settles
 * that none is missing or double, and then each coordinate is checked. The length of the vectors
 * is a separate check to be made afterwards, as parsing accepts any length, even 0.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { EmbeddingError } from './embeddingErrors'

type Vector = readonly number[]

/**
 * Where a type must be narrowed, write "return fail(...)": TypeScript doesn't end the flow at a
 * bare call of a const that has no type annotation of its own.
 */
const fail = (message: string): never => {
  throw new EmbeddingError(`contextualized response: ${message}`, 'SERVER_ERROR')
}

/** The vectors of each document's chunks. They come in a group for each document, or in one list. */
export function parseGroupedEmbeddings(
  answer: unknown,
  chunkCounts: readonly number[],
): readonly (readonly Vector[])[] {
  const entries = isRecord(answer) && Array.isArray(answer.data) ? answer.data : []
  // The first entry alone decides the shape. A later one without a list then counts as a document
  // with no chunks.
  if (isRecord(entries[0]) && Array.isArray(entries[0].data)) {
    return orderedByIndex(entries, chunkCounts.length, 'document').map((group, document) => {
      const chunks = isRecord(group) && Array.isArray(group.data) ? group.data : []
      const ordered = orderedByIndex(chunks, chunkCounts[document] ?? 0, `document ${document} chunk`)
      return ordered.map((entry, chunk) => vectorOf(entry, `document ${document} chunk ${chunk} embedding`))
    })
  }
  // An empty list passes here and is refused for its count below, unless no vector is expected.
  if (!entries.every((entry) => isRecord(entry) && Array.isArray(entry.embedding))) {
    fail('unrecognized data shape (neither flat embeddings nor per-document groups)')
  }
  const total = chunkCounts.reduce((sum, count) => sum + count, 0)
  const vectors = orderedByIndex(entries, total, 'embedding').map((entry, at) => vectorOf(entry, `embedding ${at}`))
  let start = 0
  // With counts [1, 2] the slices run from 0 to 1 and from 1 to 3.
  return chunkCounts.map((count) => {
    start += count
    return vectors.slice(start - count, start)
  })
}

/**
 * The count is right, each index is in range and none comes twice, so every place is taken and the
 * lookup at the end can't miss.
 */
function orderedByIndex(entries: readonly unknown[], expected: number, label: string): readonly unknown[] {
  if (entries.length !== expected) fail(`got ${entries.length} ${label} entries, expected ${expected}`)
  const ordered = new Map<number, unknown>()
  for (const [position, entry] of entries.entries()) {
    const index = isRecord(entry) && entry.index !== undefined ? entry.index : position
    if (typeof index !== 'number' || !Number.isInteger(index) || index < 0 || index >= expected) {
      return fail(`${label} index ${index} out of range (expected 0..${expected - 1})`)
    }
    if (ordered.has(index)) fail(`duplicate ${label} index ${index}`)
    ordered.set(index, entry)
  }
  return entries.map((_, index) => ordered.get(index))
}

function vectorOf(entry: unknown, label: string): Vector {
  const vector = isRecord(entry) ? entry.embedding : undefined
  if (!Array.isArray(vector)) return fail(`${label} is not an array (got ${typeof vector})`)
  for (const [at, value] of vector.entries()) {
    // Number.isFinite converts nothing, so '1' and null fail just as NaN does.
    if (Number.isFinite(value)) continue
    fail(`${label} coordinate ${at} is not a finite number (got ${typeof value === 'number' ? value : typeof value})`)
  }
  return vector
}

/** A model that answers with another length than the table takes can't be used at all. */
export function assertBatchDimensions(vectors: readonly Vector[], model: string, dimensions: number): void {
  const first = vectors[0]?.length
  for (const [at, { length }] of vectors.entries()) {
    const position = `embedding ${at}`
    if (length === 0)
      throw new EmbeddingError(`model '${model}' returned an empty embedding at ${position}`, 'SERVER_ERROR')
    if (length !== first) {
      const lengths = `${first} then ${length}`
      const message = `model '${model}' returned mixed vector lengths (${lengths}) at ${position} (requested dimensions=${dimensions})`
      throw new EmbeddingError(message, 'SERVER_ERROR')
    }
  }
  // All lengths agree by now, so INVALID_MODEL means a consistent answer of the wrong length.
  // Without vectors there is nothing to compare.
  if (first === undefined || first === dimensions) return
  const message = `requested dimensions=${dimensions} but model '${model}' returned ${first} at embedding 0`
  throw new EmbeddingError(message, 'INVALID_MODEL')
}
