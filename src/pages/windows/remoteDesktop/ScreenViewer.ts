/*
 * Keeps a window connected to another computer's screen: it takes a lease from the host, asks for
 * frames with it, paints them on a canvas and publishes the state for the window. A connection
 * begins in connect, runs in the loop of #look, and leaves through #fail, which either ends it or
 * tries again later. Input goes over an InputRoad that exists only once control is granted.
 * Because so much waits for answers, each step compares the run number it began with to the
 * current one before it touches shared state.
 */
import type { ViewerTarget } from '@marnu/maker-shared/channels'
import { isRemoteDesktopCursor, type RemoteDesktopCursor } from '@marnu/maker-shared/remoteDesktop/cursor'
import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import type {
  DesktopAnswers,
  DesktopDisplay,
  DesktopFrame,
  DesktopLease,
  DesktopWish,
  DisplayMode,
} from '@marnu/maker-shared/remoteDesktop/requests'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { Store } from '../../ui/Store'
import { type ViewerFailure, viewerFailureOf } from './failures'
import { InputRoad } from './InputRoad'

export interface ScreenViewerState {
  readonly target: ViewerTarget | undefined
  readonly phase: 'connecting' | 'live' | 'reconnecting' | 'ended'
  /** Why it has ended. */
  readonly failure?: ViewerFailure
  /** Nothing new has come for a while, so the picture may be old. */
  readonly isSlow: boolean
  /** Nobody in between can see it. */
  readonly isDirect: boolean
  readonly displays: readonly DesktopDisplay[]
  /**
   * Stays set when a connection ends, so that a retry can ask for the same display again.
   */
  readonly display: DesktopDisplay | undefined
  readonly isControlling: boolean
  readonly modes: readonly DisplayMode[]
  readonly cursor: RemoteDesktopCursor | undefined
}

/**
 * Counted for each awaited frame. It only marks the picture as slow; the wait for the answer goes
 * on.
 */
const SLOW_MS = 4000
/** No screen is larger. */
const MAX_SIDE = 16_384
const QUESTIONS_AHEAD = 2
const SIGN_OF_LIFE_MS = 4000
const FIRST_RETRY_MS = 1000
const LAST_RETRY_MS = 8000
/** A program needs a moment to copy what it was told to. */
const COPY_DELAY_MS = 300
/** A clipboard that isn't there by then doesn't hold the keys up any longer. */
const PASTE_WAIT_MS = 1500

const BEGINNING: ScreenViewerState = {
  ...{ target: undefined, phase: 'connecting', isSlow: false, isDirect: false, displays: [], display: undefined },
  ...{ isControlling: false, modes: [], cursor: undefined },
}

const { remoteDesktopViewer } = hostBridge
const log = createPageLogger('renderer/remote-desktop')
/**
 * Whole numbers from 1 to 16384 pass. Sizes come from the other computer, so they are checked
 * before a canvas takes them.
 */
const isSide = (side: unknown): side is number => Number.isInteger(side) && Number(side) > 0 && Number(side) <= MAX_SIDE
const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** Shows another computer's screen in this window, and steers it. */
export class ScreenViewer extends Store<ScreenViewerState> {
  #canvas: HTMLCanvasElement | undefined
  #lease: DesktopLease | undefined
  #road: InputRoad | undefined
  /** Rises with each beginning and each end: what belongs to an older one counts no more. */
  #run = 0
  /**
   * What the user asked for, not what was granted. It outlives a reconnect, so connect can ask for
   * control again, and is cleared by a failure that ends the viewing.
   */
  #wantsControl = false
  #retryMs = FIRST_RETRY_MS

  constructor() {
    super(BEGINNING)
  }

  /** The answer ends it. */
  readonly start = (canvas: HTMLCanvasElement): (() => void) => {
    this.#canvas = canvas
    remoteDesktopViewer.getTarget().then(
      (target) => {
        this.#show({ target })
        void this.connect()
      },
      (error) => log.error('this window shows no computer', { error: String(error) }),
    )
    const stops = [
      remoteDesktopViewer.onOpenedAgain(() => {
        // Only an ended viewer begins anew here; one that is live or retrying goes on undisturbed.
        if (this.getSnapshot().phase === 'ended') void this.connect()
      }),
      remoteDesktopViewer.onRoadChanged(({ lease, isDirect }) => {
        // News about the road of an earlier lease must not change what is shown for the present
        // one.
        if (lease === this.#lease?.lease) this.#show({ isDirect })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      this.#end()
    }
  }

  readonly connect = async (displayId?: string): Promise<void> => {
    // Gives back the former lease and raises the run number, so the loops and answers of an
    // earlier connection drop out before this one begins.
    this.#end()
    const run = ++this.#run
    const { phase } = this.getSnapshot()
    // A retry stays "reconnecting" until the first frame makes it live; other beginnings show
    // "connecting".
    const next = phase === 'reconnecting' ? phase : 'connecting'
    this.#show({ phase: next, failure: undefined, isControlling: false, modes: [], isSlow: false })
    try {
      const lease = await remoteDesktopViewer.start(displayId)
      if (run !== this.#run) return
      this.#lease = lease
      this.#show({ display: lease.display, displays: lease.displays })
      // Not awaited, so the picture doesn't wait for the answer about control.
      if (this.#wantsControl) void this.control(true)
      await this.#look(run)
    } catch (error) {
      if (run === this.#run) this.#fail(error)
    }
  }

  readonly control = async (want: boolean): Promise<void> => {
    this.#wantsControl = want
    const run = this.#run
    // Let go while the road still exists: further down it is ended and replaced.
    if (!want) this.#road?.release()
    try {
      const { controlling } = await this.#ask({ op: 'control', want })
      // The connection may have changed during the question. A road made now would belong to a run
      // that is over.
      if (run !== this.#run) return
      this.#road?.end()
      this.#road = controlling
        ? new InputRoad((sequence, events) => this.#ask({ op: 'input', sequence, events }))
        : undefined
      this.#show({ isControlling: controlling, modes: [] })
      const modes = controlling ? await this.#ask({ op: 'displayModes' }) : []
      if (run === this.#run) this.#show({ modes })
    } catch (error) {
      log.warn('the other computer is not steered', { error: String(error) })
    }
  }

  readonly setMode = async (modeId: string): Promise<void> => {
    const run = this.#run
    try {
      const { display } = await this.#ask({ op: 'setDisplayMode', modeId })
      const modes = await this.#ask({ op: 'displayModes' })
      if (run === this.#run) this.#show({ display, modes })
    } catch {
      notices.error(translate('remoteDesktop.viewer.resolutionFailed'))
    }
  }

  readonly act = (event: DesktopInput): void => this.#road?.add(event)
  readonly release = (): void => this.#road?.release()

  readonly syncClipboard = (use: 'copy' | 'paste'): void => {
    const lease = this.#lease?.lease
    if (!lease || !this.#road) return
    if (use === 'copy') {
      // The lease is taken before the delay, so a reconnect in between can't make this copy count
      // for the new connection.
      void wait(COPY_DELAY_MS).then(() => this.#bringClipboard(lease, use))
      return
    }
    // #bringClipboard catches its own failure, so the keys are held until the clipboard is there,
    // the attempt has failed or 1500 ms have passed, whichever comes first.
    this.#road.holdFor(Promise.race([this.#bringClipboard(lease, use), wait(PASTE_WAIT_MS)]))
  }

  async #bringClipboard(lease: string, use: 'copy' | 'paste'): Promise<void> {
    try {
      await remoteDesktopViewer.syncClipboard(lease, use)
    } catch (error) {
      log.warn('the clipboards differ', { error: String(error) })
      if (lease === this.#lease?.lease) notices.error(translate('remoteDesktop.viewer.clipboardFailed'))
    }
  }

  /** Each question is answered once there is something new, or after a second. Two are on their way at the same time. */
  async #look(run: number): Promise<void> {
    const asked: Promise<DesktopFrame>[] = []
    const ask = (anew: boolean) => {
      const frame = this.#ask({ op: 'frame', anew })
      // A question can fail while an earlier one is still awaited, or after the queue was emptied.
      // This handler keeps that from being an unhandled rejection; awaiting the frame itself still
      // throws.
      frame.catch(() => {}) // whoever waits for it hears of it
      asked.push(frame)
    }
    // Number of the last frame taken in. Undefined means there is nothing to build on, so the next
    // question asks anew.
    let state: number | undefined
    let drawn: Promise<void> = Promise.resolve()
    while (run === this.#run) {
      // A hidden window asks for no more pictures once those on their way are used up; a heartbeat
      // every 4 seconds goes out instead. The very first picture is still fetched while hidden.
      if (document.hidden && state !== undefined && !asked.length) {
        await this.#ask({ op: 'heartbeat' })
        await wait(SIGN_OF_LIFE_MS)
        continue
      }
      if (!asked.length) ask(state === undefined)
      const timer = setTimeout(() => run === this.#run && this.#show({ isSlow: true }), SLOW_MS)
      const frame = await asked.shift()?.finally(() => clearTimeout(timer))
      // Frames are painted one after another, since a later part may lie over an earlier one.
      // Decoding overlaps with waiting for the next answer, which saves time.
      await drawn
      if (run !== this.#run || !frame) return
      // An answer proves that the connection works, so the next break starts again with the short
      // delay.
      this.#retryMs = FIRST_RETRY_MS
      drawn = this.#draw(frame, run)
      // Frames must follow without a gap: after 7 comes 8, while 9 means that 8 is missing. Then
      // the queue is dropped and a new start is asked for. A frame without a number is no gap and
      // leaves the count as it is.
      const isMissing = frame.state !== undefined && state !== undefined && frame.state !== state + 1
      if (isMissing) {
        // A picture was lost on its way.
        state = undefined
        asked.length = 0
        continue
      }
      state = frame.state ?? state
      while (asked.length < QUESTIONS_AHEAD && !document.hidden) ask(false)
    }
  }

  async #draw({ width, height, part, jpeg, cursor }: DesktopFrame, run: number): Promise<void> {
    // A missing or malformed cursor leaves the last one in place.
    const news = isRemoteDesktopCursor(cursor) ? { cursor } : {}
    this.#show({ phase: 'live', isSlow: false, ...news })
    const canvas = this.#canvas
    // An answer without a picture still counts as a sign of life, which is why the state was set
    // to live before this.
    if (!jpeg || !part || !isSide(width) || !isSide(height) || !canvas) return
    const bytes = Uint8Array.from(atob(jpeg), (letter) => letter.charCodeAt(0))
    const picture = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }))
    // Another size empties it.
    if (run === this.#run && (canvas.width !== width || canvas.height !== height))
      Object.assign(canvas, { width, height })
    // Only the part that was sent is painted over; the rest of the canvas keeps the earlier
    // picture. The run is checked again because decoding takes time.
    if (run === this.#run) canvas.getContext('2d')?.drawImage(picture, part.x, part.y, part.width, part.height)
    picture.close()
  }

  #ask<Op extends DesktopWish['op']>(wish: Extract<DesktopWish, { readonly op: Op }>): Promise<DesktopAnswers[Op]> {
    const { lease } = this.#lease ?? {}
    // This text matches none of the kinds in viewerFailureOf, so within #look a lost lease leads
    // to another try and not to the end.
    if (!lease) return Promise.reject(new Error('DESKTOP_LEASE_EXPIRED'))
    return remoteDesktopViewer.ask(lease, wish) as Promise<DesktopAnswers[Op]>
  }

  #fail(error: unknown): void {
    const failure = viewerFailureOf(error)
    log.info('the screen is shown no more', { error: String(error) })
    // Has to come before the run number is read below, as it raises it. A later connect or end
    // raises it once more, and the waiting retry then does nothing.
    this.#end()
    if (failure) {
      this.#wantsControl = false
      this.#show({ phase: 'ended', failure })
      return
    }
    this.#show({ phase: 'reconnecting' })
    const run = this.#run
    const retryMs = this.#retryMs
    // The delays are 1, 2, 4 and 8 seconds, then 8 each time until a frame arrives.
    this.#retryMs = Math.min(LAST_RETRY_MS, retryMs * 2)
    void wait(retryMs).then(() => {
      if (run === this.#run) void this.connect(this.getSnapshot().display?.id)
    })
  }

  #end(): void {
    this.#run++
    this.#road?.end()
    this.#road = undefined
    if (this.#lease) remoteDesktopViewer.ask(this.#lease.lease, { op: 'stop' }).catch(() => {}) // it has ended
    this.#lease = undefined
    this.#show({ isControlling: false, isDirect: false, cursor: undefined })
  }

  #show(news: Partial<ScreenViewerState>): void {
    this.replace({ ...this.getSnapshot(), ...news })
  }
}
