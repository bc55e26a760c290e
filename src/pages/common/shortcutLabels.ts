import type { AppShortcutId, ShortcutCombo, ShortcutPlatform } from '@marnu/maker-shared/appShortcuts'
import { useStore } from '../ui/useStore'
import { appShortcuts } from './shortcuts'

/** The keys of a combination as the keyboards of the platform name them. */
export function comboKeys(combo: ShortcutCombo, platform: ShortcutPlatform): string[] {
  const names =
    platform === 'darwin' ? macModifiers : { ...otherModifiers, meta: platform === 'win32' ? 'Win' : 'Super' }
  const held = (['ctrl', 'alt', 'shift', 'meta'] as const).filter((modifier) => combo[modifier])
  return [...held.map((modifier) => names[modifier]), keyName(combo.code)]
}

/** A combination as text, such as "Ctrl+N". */
export function comboLabel(combo: ShortcutCombo, platform: ShortcutPlatform): string {
  return comboKeys(combo, platform).join(platform === 'darwin' ? '' : '+')
}

/** The first combination of a shortcut as text, or undefined when it is off. */
export function useShortcutLabel(id: AppShortcutId): string | undefined {
  const { effective, platform } = useStore(appShortcuts)
  const combo = effective[id]?.[0]
  return combo && comboLabel(combo, platform)
}

const macModifiers = { ctrl: '⌃', alt: '⌥', shift: '⇧', meta: '⌘' }
const otherModifiers = { ctrl: 'Ctrl', alt: 'Alt', shift: 'Shift' }

const keyNames: Readonly<Record<string, string>> = {
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
  Comma: ',',
  Period: '.',
  Slash: '/',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  Escape: 'Esc',
}

function keyName(code: string): string {
  return keyNames[code] ?? code.replace(/^(Key|Digit)/, '')
}
