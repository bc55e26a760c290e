/*
 * Describes how windows react to activation and closing, shared by all who use the computer.
 */
import type { SettingsGroup } from './settingsGroup'
import { booleanOr, membersOf, oneOfOr } from './values'

export interface WindowBehaviorSettings {
  /** Swallows the click that brings the window to the front. */
  readonly swallowActivationClick: boolean
  /** Null asks the user at the first close. */
  readonly windowsCloseBehavior: 'tray' | 'quit' | null
  /**
   * Linux offers 'minimize' where Windows offers 'tray', so the two choices are kept apart and
   * neither can stand in for the other.
   */
  readonly linuxCloseBehavior: 'minimize' | 'quit' | null
}

export const windowBehavior: SettingsGroup<WindowBehaviorSettings> = {
  name: 'window-behavior',
  defaults: { swallowActivationClick: false, windowsCloseBehavior: null, linuxCloseBehavior: null },
  // Each member is checked alone: an unfit close choice becomes null, which is the same as not
  // having chosen, and leaves the other two untouched.
  parse(stored) {
    const { swallowActivationClick, windowsCloseBehavior, linuxCloseBehavior } = membersOf(stored)
    return {
      swallowActivationClick: booleanOr(swallowActivationClick, false),
      windowsCloseBehavior: oneOfOr(windowsCloseBehavior, ['tray', 'quit'], null),
      linuxCloseBehavior: oneOfOr(linuxCloseBehavior, ['minimize', 'quit'], null),
    }
  },
  whose: 'computer',
}
