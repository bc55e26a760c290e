/*
 * Checks that colour functions and hexadecimal text become red, green and blue from 0 to 255, and
 * that text a parser can't read gives undefined.
 */
import { expect, test } from 'vitest'
import { parseColor, parseFunctionalColor, type Rgb } from './colors'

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
  // Channels may be fractions, as 25% lightness gives 127.5, so they are compared with a
  // tolerance.
  if (!expected) expect(color).toBeUndefined()
  else for (const channel of ['r', 'g', 'b'] as const) expect(color?.[channel]).toBeCloseTo(expected[channel], 5)
})

test('reads hexadecimal colours, short, long and with alpha', () => {
  for (const text of ['#f80', '#ff8800', '#f80c', '#ff8800cc'])
    expect(parseColor(text)).toEqual({ r: 255, g: 136, b: 0 })
  // Five digits match the pattern but not the list of lengths.
  expect(parseColor('#ff880')).toBeUndefined()
})
