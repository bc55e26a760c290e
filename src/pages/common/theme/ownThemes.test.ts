/*
 * Checks that stored themes are sifted when the page begins, and that a new list from the host
 * updates, keeps or drops the chosen one. The globals are set in a hoisted block and the module is
 * imported after it, so that they are in place while it loads.
 */
import type { LocalThemeList } from '@marnu/maker-shared/channels'
import { beforeEach, expect, test, vi } from 'vitest'

const host = vi.hoisted(() => {
  const stored = new Map<string, string>()
  // Only `accent` may survive: `danger` holds no colour, and `no-color` is no registered token.
  const broken = {
    id: 'a',
    name: 'A',
    colors: { accent: '#123456', danger: 'url(http://x.test)', 'no-color': '#123456' },
  }
  // The stored theme has no type of its own, so it gets the one of its slot. The text under
  // `light` is no record and leaves that slot empty.
  stored.set('marnu.ownThemes', JSON.stringify({ dark: broken, light: 'none' }))
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  }
  const list = vi.fn<() => Promise<LocalThemeList>>()
  const hostBridge = { logToMain: () => {}, localThemes: { list } }
  Object.assign(globalThis, { window: { addEventListener: () => {}, hostBridge }, localStorage })
  return { list }
})
const { ownThemes, readLocalThemes } = await import('./ownThemes')

const night = { id: 'a', name: 'A', type: 'dark', colors: { accent: '#123456' } } as const
beforeEach(() => host.list.mockReset())

test('a page begins with the stored theme, and takes nothing from it but colours that it knows', () => {
  expect(ownThemes.getSnapshot()).toEqual({ dark: night })
})

const fault = { file: 'a.json', error: 'Unexpected end of JSON input' }

// The last two cases both have an empty list. The fault alone decides whether the choice stays or
// goes.
test.each([
  ['has the new colours of its file', [{ ...night, colors: { accent: '#654321' } }], [], '#654321'],
  ['stays while its file is broken', [], [fault], '#123456'],
  ['goes with its file', [], [], undefined],
])('the chosen theme %s', async (_, themes, diagnostics, accent) => {
  ownThemes.set({ dark: night })
  host.list.mockResolvedValue({ success: true, themes, diagnostics })
  await readLocalThemes()
  expect(ownThemes.getSnapshot().dark?.colors.accent).toBe(accent)
})
