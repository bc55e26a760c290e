/*
 * Checks the rules for the user's key bindings: which combos macOS reserves, what survives of
 * stored bindings, when defaults give way, and why a wish is refused. Platform and overrides are
 * passed in with each call, so the cases share no state and run the same on any machine.
 */
import { expect, test } from 'vitest'
import {
  findAppShortcutConflict,
  getEffectiveAppShortcuts,
  isMacReservedShortcut,
  judgeAppShortcutBinding,
  normalizeAppShortcutOverrides,
  type ShortcutCombo,
} from './appShortcuts'

/** "meta+shift+KeyZ" as a combo. */
function combo(text: string): ShortcutCombo {
  const parts = text.split('+')
  // The last part is always the code, so only the parts before it count as held: "KeyA" alone
  // holds nothing.
  const held = (name: string) => parts.slice(0, -1).includes(name)
  const code = parts.at(-1) ?? ''
  return { code, meta: held('meta'), ctrl: held('ctrl'), alt: held('alt'), shift: held('shift') }
}

test('macOS keeps exactly its own combos', () => {
  for (const reserved of ['meta+shift+KeyZ', 'meta+Digit0', 'meta+alt+KeyH', 'meta+ctrl+KeyF']) {
    expect(isMacReservedShortcut(combo(reserved)), reserved).toBe(true)
  }
  // Modifiers must match exactly: Shift added to the reserved meta+alt+KeyH makes it free.
  for (const free of ['meta+shift+KeyH', 'meta+alt+shift+KeyH', 'ctrl+KeyA', 'KeyA']) {
    expect(isMacReservedShortcut(combo(free)), free).toBe(false)
  }
})

test('stored bindings lose what the table does not allow', () => {
  // Missing flags become false and null stays as an unbinding; an unknown key, a fixed shortcut or
  // an unknown id is dropped.
  const stored = {
    'new-maker': { code: 'KeyJ', ctrl: true },
    'toggle-sidebar': null,
    'search-conversations': combo('ctrl+Comma'), // taken by a shortcut that can't move
    'find-in-page': { code: 'Nonsense', ctrl: true },
    'open-settings': combo('ctrl+KeyP'),
    'no-such-shortcut': combo('ctrl+KeyP'),
  }
  expect(normalizeAppShortcutOverrides(stored, 'linux')).toEqual({
    'new-maker': combo('ctrl+KeyJ'),
    'toggle-sidebar': null,
  })
  expect(normalizeAppShortcutOverrides([], 'linux')).toEqual({})
})

test('a default gives way to the user only where both act', () => {
  const search = { 'new-maker': combo('ctrl+KeyK') }
  // No conflict, because the search default yields; the next line shows that it then loses its
  // only combo.
  expect(findAppShortcutConflict('new-maker', combo('ctrl+KeyK'), {}, 'linux')).toBeUndefined()
  expect(getEffectiveAppShortcuts(search, 'linux')['search-conversations']).toEqual([])

  // The right sidebar and the chat don't overlap, so both may hold ctrl+KeyF.
  const elsewhere = { 'close-right-tab': combo('ctrl+KeyF') }
  expect(getEffectiveAppShortcuts(elsewhere, 'linux')['find-in-page']).toEqual([combo('ctrl+KeyF')])

  // Extra reserved combos take away only defaults that yield, so new-maker keeps ctrl+KeyN.
  const reserved = getEffectiveAppShortcuts({}, 'linux', [combo('ctrl+KeyK'), combo('ctrl+KeyN')])
  expect(reserved['search-conversations']).toEqual([])
  expect(reserved['new-maker']).toEqual([combo('ctrl+KeyN')])
  expect(getEffectiveAppShortcuts({ 'new-maker': null }, 'darwin')['new-maker']).toEqual([])
})

test('a binding is refused for the first reason that applies', () => {
  const overrides = { 'toggle-sidebar': combo('ctrl+KeyY') }
  // The last case conflicts although toggle-sidebar yields by default: once the user has bound it,
  // it holds its combo.
  const cases = [
    ['nothing', combo('ctrl+KeyP'), 'linux', 'unknown-id'],
    ['open-settings', combo('ctrl+KeyP'), 'linux', 'not-rebindable'],
    ['new-maker', { code: 'ShiftLeft' }, 'linux', 'invalid-combo'],
    ['new-maker', combo('shift+KeyP'), 'linux', 'not-bindable'],
    ['new-maker', combo('Escape'), 'linux', 'not-bindable'],
    ['new-maker', combo('meta+KeyQ'), 'darwin', 'system-reserved'],
    ['new-maker', combo('meta+Insert'), 'darwin', 'menu-inexpressible'],
    ['new-maker', combo('ctrl+KeyY'), 'linux', 'conflict'],
  ] as const
  for (const [id, wanted, platform, rejection] of cases) {
    expect(judgeAppShortcutBinding(id, wanted, overrides, platform), rejection).toEqual({ rejection })
  }
  for (const accepted of ['F24', 'shift+Delete', 'alt+KeyP']) {
    expect(judgeAppShortcutBinding('new-maker', combo(accepted), overrides, 'linux')).toEqual({
      combo: combo(accepted),
    })
  }
})
