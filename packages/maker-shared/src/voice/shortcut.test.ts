import { expect, test } from 'vitest'
import {
  endsShortcut,
  isReservedGlobalShortcut,
  ShortcutHoldPhaseController,
  type ShortcutPhase,
  speakByPhases,
} from './shortcut'

const combo = (keys: string) => {
  const parts = keys.split('+')
  const has = (name: string) => parts.includes(name)
  return { code: parts.at(-1) ?? '', meta: has('meta'), ctrl: has('ctrl'), alt: has('alt'), shift: has('shift') }
}

test.each([
  ['win32', 'ctrl+Space', true],
  ['win32', 'ctrl+alt+Space', false],
  ['win32', 'alt+F4', true],
  ['win32', 'ctrl+alt+Delete', true],
  ['win32', 'meta+KeyJ', true],
  ['darwin', 'meta+shift+KeyZ', true],
  ['darwin', 'ctrl+Space', false],
  ['linux', 'ctrl+Space', false],
] as const)('on %s the system keeps %s: %s', (platform, keys, isReserved) => {
  expect(isReservedGlobalShortcut(combo(keys), platform)).toBe(isReserved)
})

test('either side of a modifier ends a shortcut that needs it, and no other key does', () => {
  const ends = ['ShiftRight', 'ControlLeft', 'Space', 'AltLeft', 'KeyA'].map((code) =>
    endsShortcut(combo('ctrl+shift+Space'), code),
  )
  expect(ends).toEqual([true, true, true, false, false])
})

test('held, the key speaks until it comes up; tapped, until it goes down again', () => {
  let time = 0
  let isSpeaking = false
  const speaking = {
    isSpeaking: () => isSpeaking,
    begin: () => (isSpeaking = true),
    finish: () => (isSpeaking = false),
  }
  const act = speakByPhases(speaking)
  const phases: ShortcutPhase[] = []
  const key = new ShortcutHoldPhaseController({
    now: () => time,
    onTrigger(phase) {
      phases.push(phase)
      act(phase)
    },
  })
  const seen = (
    [
      [0, true],
      [100, true],
      [900, false],
      [1000, true],
      [1100, false],
      [5000, true],
      [5900, false],
    ] as const
  ).map(([at, isDown]) => {
    time = at
    key.setPressed(isDown)
    return isSpeaking
  })
  expect(seen).toEqual([true, true, false, true, true, false, false])
  expect(phases).toEqual(['start', 'end', 'start', 'tap', 'start', 'end'])
})
