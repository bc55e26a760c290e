// The commands of the app, with their names and keys, and the rules by which host and pages read the user's own bindings.
// What a command does stands in the view that answers to it, by `useCommand` or `useAppShortcut`.

import type { TextKey } from './texts'

export type ShortcutPlatform = 'darwin' | 'win32' | 'linux'

export interface ShortcutCombo {
  /** The physical key, such as "KeyA", "Digit0" or "Comma". */
  readonly code: string
  readonly meta: boolean
  readonly ctrl: boolean
  readonly alt: boolean
  readonly shift: boolean
}

/** The user's bindings by shortcut id; null means that the user unbound it. */
export type AppShortcutOverrides = { readonly [id: string]: ShortcutCombo | null }

/** "app" is everywhere and overlaps with every other scope. */
export type ShortcutScope = 'app' | 'chat' | 'right-sidebar'

export interface AppShortcutDefinition {
  readonly id: string
  /** What menus and settings call it. */
  readonly title: TextKey
  readonly scope: ShortcutScope
  readonly rebindable: boolean
  /** Its defaults give way to a combo that the user bound in an overlapping scope. */
  readonly yieldsToUserBindings: boolean
  readonly platforms: readonly ShortcutPlatform[]
  getDefaultCombos(platform: ShortcutPlatform): readonly ShortcutCombo[]
}

const everywhere: readonly ShortcutPlatform[] = ['darwin', 'win32', 'linux']

export const APP_SHORTCUT_DEFINITIONS = [
  define('new-maker', 'settings.shortcuts.names.newSession', 'app', 'KeyN'),
  define('open-settings', 'settings.shortcuts.names.openSettings', 'app', 'Comma', { rebindable: false }),
  define('search-conversations', 'sessionList.search', 'app', 'KeyK', { yieldsToUserBindings: true }),
  define('toggle-sidebar', 'settings.shortcuts.names.toggleSidebar', 'app', 'Backslash', {
    yieldsToUserBindings: true,
  }),
  define('toggle-right-sidebar', 'settings.shortcuts.names.toggleRightSidebar', 'app', 'Backslash', {
    shift: true,
    yieldsToUserBindings: true,
  }),
  define('find-in-page', 'find.label', 'chat', 'KeyF', { yieldsToUserBindings: true }),
  define('close-right-tab', 'rightSidebar.tabs.closeCommand', 'right-sidebar', 'KeyW', {
    shift: true,
    yieldsToUserBindings: true,
  }),
] as const satisfies readonly AppShortcutDefinition[]

export type AppShortcutId = (typeof APP_SHORTCUT_DEFINITIONS)[number]['id']

export const isAppShortcutId = (value: unknown): value is AppShortcutId =>
  APP_SHORTCUT_DEFINITIONS.some(({ id }) => id === value)

export type EffectiveAppShortcuts = { readonly [Id in AppShortcutId]?: readonly ShortcutCombo[] }

interface DefinitionOptions {
  readonly shift?: boolean
  readonly rebindable?: boolean
  readonly yieldsToUserBindings?: boolean
}

/** A shortcut on Command for macOS and on Control elsewhere. */
function define<const Id extends string>(
  id: Id,
  title: TextKey,
  scope: ShortcutScope,
  code: string,
  options: DefinitionOptions = {},
) {
  const { shift = false, rebindable = true, yieldsToUserBindings = false } = options
  return {
    id,
    title,
    scope,
    rebindable,
    yieldsToUserBindings,
    platforms: everywhere,
    getDefaultCombos: (platform: ShortcutPlatform): readonly ShortcutCombo[] => [
      { code, meta: platform === 'darwin', ctrl: platform !== 'darwin', alt: false, shift },
    ],
  }
}

/** The clean map of bindings from whatever was stored or pushed. */
export function normalizeAppShortcutOverrides(value: unknown, platform: ShortcutPlatform): AppShortcutOverrides {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {}
  const fixed = definitionsOn(platform).filter((definition) => !definition.rebindable)
  const fixedCombos = fixed.flatMap((definition) => definition.getDefaultCombos(platform))
  const clean: Record<string, ShortcutCombo | null> = {}
  for (const { id, rebindable } of definitionsOn(platform)) {
    const stored: unknown = Object.hasOwn(value, id) ? (value as Record<string, unknown>)[id] : undefined
    if (!rebindable || stored === undefined) continue
    const combo = stored === null ? null : normalizeShortcutCombo(stored)
    if (combo === undefined || (combo && includesCombo(fixedCombos, combo))) continue
    clean[id] = combo
  }
  return clean
}

/** Every shortcut of the platform with its combos; an empty list means that it is off. */
export function getEffectiveAppShortcuts(
  overrides: AppShortcutOverrides,
  platform: ShortcutPlatform,
  extraReserved: readonly ShortcutCombo[] = [],
): EffectiveAppShortcuts {
  const available = definitionsOn(platform)
  const userBindings = available.flatMap(({ id, scope }) => {
    const combo = overrides[id]
    return combo ? [{ scope, combo }] : []
  })
  const combosOf = (definition: AppShortcutDefinition): readonly ShortcutCombo[] => {
    const override = overrides[definition.id]
    if (override !== undefined) return override ? [override] : []
    const defaults = definition.getDefaultCombos(platform)
    if (!definition.yieldsToUserBindings) return defaults
    const rivals = userBindings.filter(({ scope }) => scopesOverlap(scope, definition.scope)).map(({ combo }) => combo)
    return defaults.filter((combo) => !includesCombo(rivals, combo) && !includesCombo(extraReserved, combo))
  }
  return Object.fromEntries(available.map((definition) => [definition.id, combosOf(definition)]))
}

/** The shortcut that already holds the combo where `id` acts, too. Null stands for keys that act everywhere. */
export function findAppShortcutConflict(
  id: string | null,
  combo: ShortcutCombo,
  overrides: AppShortcutOverrides,
  platform: ShortcutPlatform,
): AppShortcutId | undefined {
  const own =
    id === null ? { scope: 'app' as const } : definitionsOn(platform).find((definition) => definition.id === id)
  if (!own) return undefined
  const effective = getEffectiveAppShortcuts(overrides, platform)
  return definitionsOn(platform).find((other) => {
    if (other.id === id || !scopesOverlap(other.scope, own.scope)) return false
    if (other.yieldsToUserBindings && overrides[other.id] === undefined) return false
    return includesCombo(effective[other.id] ?? [], combo)
  })?.id
}

export type AppShortcutRejection =
  | 'unknown-id'
  | 'not-rebindable'
  | 'platform-unavailable'
  | 'invalid-combo'
  | 'not-bindable'
  | 'system-reserved'
  | 'menu-inexpressible'
  | 'conflict'

/** Judges a wish to bind a shortcut, or with null to unbind it. */
export function judgeAppShortcutBinding(
  id: string,
  wanted: unknown,
  overrides: AppShortcutOverrides,
  platform: ShortcutPlatform,
): { readonly combo: ShortcutCombo | null } | { readonly rejection: AppShortcutRejection } {
  const definition: AppShortcutDefinition | undefined = APP_SHORTCUT_DEFINITIONS.find((one) => one.id === id)
  if (!definition) return { rejection: 'unknown-id' }
  if (!definition.rebindable) return { rejection: 'not-rebindable' }
  if (!definition.platforms.includes(platform)) return { rejection: 'platform-unavailable' }
  if (wanted === null) return { combo: null }
  const combo = normalizeShortcutCombo(wanted)
  if (!combo) return { rejection: 'invalid-combo' }
  if (!isBindableCombo(combo)) return { rejection: 'not-bindable' }
  if (platform === 'darwin' && isMacReservedShortcut(combo)) return { rejection: 'system-reserved' }
  // Mac keyboards have no such key, and menus there can't name it.
  if (platform === 'darwin' && combo.code === 'Insert') return { rejection: 'menu-inexpressible' }
  if (findAppShortcutConflict(id, combo, overrides, platform)) return { rejection: 'conflict' }
  return { combo }
}

export function rejectionMessage(reason: AppShortcutRejection, id: string): string {
  const messages: Record<AppShortcutRejection, string> = {
    'unknown-id': `unknown app shortcut id: ${id}`,
    'not-rebindable': `app shortcut is not rebindable: ${id}`,
    'platform-unavailable': `app shortcut not available on this platform: ${id}`,
    'invalid-combo': 'invalid shortcut combo',
    'not-bindable': 'shortcut combo not bindable (bare keys limited to F1-F24 / Shift+non-printable)',
    'system-reserved': 'shortcut combo is reserved by the operating system',
    'menu-inexpressible': 'shortcut combo cannot be expressed as a menu accelerator on macOS',
    conflict: 'shortcut combo conflicts with another shortcut in an overlapping scope',
  }
  return messages[reason]
}

const macReservedCodes: { readonly [modifiers: string]: readonly string[] } = {
  meta: 'KeyA KeyC KeyV KeyX KeyZ Comma KeyQ KeyH KeyM KeyW Digit0 Equal Minus'.split(' '),
  'meta+shift': ['KeyZ', 'Equal'],
  'meta+alt': ['KeyH'],
  'meta+ctrl': ['KeyF'],
}

export function isMacReservedShortcut(combo: ShortcutCombo): boolean {
  const modifiers = (['meta', 'ctrl', 'alt', 'shift'] as const).filter((name) => combo[name]).join('+')
  return macReservedCodes[modifiers]?.includes(combo.code) ?? false
}

const functionKey = /^F([1-9]|1\d|2[0-4])$/
const printableKey =
  /^(Key[A-Z]|Digit\d|Space|Minus|Equal|BracketLeft|BracketRight|Backslash|Semicolon|Quote|Backquote|Comma|Period|Slash)$/
const controlKey =
  /^(Enter|Escape|Tab|Backspace|Delete|Insert|Home|End|PageUp|PageDown|ArrowUp|ArrowDown|ArrowLeft|ArrowRight)$/

/** Undefined for anything that names no known key with four flags; a missing flag counts as not held. */
function normalizeShortcutCombo(value: unknown): ShortcutCombo | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { code, meta = false, ctrl = false, alt = false, shift = false } = value as Record<string, unknown>
  if (typeof code !== 'string' || ![functionKey, printableKey, controlKey].some((keys) => keys.test(code))) {
    return undefined
  }
  if (typeof meta !== 'boolean' || typeof ctrl !== 'boolean' || typeof alt !== 'boolean') return undefined
  return typeof shift === 'boolean' ? { code, meta, ctrl, alt, shift } : undefined
}

/** A key that types something, or that texts are edited with, needs a modifier other than Shift. */
export function isBindableCombo({ code, meta, ctrl, alt, shift }: ShortcutCombo): boolean {
  return meta || ctrl || alt || functionKey.test(code) || (shift && controlKey.test(code))
}

/** The fields of a page's key event that decide. */
export interface ShortcutKeyEvent {
  readonly code: string
  readonly metaKey: boolean
  readonly ctrlKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
}

export function matchesShortcut(combo: ShortcutCombo, event: ShortcutKeyEvent): boolean {
  const { code, metaKey: meta, ctrlKey: ctrl, altKey: alt, shiftKey: shift } = event
  return isSameCombo(combo, { code, meta, ctrl, alt, shift })
}

function isSameCombo(a: ShortcutCombo, b: ShortcutCombo): boolean {
  return a.code === b.code && a.meta === b.meta && a.ctrl === b.ctrl && a.alt === b.alt && a.shift === b.shift
}

function includesCombo(combos: readonly ShortcutCombo[], wanted: ShortcutCombo): boolean {
  return combos.some((combo) => isSameCombo(combo, wanted))
}

function scopesOverlap(a: ShortcutScope, b: ShortcutScope): boolean {
  return a === b || a === 'app' || b === 'app'
}

function definitionsOn(platform: ShortcutPlatform) {
  return APP_SHORTCUT_DEFINITIONS.filter((definition) => definition.platforms.includes(platform))
}
