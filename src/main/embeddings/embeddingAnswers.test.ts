/*
 * Feeds the parser answers in both shapes and the length check ready-made vectors, with no request
 * sent. Vectors of one or two numbers are enough, because parsing compares no lengths.
 */
import { expect, test } from 'vitest'
import { assertBatchDimensions, parseGroupedEmbeddings } from './embeddingAnswers'

const entry = (index: number | undefined, ...embedding: unknown[]) => ({ index, embedding })

test('vectors find their documents, in whatever form and order they come', () => {
  const groups = [
    { index: 1, data: [entry(1, 4), entry(0, 3)] },
    { index: 0, data: [entry(undefined, 1)] },
  ]
  // The counts [1, 2] mean one chunk for document 0 and two for document 1. The entry without an
  // index takes its position, 0.
  expect(parseGroupedEmbeddings({ data: groups }, [1, 2])).toEqual([[[1]], [[3], [4]]])
  const flat = [entry(2, 3), entry(0, 1), entry(1, 2)]
  expect(parseGroupedEmbeddings({ data: flat }, [1, 2])).toEqual([[[1]], [[2], [3]]])
})

// Two documents with one chunk each are expected. An empty list has no wrong shape, so it fails at
// the count.
test.each([
  [[{}], 'contextualized response: unrecognized data shape'],
  [[], 'got 0 embedding entries, expected 2'],
  [[entry(0, 1), entry(2, 1)], 'embedding index 2 out of range (expected 0..1)'],
  [[entry(0, 1), entry(0, 1)], 'duplicate embedding index 0'],
  [[entry(0, 1), entry(1, 'x')], 'embedding 1 coordinate 0 is not a finite number (got string)'],
  [[entry(0, Number.NaN), entry(1, 1)], 'embedding 0 coordinate 0 is not a finite number (got NaN)'],
  [[{ index: 0, data: [entry(0, 1)] }], 'got 1 document entries, expected 2'],
])('the answer %j is refused', (data, message) => {
  expect(() => parseGroupedEmbeddings({ data }, [1, 1])).toThrow(message)
})

// Two dimensions are requested. In the last case the lengths agree, so only the comparison with
// the request fails.
test.each([
  [[[1], []], 'SERVER_ERROR', "model 'm' returned an empty embedding at embedding 1"],
  [[[1, 2], [1]], 'SERVER_ERROR', "model 'm' returned mixed vector lengths (2 then 1) at embedding 1"],
  [[[1], [1]], 'INVALID_MODEL', "requested dimensions=2 but model 'm' returned 1 at embedding 0"],
])('vectors of the wrong length %j are refused', (vectors, code, message) => {
  expect(() => assertBatchDimensions(vectors, 'm', 2)).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(message) }),
  )
})
