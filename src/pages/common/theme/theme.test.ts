/*
 * Checks that the default colours of both types have enough contrast, that the registry refuses a
 * second registration, and that appearance settings are limited and scaled. The window is stubbed
 * before the dynamic import because the appearance module creates its preference while it loads.
 */
import { contrast, parseColor, type Rgb } from '@marnu/maker-shared/colors'
import { TEXT_SURFACES, TEXTS_ON_GROUNDS } from '@marnu/maker-shared/themeColors'
import { expect, test, vi } from 'vitest'
import { appColors } from './appColors'
import type { ThemeType } from './colorRegistry'

vi.stubGlobal('window', { addEventListener: () => {} })
const { fontVariables, normalizeAppearanceSettings } = await import('./appearance')

test.each<ThemeType>(['light', 'dark'])('every text of the %s theme can be read where it stands', (type) => {
  // A colour that can't be parsed counts as black.
  const color = (id: string): Rgb => parseColor(appColors.resolveDefault(id, type) ?? '') ?? { r: 0, g: 0, b: 0 }
  // Collects the pairs that fall short by name, so one failure lists them all.
  const faint = TEXTS_ON_GROUNDS.flatMap(([text, grounds]) =>
    grounds.filter((ground) => contrast(color(text), color(ground)) < 4.5).map((ground) => `${text} on ${ground}`),
  )
  expect(faint).toEqual([])
  for (const surface of TEXT_SURFACES) expect(contrast(color('focus-ring'), color(surface))).toBeGreaterThan(3)
})

test('a token is registered once', () => {
  // The token is there since the registry was filled on import. The error comes before anything is
  // stored, so the shared registry stays unchanged.
  expect(() => appColors.registerColor('accent', {}, '')).toThrow("Color 'accent' is already registered.")
})

test('stored appearance is brought into range field by field', () => {
  // An array is no settings object, so this gives the plain defaults.
  const standard = normalizeAppearanceSettings([])
  expect(
    normalizeAppearanceSettings({ uiSize: 99, codeSize: '12', uiFamily: ' In"ter; ', wallpaperBlur: Number.NaN }),
  ).toEqual({
    ...standard,
    uiSize: 20,
    uiFamily: 'Inter',
  })
})

test('text sizes follow the interface size', () => {
  // 26 is twice the base of 13, so 13 becomes 26 and 16 becomes 32. It may exceed the limit of 20
  // because limits belong to the normalizing, not to this step.
  const large = fontVariables({ ...normalizeAppearanceSettings(null), uiSize: 26, uiFamily: 'Inter' })
  expect(large).toMatchObject({
    '--text-base': '26px',
    '--text-xs-line-height': '32px',
    '--app-font-ui': '"Inter", var(--app-font-ui-default)',
    '--app-font-code': null,
  })
})
