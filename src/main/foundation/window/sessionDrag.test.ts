import { expect, test } from 'vitest'
import { resolveWindowBoundsNearPoint } from './sessionDrag'

test('a dropped window stays whole on its screen', () => {
  const workArea = { x: 100, y: 0, width: 1000, height: 700 }
  const size = { width: 400, height: 300 }
  const place = (x: number, y: number, wanted = size) => resolveWindowBoundsNearPoint({ x, y }, wanted, workArea)
  expect(place(1090, 690)).toEqual({ x: 700, y: 400, ...size })
  expect(place(0, -50)).toEqual({ x: 100, y: 0, ...size })
  expect(place(500, 300, { width: 5000, height: 0.2 })).toEqual({ x: 100, y: 280, width: 1000, height: 1 })
})
