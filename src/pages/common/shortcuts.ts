import {
  type AppShortcutId,
  type AppShortcutOverrides,
  type EffectiveAppShortcuts,
  getEffectiveAppShortcuts,
  matchesShortcut,
  normalizeAppShortcutOverrides,
  type ShortcutCombo,
  type ShortcutPlatform,
} from '@marnu/maker-shared/appShortcuts'
import { useEffect, useRef } from 'react'
import { hostBridge } from '../host'
import { Store } from '../ui/Store'

interface AppShortcutState {
  readonly platform: ShortcutPlatform
  readonly overrides: AppShortcutOverrides
  readonly effective: EffectiveAppShortcuts
  /** They begin a dictation. */
  readonly voiceKeys: ShortcutCombo | null
}

/** This page's copy of the shortcuts, kept in step by the host's pushes. */
class AppShortcutStore extends Store<AppShortcutState> {
  constructor() {
    const { platform } = hostBridge
    const { overrides, reserved } = hostBridge.appShortcuts.getState()
    super(stateFor(platform, overrides, reserved))
    hostBridge.appShortcuts.onChanged((changed) => this.accept(changed.overrides))
    hostBridge.voiceInput.shortcut.onKeysChanged((keys) =>
      this.replace(stateFor(platform, this.getSnapshot().overrides, keys)),
    )
  }

  /** Takes the host's answer at once, before its push arrives. */
  readonly accept = (overrides: AppShortcutOverrides): void => {
    const { platform, voiceKeys } = this.getSnapshot()
    this.replace(stateFor(platform, overrides, voiceKeys))
  }
}

function stateFor(platform: ShortcutPlatform, given: unknown, voiceKeys: ShortcutCombo | null): AppShortcutState {
  const overrides = normalizeAppShortcutOverrides(given, platform)
  const effective = getEffectiveAppShortcuts(overrides, platform, voiceKeys ? [voiceKeys] : [])
  return { platform, overrides, effective, voiceKeys }
}

export const appShortcuts = new AppShortcutStore()

/** While the settings page records a new combination, no shortcut acts. */
export function setShortcutRecording(on: boolean): void {
  if (on) document.body.dataset.appShortcutRecording = '1'
  else delete document.body.dataset.appShortcutRecording
}

export const isShortcutRecording = (): boolean => document.body.dataset.appShortcutRecording === '1'

/** Views that take all keys for themselves, such as a dialog, hold the shortcuts back. */
export const areShortcutsBlocked = (): boolean => document.querySelector('[data-blocks-shortcuts]') !== null

export interface AppShortcutOptions {
  readonly enabled?: boolean
  readonly stopImmediate?: boolean
}

/** Does what a command is for while the view is shown, whether its key or the tray asks for it. */
export function useCommand(id: AppShortcutId, run: () => void): void {
  const latest = useRef(run)
  latest.current = run
  useAppShortcut(id, () => {
    latest.current()
    return true
  })
  useEffect(() => hostBridge.appMenu.onCommand((wanted) => wanted === id && latest.current()), [id])
}

/** Binds a handler while the view is shown. It answers true when it has dealt with the key. */
export function useAppShortcut(
  id: AppShortcutId,
  handler: (event: KeyboardEvent) => boolean,
  { enabled = true, stopImmediate = false }: AppShortcutOptions = {},
): void {
  const latest = useRef(handler)
  latest.current = handler
  useEffect(() => {
    if (!enabled) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.repeat || event.isComposing || isShortcutRecording()) return
      const combos = appShortcuts.getSnapshot().effective[id] ?? []
      if (!combos.some((combo) => matchesShortcut(combo, event))) return
      if (!areShortcutsBlocked() && !latest.current(event)) return
      event.preventDefault()
      if (stopImmediate) event.stopImmediatePropagation()
      else event.stopPropagation()
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [id, enabled, stopImmediate])
}
