import { isMacReservedShortcut, type ShortcutCombo, type ShortcutPlatform } from '../appShortcuts'
import type { VoiceInputShortcut } from './preferences'

/** What begins a dictation until the user chooses other keys. Ctrl+Space alone changes the language for many. */
export const DEFAULT_VOICE_SHORTCUT: VoiceInputShortcut = {
  trigger: 'keyboard',
  code: 'Space',
  key: 'Space',
  modifiers: { meta: false, ctrl: true, alt: true, shift: false, fn: false },
}

/** Undefined for keys that no page and no desktop tells of by themselves: a modifier alone, and Fn. */
export function comboOf({ trigger, code, modifiers }: VoiceInputShortcut): ShortcutCombo | undefined {
  const { meta, ctrl, alt, shift, fn } = modifiers
  return trigger === 'keyboard' && !fn ? { code, meta, ctrl, alt, shift } : undefined
}

/** The keys that count: none before somebody listens. */
export const voiceKeysOf = ({ service, shortcut }: VoiceKeysSettings): ShortcutCombo | undefined =>
  service && shortcut ? comboOf(shortcut) : undefined

interface VoiceKeysSettings {
  readonly service: unknown
  readonly shortcut: VoiceInputShortcut | null
}

/** The same for what the desktop can hear beyond that. */
export function globalVoiceKeysOf({ service, shortcut }: VoiceKeysSettings) {
  if (!service || !shortcut) return undefined
  const { trigger, code, modifiers } = shortcut
  return { code, ...modifiers, isAlone: trigger === 'modifier' }
}

export const voiceShortcutOf = (combo: ShortcutCombo, key = combo.code): VoiceInputShortcut => {
  const { code, meta, ctrl, alt, shift } = combo
  return { trigger: 'keyboard', code, key, modifiers: { meta, ctrl, alt, shift, fn: false } }
}

/** The system has it for itself, so that no program ever hears of it, or all programs edit texts with it. */
export function isReservedGlobalShortcut(combo: ShortcutCombo, platform: ShortcutPlatform): boolean {
  if (platform === 'darwin') return isMacReservedShortcut(combo)
  return platform === 'win32' && isWindowsReservedGlobalShortcut(combo)
}

function isWindowsReservedGlobalShortcut({ code, meta, ctrl, alt, shift }: ShortcutCombo): boolean {
  if (meta) return true
  if (shift) return false
  if (ctrl && alt) return code === 'Delete'
  return (ctrl && code === 'Space') || (alt && ['Tab', 'F4', 'Escape'].includes(code))
}

/** Whether the keys are no longer all held once this one comes up. */
export function endsShortcut({ code, meta, ctrl, alt, shift }: ShortcutCombo, released: string): boolean {
  const [, name = ''] = /^(Meta|Control|Alt|Shift)(?:Left|Right)$/.exec(released) ?? []
  return released === code || { Meta: meta, Control: ctrl, Alt: alt, Shift: shift }[name] === true
}

/** A key goes down and comes up soon ("tap"), or is held meanwhile ("end"). */
export type ShortcutPhase = 'start' | 'tap' | 'end'

/** Who holds a key so long speaks until it comes up. */
const HOLD_DELAY_MS = 400

interface HoldPhaseOptions {
  readonly holdDelayMs?: number
  readonly onTrigger: (phase: ShortcutPhase) => void
  readonly now?: () => number
}

/** Makes phases of what a key does. One for each key. */
export class ShortcutHoldPhaseController {
  readonly #options: HoldPhaseOptions
  #downAt: number | undefined

  constructor(options: HoldPhaseOptions) {
    this.#options = options
  }

  /** `at`: when that was, for who hears of it late. */
  setPressed(isPressed: boolean, at = (this.#options.now ?? Date.now)()): void {
    if (isPressed === (this.#downAt !== undefined)) return
    const { holdDelayMs = HOLD_DELAY_MS, onTrigger } = this.#options
    const heldMs = at - (this.#downAt ?? 0)
    this.#downAt = isPressed ? at : undefined
    if (isPressed) onTrigger('start')
    else onTrigger(heldMs < holdDelayMs ? 'tap' : 'end')
  }
}

interface Speaking {
  readonly isSpeaking: () => boolean
  readonly begin: () => void
  readonly finish: () => void
}

/** Held, a key begins and ends a dictation; tapped, it begins one, and the next press ends it. */
export function speakByPhases({ isSpeaking, begin, finish }: Speaking): (phase: ShortcutPhase) => void {
  let hasBegun = false
  return (phase) => {
    if (phase === 'start') {
      hasBegun = !isSpeaking()
      if (hasBegun) begin()
      else finish()
    } else if (phase === 'end' && hasBegun) finish()
  }
}
