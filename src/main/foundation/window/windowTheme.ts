/*
 * Stores the theme that pages report and answers from it whether the app is dark and which
 * background a new window gets. A report is checked, compared with the stored snapshot and written
 * if it differs; then listeners hear of a change of darkness. A change of the system's appearance
 * takes the same last step. The answers are worked out from the snapshot and the present system
 * value at each call, so they also hold before a page has reported.
 */
import path from 'node:path'
import { windowChannels } from '@marnu/maker-shared/channels'
import { isThemeColor } from '@marnu/maker-shared/themeColors'
import type { Shell, Unsubscribe } from '../../../shell/types'
import { errorText } from '../errorCode'
import { Listeners } from '../listeners'
import { createOverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import type { Logger } from '../types'

const MAX_FAMILY_ID_LENGTH = 128
const MODES = ['light', 'dark', 'system'] as const
const DARK_BACKGROUND = '#1f1f1e'
const LIGHT_BACKGROUND = '#f8f8f6'

type ThemeMode = (typeof MODES)[number]

export interface WindowThemePayload {
  readonly familyId: string
  readonly isDark: boolean
  readonly mode?: ThemeMode
  readonly systemModeFollowsSystem?: boolean
  readonly background?: string
}

interface ThemeSnapshot {
  readonly mode: ThemeMode
  readonly resolvedIsDark: boolean | null
  readonly systemIsDark: boolean | null
  readonly familyId: string | null
  readonly systemModeFollowsSystem: boolean
  /** Null for a theme with the app's own background. */
  readonly background: string | null
}

export type WindowTheme = ReturnType<typeof createWindowTheme>

/** Remembers the theme of the pages, so that a new window has its colour before its page has drawn anything. */
export function createWindowTheme({ shell, router, log }: { shell: Shell; router: Router; log: Logger }) {
  const listeners = new Listeners<[isDark: boolean]>('theme', log)
  // Undefined until the first telling, so the first check reaches the listeners whether the result
  // is dark or light.
  let told: boolean | undefined
  const snapshot = createOverrideSettingsFile<ThemeSnapshot>({
    filePath: () => path.join(shell.paths.userData, 'window-theme.json'),
    defaults: normalizeSnapshot({}),
    normalize: normalizeSnapshot,
    log,
    label: 'window theme',
    maxBytes: 16 * 1024,
    logLoadedValue: false,
  })

  function isDark(): boolean {
    const { mode, resolvedIsDark, systemModeFollowsSystem } = snapshot.read()
    const systemIsDark = shell.appearance.isDark()
    const followsSystem = mode === 'system' && systemModeFollowsSystem
    // The system decides first only in mode 'system' with following on; otherwise the value the
    // page resolved does. With mode 'light', a resolved false and a dark system, the result is
    // false. The system value helps out again when the page has resolved nothing, and false is the
    // last resort.
    return (followsSystem ? systemIsDark : null) ?? resolvedIsDark ?? systemIsDark ?? false
  }
  function tellChange(): void {
    // Compared with the last told value, so a system change that the chosen mode overrides causes
    // no repeated call.
    const now = isDark()
    if (now !== told) listeners.call(now)
    told = now
  }
  // Both live as long as the app.
  shell.appearance.onDarkChange(tellChange)
  router.handle(windowChannels.theme.applyVibrancy, (_caller, value) => {
    const theme = parseWindowThemeVibrancyPayload(value)
    // Mode and the following flag are optional in the payload but needed for a snapshot; without
    // both, the report changes nothing.
    if (!theme?.mode || theme.systemModeFollowsSystem === undefined) return
    // A missing background becomes null on purpose of the patch: left out, the colour of the
    // previous theme could stay in the file.
    const { mode, familyId, isDark: resolvedIsDark, systemModeFollowsSystem, background = null } = theme
    const systemIsDark = shell.appearance.isDark()
    const next = { mode, resolvedIsDark, systemIsDark, familyId, systemModeFollowsSystem, background }
    // Normalising gives the new values a fixed order of keys, which the comparison as text depends
    // on. An equal report ends here, with no write and no telling.
    if (JSON.stringify(normalizeSnapshot(next)) === JSON.stringify(snapshot.read())) return
    try {
      snapshot.writePatch(next)
    } catch (error) {
      log.warn('window theme mode write failed', { error: errorText(error) })
    }
    tellChange()
  })

  return {
    backgroundColor(): string {
      const { resolvedIsDark, background } = snapshot.read()
      // The stored colour fits only the darkness it was reported with. If it came with a dark
      // theme and the followed system has since turned light, isDark() is false, the two differ,
      // and the light default is used.
      if (background && isDark() === resolvedIsDark) return background
      return isDark() ? DARK_BACKGROUND : LIGHT_BACKGROUND
    },
    isDark,
    onDarkChange: (listener: (isDark: boolean) => void): Unsubscribe => listeners.add(listener),
  }
}

/** Undefined for a payload that breaks any rule. */
function parseWindowThemeVibrancyPayload(value: unknown): WindowThemePayload | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { familyId, isDark, mode, systemModeFollowsSystem, background } = value as Record<string, unknown>
  if (!isFamilyId(familyId) || typeof isDark !== 'boolean') return undefined
  if (mode !== undefined && !isThemeMode(mode)) return undefined
  if (systemModeFollowsSystem !== undefined && typeof systemModeFollowsSystem !== 'boolean') return undefined
  // A background that is no theme colour is left out, and the rest of the payload still counts; a
  // wrong mode or flag rejects it whole.
  return {
    familyId,
    isDark,
    ...(mode === undefined ? {} : { mode }),
    ...(systemModeFollowsSystem === undefined ? {} : { systemModeFollowsSystem }),
    ...(isThemeColor(background) && { background }),
  }
}

/**
 * Each field falls back by itself, so one bad value doesn't cost the others. An empty input gives
 * the defaults: mode 'system', following on, the rest null.
 */
function normalizeSnapshot(value: unknown): ThemeSnapshot {
  const stored = (value ?? {}) as Record<string, unknown>
  // Null keeps 'not known' apart from false, which the chain of fallbacks in isDark relies on.
  const flag = (key: string) => (typeof stored[key] === 'boolean' ? stored[key] : null)
  return {
    mode: isThemeMode(stored.mode) ? stored.mode : 'system',
    resolvedIsDark: flag('resolvedIsDark'),
    systemIsDark: flag('systemIsDark'),
    familyId: isFamilyId(stored.familyId) ? stored.familyId : null,
    systemModeFollowsSystem: flag('systemModeFollowsSystem') ?? true,
    background: isThemeColor(stored.background) ? stored.background : null,
  }
}

function isThemeMode(value: unknown): value is ThemeMode {
  return MODES.some((mode) => mode === value)
}

function isFamilyId(value: unknown): value is string {
  // A text of blanks alone is refused, but the length is measured with its outer blanks.
  return typeof value === 'string' && value.trim() !== '' && value.length <= MAX_FAMILY_ID_LENGTH
}
