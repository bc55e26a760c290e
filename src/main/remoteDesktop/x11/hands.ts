import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import type { XTest } from 'x11'
import { keycodeOf } from '../../../shell/desktop/x11/keycodes'
import { ask, type XServer } from '../../../shell/desktop/x11/server'
import type { Rectangle } from '../../../shell/types'
import type { TextPieces } from './types'

/** What one turn of a wheel scrolls. */
const NOTCH_PIXELS = 50
const SHIFT_SIGN = 0xffe1
const THIRD_LEVEL_SIGN = 0xfe03
const CAPS_LOCK = 2
/** Where the signs of a key stand: as it is, with Shift, with the third level, with both; then those of a second layout. */
const PLACES = [
  [0, 1, 4, 5],
  [2, 3],
] as const

interface Stroke {
  readonly key: number
  readonly shift: boolean
  readonly third: boolean
}

/** The keys and the pointer of a display. */
export async function openHands(server: XServer) {
  const { x, root } = server
  const test = await ask<XTest>((done) => x.require('xtest', done))
  const heldKeys = new Set<number>()
  const heldButtons = new Set<number>()
  /** What is left of a turn that was no whole one. */
  let rest = { x: 0, y: 0 }

  const press = (key: number, isDown: boolean) =>
    test.FakeInput(isDown ? test.KeyPress : test.KeyRelease, key, 0, 0, 0, 0)
  const button = (number: number, isDown: boolean) =>
    test.FakeInput(isDown ? test.ButtonPress : test.ButtonRelease, number, 0, 0, 0, 0)
  const click = (number: number, times: number) => {
    for (let time = 0; time < times; time++) for (const isDown of [true, false]) button(number, isDown)
  }

  /** How each sign is made now, by its number. */
  async function strokes(): Promise<(sign: string) => Stroke | undefined> {
    const [keys, { keyMask }] = await Promise.all([
      server.keys(),
      ask<{ keyMask: number }>((done) => x.QueryPointer(root, done)),
    ])
    const places = PLACES[(keyMask >> 13) & 3] ?? []
    const found = new Map<number, Stroke>()
    places.forEach((place, level) => {
      for (const [key, signs] of keys) {
        const sign = signs[place]
        if (sign && !found.has(sign)) found.set(sign, { key, shift: level % 2 === 1, third: level > 1 })
      }
    })
    return (text) => {
      const stroke = signsOf(text)
        .map((sign) => found.get(sign))
        .find((one) => one !== undefined)
      const isTurned = (keyMask & CAPS_LOCK) !== 0 && text.toLowerCase() !== text.toUpperCase()
      return stroke && isTurned ? { ...stroke, shift: !stroke.shift } : stroke
    }
  }

  async function type(text: string): Promise<void> {
    const [strokeOf, shift, third] = await Promise.all([
      strokes(),
      server.keyOf(SHIFT_SIGN),
      server.keyOf(THIRD_LEVEL_SIGN),
    ])
    for (const letter of text) {
      const stroke = strokeOf(letter)
      if (!stroke) continue
      // A modifier that is held for something else would make another letter of it.
      const turned = (
        [
          [shift, stroke.shift],
          [third, stroke.third],
        ] as const
      ).flatMap(([key, isWanted]) => (key !== undefined && heldKeys.has(key) !== isWanted ? [{ key, isWanted }] : []))
      for (const { key, isWanted } of turned) press(key, isWanted)
      for (const isDown of [true, false]) press(stroke.key, isDown)
      for (const { key, isWanted } of turned) press(key, !isWanted)
    }
  }

  /** With Ctrl people mean the letter, wherever it stands on this keyboard. */
  async function keyFor(code: string): Promise<number | undefined> {
    const [, letter] = /^Key([A-Z])$/.exec(code) ?? []
    return (letter && (await server.keyOf(letter.toLowerCase().charCodeAt(0)))) || keycodeOf(code)
  }

  function release(): void {
    for (const key of heldKeys) press(key, false)
    for (const number of heldButtons) button(number, false)
    heldKeys.clear()
    heldButtons.clear()
    rest = { x: 0, y: 0 }
  }

  function scroll(dx: number, dy: number): void {
    const total = { x: rest.x + dx / NOTCH_PIXELS, y: rest.y + dy / NOTCH_PIXELS }
    const whole = { x: Math.trunc(total.x), y: Math.trunc(total.y) }
    rest = { x: total.x - whole.x, y: total.y - whole.y }
    click(whole.y < 0 ? 4 : 5, Math.abs(whole.y))
    click(whole.x < 0 ? 6 : 7, Math.abs(whole.x))
  }

  function moveTo({ x: left, y: top, width, height }: Rectangle, at: { readonly x: number; readonly y: number }) {
    const [across, down] = [left + Math.round(at.x * (width - 1)), top + Math.round(at.y * (height - 1))]
    test.FakeInput(test.MotionNotify, 0, 0, root, across, down)
  }

  return {
    async act(screen: Rectangle, event: DesktopInput): Promise<void> {
      switch (event.kind) {
        case 'release':
          return release()
        case 'move':
          return moveTo(screen, event)
        case 'button': {
          const number = event.button + 1
          moveTo(screen, event)
          if (event.down) heldButtons.add(number)
          else if (!heldButtons.delete(number)) return
          return button(number, event.down)
        }
        case 'scroll':
          return scroll(event.dx, event.dy)
        case 'text':
          return type(event.text)
        case 'key': {
          const key = await keyFor(event.code)
          if (key === undefined) return
          if (event.down) heldKeys.add(key)
          else if (!heldKeys.delete(key)) return
          return press(key, event.down)
        }
      }
    },
    async piecesOf(text: string): Promise<TextPieces> {
      const strokeOf = await strokes()
      const pieces: { text: string; hasKeys: boolean }[] = []
      for (const letter of text) {
        const hasKeys = strokeOf(letter) !== undefined
        const last = pieces.at(-1)
        if (last?.hasKeys === hasKeys) last.text += letter
        else pieces.push({ text: letter, hasKeys })
      }
      return pieces
    },
    release,
    /** Also what somebody pressed who can't let go of it any more. */
    async releaseAll(): Promise<void> {
      release()
      for (const key of await server.heldKeys()) press(key, false)
      for (const number of [1, 2, 3]) button(number, false)
    },
  }
}

const CONTROL_SIGNS: Readonly<Record<string, number>> = { '\n': 0xff0d, '\r': 0xff0d, '\t': 0xff09 }

/** The numbers by which a keyboard may call a sign. */
function signsOf(letter: string): readonly number[] {
  const code = letter.codePointAt(0) ?? 0
  const control = CONTROL_SIGNS[letter]
  if (control !== undefined) return [control]
  if (code < 0x20 || (code >= 0x7f && code < 0xa0)) return []
  // The sign for the euro is older than the rule for all others.
  return [...(code < 0x100 ? [code] : []), ...(letter === '€' ? [0x20ac] : []), 0x01000000 + code]
}
