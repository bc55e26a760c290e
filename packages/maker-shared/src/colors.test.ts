import { expect, test } from 'vitest'
import { contrast, parseColor, parseFunctionalColor, type Rgb } from './colors'
import { deriveUncheckedSwitchColor } from './switchColors'

const white = { r: 255, g: 255, b: 255 }
const black = { r: 0, g: 0, b: 0 }

test.each<[string, Rgb | undefined]>([
  ['rgb(100%, 0%, 0%)', { r: 255, g: 0, b: 0 }],
  [' RGBA(0 0 0 / .5) ', black],
  ['hsl(120, 100%, 25%)', { r: 0, g: 127.5, b: 0 }],
  ['hsl(-0.5turn 100% 50%)', { r: 0, g: 255, b: 255 }],
  ['rgb(1, 2)', undefined],
  ['rgb(1, 2, x)', undefined],
  ['lab(50 1 1)', undefined],
  ['#fff', undefined],
])('reads the colour function %s', (text, expected) => {
  const color = parseFunctionalColor(text)
  if (!expected) expect(color).toBeUndefined()
  else for (const channel of ['r', 'g', 'b'] as const) expect(color?.[channel]).toBeCloseTo(expected[channel], 5)
})

test('reads hexadecimal colours, short, long and with alpha', () => {
  for (const text of ['#f80', '#ff8800', '#f80c', '#ff8800cc'])
    expect(parseColor(text)).toEqual({ r: 255, g: 136, b: 0 })
  expect(parseColor('#ff880')).toBeUndefined()
})

test('an unchecked switch stands out from every background and stays near its colour', () => {
  const grey = { r: 91, g: 91, b: 102 }
  expect(deriveUncheckedSwitchColor(grey, [white])).toBe(grey)

  const pale = { r: 200, g: 200, b: 210 }
  const darker = deriveUncheckedSwitchColor(pale, [white, { r: 246, g: 246, b: 247 }])
  expect(contrast(darker, { r: 246, g: 246, b: 247 })).toBeGreaterThanOrEqual(3.2)
  expect(darker.r).toBeGreaterThan(100)

  expect(() => deriveUncheckedSwitchColor(grey, [white, { r: 118, g: 118, b: 118 }, black])).toThrow('3.2:1')
})
