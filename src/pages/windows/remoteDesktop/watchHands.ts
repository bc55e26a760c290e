import { type DesktopInput, MAX_SCROLL, MAX_TEXT_CHARS } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import { clipboardUseOf, inputOfKey, isWayOut } from './keys'

interface HandsPlaces {
  readonly picture: HTMLElement
  /** Has the focus for the other computer: input methods write only into fields. */
  readonly field: HTMLTextAreaElement
}

interface HandsTarget {
  act(event: DesktopInput): void
  /** "paste": what was copied here has to be there before the keys that follow. "copy": the other way. */
  syncClipboard(use: 'copy' | 'paste'): void
  release(): void
  /** The user wants to go on in this window. */
  leave(): void
}

/** Hands on what the user does on the picture of another screen. */
export function watchHands({ picture, field }: HandsPlaces, target: HandsTarget): () => void {
  const listeners = new AbortController()
  const { signal } = listeners

  const placeOf = (event: MouseEvent) => {
    const { left, top, width, height } = picture.getBoundingClientRect()
    const part = (at: number, length: number) => Math.min(1, Math.max(0, at / Math.max(1, length)))
    return { x: part(event.clientX - left, width), y: part(event.clientY - top, height) }
  }
  const press = (down: boolean) => (event: PointerEvent) => {
    event.preventDefault()
    const { button } = event
    if (down) {
      field.focus({ preventScroll: true })
      picture.setPointerCapture(event.pointerId)
    }
    if (button === 0 || button === 1 || button === 2) target.act({ kind: 'button', ...placeOf(event), button, down })
  }
  picture.addEventListener('pointerdown', press(true), { signal })
  picture.addEventListener('pointerup', press(false), { signal })
  picture.addEventListener('pointercancel', () => target.release(), { signal })
  picture.addEventListener('pointermove', (event) => target.act({ kind: 'move', ...placeOf(event) }), { signal })
  picture.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })
  const turn = (event: WheelEvent) => {
    event.preventDefault()
    const limited = (delta: number) => Math.min(MAX_SCROLL, Math.max(-MAX_SCROLL, delta))
    target.act({ kind: 'scroll', dx: limited(event.deltaX), dy: limited(event.deltaY) })
  }
  picture.addEventListener('wheel', turn, { signal, passive: false })

  const key = (isDown: boolean) => (event: KeyboardEvent) => {
    if (isWayOut(event)) {
      if (isDown) target.leave()
      return event.preventDefault()
    }
    const made = inputOfKey(event, isDown)
    if (!made) return
    event.preventDefault()
    event.stopPropagation()
    const use = isDown ? clipboardUseOf(event) : undefined
    if (use === 'paste') target.syncClipboard(use)
    for (const one of made) target.act(one)
    if (use === 'copy') target.syncClipboard(use)
  }
  field.addEventListener('keydown', key(true), { signal })
  field.addEventListener('keyup', key(false), { signal })
  const write = () => {
    const text = field.value
    field.value = ''
    for (let at = 0; at < text.length; at += MAX_TEXT_CHARS) {
      target.act({ kind: 'text', text: text.slice(at, at + MAX_TEXT_CHARS) })
    }
  }
  field.addEventListener('input', (event) => (event as InputEvent).isComposing || write(), { signal })
  field.addEventListener('compositionend', write, { signal })
  const pause = () => {
    // Whatever is pressed is let go of somewhere else.
    target.release()
    // Somebody may have copied something by a menu there.
    target.syncClipboard('copy')
  }
  field.addEventListener('blur', pause, { signal })
  return () => listeners.abort()
}
