/*
 * Serves the pages' requests to read, change and reset shortcuts, and stores what differs from the
 * defaults in a JSON file in the user data folder. A change is judged against the stored overrides
 * first; what passes goes through one function that writes, reads back and pushes the result to
 * the pages. The host gets a lookup of the combos in effect, which reads the same file.
 */
import path from 'node:path'
import {
  type AppShortcutId,
  type AppShortcutOverrides,
  findAppShortcutConflict,
  getEffectiveAppShortcuts,
  judgeAppShortcutBinding,
  normalizeAppShortcutOverrides,
  rejectionMessage,
  type ShortcutCombo,
  type ShortcutPlatform,
} from '@marnu/maker-shared/appShortcuts'
import { windowChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireString } from '../arguments'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import { createOverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'

export interface AppShortcutOptions {
  readonly router: Router
  readonly userDataDir: string
  readonly platform: ShortcutPlatform
  /** The keys that begin a dictation. */
  readonly reserved?: () => ShortcutCombo | null
}

/** Keeps the user's own key bindings and tells every page when they change. */
export function registerAppShortcutRequests({ router, userDataDir, platform, reserved }: AppShortcutOptions) {
  const channels = windowChannels.appShortcuts
  const log = createLogger('app-shortcuts')
  const file = createOverrideSettingsFile<{ readonly overrides: AppShortcutOverrides }>({
    filePath: () => path.join(userDataDir, 'app-shortcuts.json'),
    defaults: { overrides: {} },
    normalize: (value) => ({
      overrides: normalizeAppShortcutOverrides((value as { overrides?: unknown } | null)?.overrides, platform),
    }),
    log,
    label: 'app shortcuts',
    maxBytes: 64 * 1024,
  })
  const readOverrides = () => file.read().overrides

  // Takes the complete set of overrides, not a patch: what is missing from it is back at its
  // default. After a failed write nothing is pushed, and the caller gets an error.
  function store(wanted: AppShortcutOverrides): { overrides: AppShortcutOverrides } {
    try {
      file.write('overrides', wanted)
    } catch (error) {
      log.error('app shortcuts could not be written', { error: errorText(error) })
      throwIpcError('APP_SHORTCUTS_WRITE_FAILED', 'the shortcuts could not be saved')
    }
    // Pages and caller get what the file now yields, which may differ from what was wanted.
    const overrides = readOverrides()
    router.push(channels.onChanged, { overrides })
    return { overrides }
  }

  const dispose = router.serve(channels, {
    // The dictation keys are asked for at each call, so a change to them shows in the next answer.
    getState: () => ({ platform, overrides: readOverrides(), reserved: reserved?.() ?? null }),
    set(_caller, id, wanted) {
      const shortcutId = requireString(id, 'id')
      const verdict = judgeAppShortcutBinding(shortcutId, wanted, readOverrides(), platform)
      if ('rejection' in verdict) throwIpcError('INVALID_PARAMS', rejectionMessage(verdict.rejection, shortcutId))
      // The judged combo is stored, not the raw input; it replaces an earlier override of the same
      // shortcut and leaves the others.
      return store({ ...readOverrides(), [shortcutId]: verdict.combo })
    },
    reset(_caller, id) {
      // No id means all of them: an empty set of overrides is stored.
      if (id === undefined || id === null) return store({})
      const shortcutId = requireString(id, 'id')
      const { [shortcutId]: _dropped, ...rest } = readOverrides()
      // Another shortcut may have taken the default meanwhile.
      const defaults = getEffectiveAppShortcuts(rest, platform)[shortcutId as AppShortcutId] ?? []
      // Say A was moved off its default and B was then given that combo: resetting A would leave
      // both on the same keys, so it is refused and A keeps its override.
      if (defaults.some((combo) => findAppShortcutConflict(shortcutId, combo, rest, platform))) {
        throwIpcError('INVALID_PARAMS', rejectionMessage('conflict', shortcutId))
      }
      return store(rest)
    },
  })

  return {
    getEffectiveCombos: (id: AppShortcutId): readonly ShortcutCombo[] =>
      getEffectiveAppShortcuts(readOverrides(), platform)[id] ?? [],
    dispose,
  }
}
