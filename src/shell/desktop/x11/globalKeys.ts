import type { GlobalKeys, Unsubscribe } from '../../types'
import { keycodeOf } from './keycodes'
import { ask, type XServer } from './server'

const SHIFT = 1
const CONTROL = 4
const ALT = 8
const SUPER = 64
/** Caps Lock and Num Lock count as modifiers of their own. */
const LOCKS = [0, 2, 16, 18]

/** Listens to a key in all programs. Nobody else gets it meanwhile. */
export async function grabKey(
  server: XServer,
  { code, shift, ctrl, alt, meta, fn, isAlone }: GlobalKeys,
  onChange: (isDown: boolean, at?: number) => void,
): Promise<Unsubscribe | 'taken' | 'unsupported'> {
  const { x, root } = server
  const key = keycodeOf(code)
  if (key === undefined || fn || isAlone) return 'unsupported'
  const modifiers = (shift ? SHIFT : 0) | (ctrl ? CONTROL : 0) | (alt ? ALT : 0) | (meta ? SUPER : 0)
  const letGo = () => {
    if (server.isOpen()) for (const locks of LOCKS) x.UngrabKey(root, key, modifiers | locks)
  }
  const grabs = LOCKS.map((locks) => ask<void>((done) => x.GrabKey(root, 0, modifiers | locks, key, 1, 1, done)))
  if ((await Promise.allSettled(grabs)).some(({ status }) => status === 'rejected')) {
    letGo()
    return 'taken'
  }
  let wasDown = false
  let pressed = { at: 0, time: 0 }
  const change = (isDown: boolean, at = Date.now()) => {
    if (isDown === wasDown) return
    wasDown = isDown
    onChange(isDown, at)
  }
  const stop = server.on(({ name, keycode, time }) => {
    if (keycode !== key) return
    if (name === 'KeyPress') {
      if (!wasDown) pressed = { at: Date.now(), time }
      change(true, pressed.at)
    }
    // A key that is held comes as pairs of a release and a press.
    if (name === 'KeyRelease')
      server.heldKeys().then(
        // A busy app hears of it late, and a short press is to stay one.
        (held) => change(held.includes(key), pressed.at + time - pressed.time),
        () => change(false),
      )
  })
  return () => {
    stop()
    letGo()
    change(false)
  }
}
