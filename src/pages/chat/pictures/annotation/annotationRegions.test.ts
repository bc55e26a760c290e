/*
 * Checks the boxes that annotationRegions makes of strokes. They are compared as [x0, y0, x1, y1]
 * and in order, so the sorting counts too.
 */
import { expect, test } from 'vitest'
import { annotationRegions } from './annotationRegions'

const line = (...points: readonly (readonly [number, number])[]) => ({ points: points.map(([x, y]) => ({ x, y })) })

// In the second row, -1 and 2 are clamped to 0 and 1, and 0.12345 is rounded to 0.123.
test.each([
  ['a tap', [line([0.5, 0.5])], [[0.5, 0.5, 0.5, 0.5]]],
  ['a line that leaves the picture', [line([-1, 0.12345], [0.2, 2])], [[0, 0.123, 0.2, 1]]],
  ['no place at all', [line([Number.NaN, 0.5]), line()], []],
  [
    'lines that are joined by the last one only, and one apart',
    [line([0.9, 0.1]), line([0.1, 0.5], [0.2, 0.6]), line([0.4, 0.5], [0.5, 0.6]), line([0.2, 0.55], [0.4, 0.55])],
    [
      [0.9, 0.1, 0.9, 0.1],
      [0.1, 0.5, 0.5, 0.6],
    ],
  ],
])('%s', (_, strokes, regions) => {
  expect(annotationRegions(strokes).map(({ x0, y0, x1, y1 }) => [x0, y0, x1, y1])).toEqual(regions)
})
