import { voiceInputChannels } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import type { ElsewhereResult, OverlayCommand } from '@marnu/maker-shared/voice/elsewhere'
import type { AppWindow, Point, Rectangle, ShellOtherPrograms, SmallWindow } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { draggedPlace, middleOf, openingPlace, type SavedPlace, savedPlaceOf, screenOf } from './placement'

/** In pixels of the page. */
const SIZE = { width: 440, height: 72 }
/** By then even a slow service has said its last word. */
const STUCK_MS = 120_000
const CANCEL_KEY = { code: 'Escape', meta: false, ctrl: false, alt: false, shift: false }

export interface OverlayOptions {
  readonly otherPrograms: Omit<ShellOtherPrograms, 'clipboard' | 'display'>
  readonly router: Pick<Router, 'pushTo'>
  /** Where the user has put it; null is where it stands by itself. */
  readonly place: { read(): SavedPlace | null; write(place: SavedPlace | null): void }
  readonly log: Pick<Logger, 'info' | 'warn' | 'error'>
}

/** One showing of the window. */
interface Showing {
  /** Where the words belong. */
  target: Promise<number | null>
  isEnding: boolean
}

export type Overlay = ReturnType<typeof createOverlay>

/** The small window that shows what is heard for another program, and the way of the words to there. */
export function createOverlay({ otherPrograms, router, place, log }: OverlayOptions) {
  const channels = voiceInputChannels.voiceInput.overlay
  let opened: Promise<SmallWindow> | undefined
  let small: SmallWindow | undefined
  let isPageReady = false
  let showing: Showing | undefined
  /** Where the pointer has taken hold of it. */
  let drag: Point | undefined
  let letGoOfCancelKey: Promise<() => void> | undefined

  const tell = (type: OverlayCommand['type']) => {
    if (small && isPageReady) router.pushTo(small.window, channels.onCommand, { type })
  }

  /** Its page is loaded before anybody speaks, so that no word is lost. */
  function prepare(): Promise<SmallWindow> {
    opened ??= open()
    return opened
  }

  async function open(): Promise<SmallWindow> {
    const forget = () => {
      isPageReady = false
      showing = undefined
      small = undefined
      opened = undefined
      void freeCancelKey()
    }
    try {
      const made = await otherPrograms.openSmallWindow({ label: 'voice-overlay', route: '/?view=voice#/voice-overlay' })
      small = made
      made.window.on('closed', forget)
      made.window.on('crashed', () => {
        isPageReady = false
        hide()
      })
      return made
    } catch (error) {
      forget()
      throw error
    }
  }

  async function takeCancelKey(): Promise<void> {
    await freeCancelKey()
    letGoOfCancelKey = otherPrograms
      .onKey(CANCEL_KEY, (isDown) => isDown && tell('cancel'))
      .then((grabbed) => (typeof grabbed === 'function' ? grabbed : () => {}))
    // The window has a button for it.
    letGoOfCancelKey.catch((error) => log.warn('the key that cancels a dictation is not there', errorText(error)))
  }

  async function freeCancelKey(): Promise<void> {
    const letGo = letGoOfCancelKey
    letGoOfCancelKey = undefined
    await letGo?.then((free) => free()).catch(() => {}) // it was never taken
  }

  async function placeFor(current: SmallWindow, target: number | null): Promise<Rectangle> {
    const [screens, pointer, front, scale] = await Promise.all([
      otherPrograms.screens(),
      otherPrograms.pointer(),
      target === null ? null : otherPrograms.boundsOf(target),
      current.scale(),
    ])
    const size = { width: Math.round(SIZE.width * scale), height: Math.round(SIZE.height * scale) }
    const screen = screenOf(screens, front ? middleOf(front) : pointer)
    return screen ? openingPlace(screen, size, place.read() ?? undefined) : { x: 0, y: 0, ...size }
  }

  function hide(): void {
    showing = undefined
    drag = undefined
    void freeCancelKey()
    small?.hide().catch((error) => log.warn('the small window stays', errorText(error)))
  }

  function finish(): void {
    const now = showing
    if (!now || now.isEnding) return
    now.isEnding = true
    tell('submit')
    setTimeout(() => {
      if (showing !== now) return
      log.warn('the small window is stuck')
      hide()
      // With another page the words of the old one are kept.
      small?.window.reload().catch((error) => log.warn('its page is not loaded anew', errorText(error)))
    }, STUCK_MS).unref()
  }

  async function write(text: string, target: number | null | undefined): Promise<ElsewhereResult> {
    const result = target ? await otherPrograms.paste(text, target).catch(() => 'ignored' as const) : 'gone'
    log.info('words for another program', { result, length: text.length })
    if (result !== 'taken') await otherPrograms.copy(text)
    return result
  }

  return {
    prepare,
    isOf: (window: AppWindow) => window === small?.window,
    isSpeaking: () => showing !== undefined,
    async begin(): Promise<void> {
      const now: Showing = { target: otherPrograms.frontWindow(), isEnding: false }
      showing = now
      // Before all else: somebody speaks already.
      tell('start')
      try {
        const [current, target] = await Promise.all([prepare(), now.target])
        const bounds = await placeFor(current, target)
        if (showing !== now) return
        await current.show(bounds)
        otherPrograms.preparePaste()
        await takeCancelKey()
        if (!showing) hide()
      } catch (error) {
        log.error('nobody can speak into other programs', errorText(error))
        if (showing !== now) return
        // Its page listens already, and nobody would see that.
        tell('cancel')
        hide()
      }
    },
    finish,
    /** Nothing may be written any more, since nobody sees where: the words go into the clipboard. */
    letGo(): void {
      if (!showing) return
      showing.target = Promise.resolve(null)
      finish()
    },
    /** Its page can be told something. */
    noteReady(): void {
      isPageReady = true
      if (!showing) return
      tell('start')
      if (showing.isEnding) tell('submit')
    },
    close: hide,
    /** Ends it in every case, also where nothing was understood. */
    async paste(text: string): Promise<ElsewhereResult> {
      const now = showing
      const target = await now?.target.catch(() => null)
      // From here on the keys are the other program's own.
      await freeCancelKey()
      const result = text ? await write(text, target) : 'taken'
      // It tells where they are. Who wants to speak again needn't wait until it has gone.
      if (showing === now) showing = undefined
      return result
    },
    async drag(phase: unknown, held: unknown): Promise<void> {
      const current = small
      if (!current) return
      if (phase === 'start') {
        const [{ x, y }, scale] = [recordOf(held), await current.scale()]
        drag = Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x) * scale, y: Number(y) * scale } : undefined
        return
      }
      const from = drag
      if (phase === 'end') drag = undefined
      if (!from) return
      const [bounds, pointer, screens] = await Promise.all([
        current.bounds(),
        otherPrograms.pointer(),
        otherPrograms.screens(),
      ])
      if (!bounds) return
      const x = Math.round(pointer.x - from.x)
      const moved = draggedPlace({ ...bounds, x, y: Math.round(pointer.y - from.y) }, screens)
      current.moveTo(moved)
      const screen = phase === 'end' ? screenOf(screens, middleOf(moved)) : undefined
      if (screen) place.write(savedPlaceOf(screen, moved))
    },
    async resetPosition(): Promise<void> {
      place.write(null)
      const bounds = await small?.bounds()
      const screen = bounds && screenOf(await otherPrograms.screens(), middleOf(bounds))
      if (bounds && screen) small?.moveTo(openingPlace(screen, bounds))
    },
    dispose(): void {
      hide()
      void opened?.then(({ window }) => window.close()).catch(() => {}) // it never opened
    },
  }
}
