/*
 * Turns presses of the voice keys into dictation and picks where the words go. A press asks the
 * focused window of the app whether it has a composer; without a yes in time, the small overlay
 * listens for the program in front instead. The end of speaking goes to whichever holds the
 * speech: the pending question, the overlay or the composing window. Grabbing and releasing the
 * keys runs through one queue, to which refresh, pause and dispose each add a comparison of what
 * is held with what is wanted.
 */
import { voiceInputChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ShortcutReach } from '@marnu/maker-shared/voice/elsewhere'
import {
  globalVoiceKeysOf,
  ShortcutHoldPhaseController,
  speakByPhases,
  voiceKeysOf,
} from '@marnu/maker-shared/voice/shortcut'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { AppWindow, Shell, Unsubscribe } from '../../../shell/types'
import { requireBoolean, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { Caller, HandlersOf, Router } from '../../foundation/router'
import type { SmallSettings } from '../../foundation/settings'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import { createOverlay, type OverlayOptions } from './overlay'

/** A window of ours in front has its composer ready, or none. */
const CLAIM_LIMIT_MS = 200
const MAX_TEXT_LENGTH = 200_000

export interface ElsewhereOptions extends Pick<OverlayOptions, 'otherPrograms' | 'place'> {
  readonly windows: Shell['windows']
  readonly notify: (kind: 'left') => void
  readonly openSettings: () => Promise<void>
  readonly settings: Pick<SmallSettings['voiceInput'], 'read'>
  readonly router: Pick<Router, 'push' | 'pushTo'>
  /** In which window somebody speaks into a composer. */
  readonly composing: () => AppWindow | undefined
  readonly log: Pick<Logger, 'info' | 'warn' | 'error'>
}

type Channels = (typeof voiceInputChannels)['voiceInput']

/** Speaking by a key: into the composer in front, or into whatever program the user works with. */
export function createElsewhere(options: ElsewhereOptions) {
  const { otherPrograms, windows, settings, router, composing, notify, log } = options
  const { shortcut: channels } = voiceInputChannels.voiceInput
  const overlay = createOverlay(options)
  const inOrder = createWorkQueue()
  // 'everywhere' means the keys are grabbed, 'taken' that the grab answered so, 'own' any other
  // answer or a failure, and 'off' that no global keys are set. A pause leaves the last value as
  // it is.
  let reach: ShortcutReach = 'off'
  let current: { readonly keys: string; readonly letGo: Unsubscribe } | undefined
  /** Pages in which new keys are recorded. */
  const pausing = new Map<AppWindow, Unsubscribe>()
  let claim: { readonly id: string; readonly window: AppWindow; readonly take: () => void } | undefined
  // Counts up, so that an answer to an earlier question never fits the one now pending.
  let lastClaim = 0
  let isOver = false
  /** The user has ended it again while a window of ours was still asked. */
  let endsWithClaim = false

  /** True once the page has said that it has a composer. */
  function isClaimed(window: AppWindow): Promise<boolean> {
    return new Promise((resolve) => {
      const id = String(++lastClaim)
      // It hands back a function, so timer is first read when that runs, after its const is set.
      // Clearing claim makes the outcome final: a page that answers after 250 ms finds no claim,
      // since the timer said no at 200.
      const settle = (isTaken: boolean) => () => {
        clearTimeout(timer)
        claim = undefined
        resolve(isTaken)
      }
      const timer = setTimeout(settle(false), CLAIM_LIMIT_MS)
      claim = { id, window, take: settle(true) }
      router.pushTo(window, channels.onTrigger, { id })
    })
  }

  /** False when it comes too late: then the small window listens. */
  function takeClaim(window: AppWindow, id: unknown): boolean {
    if (!claim || claim.id !== id || claim.window !== window) return false
    claim.take()
    return true
  }

  async function begin(): Promise<void> {
    endsWithClaim = false
    const window = windows.focused()
    const isInComposer = window !== undefined && (await isClaimed(window))
    // Not awaited, yet overlay.begin marks itself as speaking before its first await, so the
    // overlay.finish below already finds something to end.
    if (!isInComposer) void overlay.begin()
    // A quick press and release can be over before the window has answered. That end was only
    // noted, and is carried out here, once it is known who listens.
    if (!endsWithClaim) return
    if (window && isInComposer) router.pushTo(window, channels.onTrigger, { phase: 'end' })
    else overlay.finish()
  }

  // The pending question comes first, because until it is settled neither the overlay nor a
  // composer is known to hold the speech.
  function finish(): void {
    const window = composing()
    if (claim) endsWithClaim = true
    else if (overlay.isSpeaking()) overlay.finish()
    else if (window) {
      router.pushTo(window, channels.onTrigger, { phase: 'end' })
      if (!window.isFocused()) void window.focus()
    }
  }

  const isSpeaking = () => claim !== undefined || overlay.isSpeaking() || composing() !== undefined
  const act = speakByPhases({ isSpeaking, begin: () => void begin(), finish })

  async function listen(): Promise<void> {
    const wanted = isOver ? undefined : globalVoiceKeysOf(settings.read())
    // Empty while any page records new keys, so that the old ones are released and can be pressed
    // there.
    const keys = wanted && pausing.size === 0 ? JSON.stringify(wanted) : ''
    // Equal keys stay grabbed without a gap. After a failed grab current is undefined, which
    // differs from any string, so the next call tries again.
    if (current?.keys !== keys) {
      current?.letGo()
      current = undefined
      if (wanted && keys) {
        const key = new ShortcutHoldPhaseController({ onTrigger: act })
        const grabbed = await otherPrograms.onKey(wanted, (isDown, at) => key.setPressed(isDown, at))
        if (typeof grabbed === 'function') current = { keys, letGo: grabbed }
        reach = typeof grabbed === 'function' ? 'everywhere' : grabbed === 'taken' ? 'taken' : 'own'
      }
    }
    if (isOver) return
    if (!wanted) reach = 'off'
    router.push(channels.onReachChanged, reach)
    if (reach !== 'everywhere') return
    overlay.prepare().catch((error) => log.warn('the small window opens later', { error: errorText(error) }))
  }

  /** The keys may have changed, or who listens. */
  const refresh = (): Promise<void> =>
    inOrder(listen).catch((error) => {
      reach = 'own'
      log.warn('no key reaches the app from other programs', { error: errorText(error) })
    })

  function pause(window: AppWindow, isPaused: boolean): Promise<void> {
    pausing.get(window)?.()
    pausing.delete(window)
    if (isPaused) {
      const watch = createStops(log)
      // A page that has gone records nothing more.
      for (const event of ['closed', 'ready'] as const) watch.add(window.on(event, () => void pause(window, false)))
      pausing.set(window, watch.dispose)
    }
    return refresh()
  }

  const isOverlay = (caller: Caller) => caller.kind === 'window' && overlay.isOf(caller.window)
  // Calls from others are dropped without an error and the result of the work isn't passed on,
  // which is why the two handlers with an answer check the caller themselves.
  const ofOverlay =
    <Args extends readonly unknown[]>(work: (...args: Args) => unknown) =>
    (caller: Caller, ...args: Args) => {
      if (isOverlay(caller)) work(...args)
    }

  const handlers: Pick<HandlersOf<Channels>, 'shortcut' | 'overlay'> = {
    shortcut: {
      reach: async () => {
        // Empty work at the end of the queue: the answer waits for a grab under way instead of
        // giving the value from before it.
        await inOrder(() => {})
        return reach
      },
      pause: (caller, isPaused) =>
        caller.kind === 'window' ? pause(caller.window, requireBoolean(isPaused, 'isPaused')) : undefined,
      claim(caller, id) {
        if (caller.kind === 'window') takeClaim(caller.window, id)
      },
    },
    overlay: {
      ready: ofOverlay(overlay.noteReady),
      close: ofOverlay(overlay.close),
      drag: ofOverlay((phase: unknown, held: unknown) => void overlay.drag(phase, held)),
      openSettings(caller) {
        if (!isOverlay(caller)) throwIpcError('PERMISSION_DENIED', 'this way to the settings is the small window’s own')
        overlay.close()
        return options.openSettings()
      },
      resetPosition: ofOverlay(() => void overlay.resetPosition()),
      paste(caller, text) {
        if (!isOverlay(caller)) throwIpcError('PERMISSION_DENIED', 'only what is said into other programs goes there')
        return overlay.paste(requireString(text, 'text', { allowEmpty: true, maxLength: MAX_TEXT_LENGTH }))
      },
    },
  }

  void refresh()
  return {
    handlers,
    claim: takeClaim,
    refresh(): void {
      void refresh()
      router.push(channels.onKeysChanged, voiceKeysOf(settings.read()) ?? null)
    },
    letGo: overlay.letGo,
    /** The window's page has gone while somebody spoke. The words are not lost with it. */
    async keep(text: string): Promise<void> {
      if (!text) return
      // Copied before the notice, so nobody is told of words that aren't in the clipboard; if the
      // copy fails, the notice doesn't come.
      await otherPrograms.copy(text)
      notify('left')
    },
    dispose(): void {
      // Set before the refresh, so that listen finds no wanted keys and releases the held ones.
      isOver = true
      for (const stop of pausing.values()) stop()
      void refresh()
      overlay.dispose()
    },
  }
}
