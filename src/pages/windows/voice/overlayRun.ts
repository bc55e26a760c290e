/*
 * Runs one dictation at a time for another program. Commands from the host start, submit or cancel
 * it; sound goes from the microphone to the host, and news with the heard words comes back and is
 * shown. On finishing, the microphone is closed, the last words are awaited for a limited time,
 * and the text is pasted. The current run is the shared state: callbacks compare its id or
 * identity, so what belongs to an earlier dictation is ignored.
 */
import { ELSEWHERE_DRAFT, type OverlayCommand } from '@marnu/maker-shared/voice/elsewhere'
import { type TidiedWords, withTidied } from '@marnu/maker-shared/voice/runs'
import {
  describeVoiceFailure,
  type Microphone,
  openMicrophone,
  prepareMicrophone,
  stopRun,
  TIDYING_WAIT_MS,
  untilRelease,
  withSurroundings,
} from '../../chat/composer/voice/views'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { translate } from '../../texts'
import { Store } from '../../ui/Store'

/** What the small window shows. */
export interface OverlayState {
  /** "over": it only tells something yet, and goes by itself. */
  readonly phase: 'idle' | 'starting' | 'listening' | 'finishing' | 'over'
  /** The line is down: what is said waits. */
  readonly isWaiting: boolean
  readonly text: string
  readonly notice?: string
}

interface Run {
  readonly id: string
  /**
   * A promise, because a run can be finished or cancelled while the microphone is still opening.
   * Undefined if it didn't open.
   */
  readonly microphone: Promise<Microphone | undefined>
  heard: string
  tidied?: TidiedWords
  problem?: string
  isEnding?: boolean
}

/**
 * Has no notice, so replacing the state with it also removes an old one, which #show would keep.
 */
const IDLE: OverlayState = { phase: 'idle', isWaiting: false, text: '' }
const NOTICE_MS = 10_000
const log = createPageLogger('renderer/voice-overlay')
const { voiceInput } = hostBridge

/** Hears what is said for another program. The host tells when, and brings the words there. */
class OverlayRun extends Store<OverlayState> {
  #run: Run | undefined
  #leaving: ReturnType<typeof setTimeout> | undefined

  constructor() {
    super(IDLE)
    voiceInput.onNews((news) => {
      const run = this.#run
      if (run?.id !== news.runId) return
      if (news.kind === 'text' || news.kind === 'tidied') {
        // The text replaces what was heard before and isn't appended. The tidied words are kept
        // beside it and joined in textOf.
        if (news.kind === 'text') run.heard = news.segment.text
        else run.tidied = news.words
        this.#show({ text: textOf(run) })
      } else if (news.kind === 'line') this.#show({ isWaiting: !news.isUp })
      else if (news.kind === 'full') void this.finish(translate('voice.full'))
      else if (news.kind === 'othersOnly') run.problem ??= translate('voice.othersOnly')
      else void this.finish(describeVoiceFailure(news.failure))
    })
    const commands: Readonly<Record<OverlayCommand['type'], () => void>> = {
      start: () => this.#start(),
      submit: () => void this.finish(),
      cancel: () => this.cancel(),
    }
    voiceInput.overlay.onCommand(({ type }) => commands[type]())
    prepareMicrophone().catch((failure: unknown) => log.warn('the microphone is not prepared', failure))
    // Comes after the handlers for news and commands are set, so nothing the host sends in reply
    // is missed.
    voiceInput.overlay.ready()
  }

  /** Lets the microphone go, and has the words written once the last one is there. */
  readonly finish = async (problem?: string): Promise<void> => {
    const run = this.#run
    if (!run) return
    // Stands before the check below, so a problem that turns up during the ending still reaches
    // the notice. The first one is kept.
    run.problem ??= problem
    if (run.isEnding) return
    run.isEnding = true
    this.#show({ phase: 'finishing' })
    // Also waits for a microphone that is still opening, so that it doesn't stay on after the run.
    await (await run.microphone)?.close()
    if (await stopRun(run.id)) {
      const tidied = voiceInput.whenTidied(run.id).catch(() => {}) // it stays as it was heard
      // Only the moment matters here: the tidied words themselves arrive as news and are read by
      // textOf below. When time runs out, the text is pasted as it stands.
      await Promise.race([tidied, new Promise((resolve) => setTimeout(resolve, TIDYING_WAIT_MS))])
    }
    // A cancel during the waits above has cleared the run, and then nothing may be pasted.
    if (this.#run !== run) return
    this.#run = undefined
    void voiceInput.cancel(run.id)
    const result = await this.#paste(textOf(run).trim())
    // A text that was taken without a problem gives an empty notice, and the window closes at
    // once. Otherwise one or both sentences are shown.
    const notice = [result !== 'taken' && translate(`voice.elsewhere.notice.${result}`), run.problem]
    this.#leave(notice.filter(Boolean).join(' '))
  }

  /**
   * Without a run it just closes the window, which is how a notice is dismissed early.
   */
  readonly cancel = (): void => {
    const run = this.#run
    this.#run = undefined
    if (run) {
      void run.microphone.then((microphone) => microphone?.close())
      void voiceInput.cancel(run.id)
    }
    this.#leave('')
  }

  readonly openSettings = (): void => {
    // Otherwise the timer of the notice would still ask the host to close the overlay later.
    clearTimeout(this.#leaving)
    this.replace(IDLE)
    void voiceInput.overlay.openSettings()
  }

  #start(): void {
    // A second start is ignored, also while the former run is still finishing.
    if (this.#run) return
    // The timer of an earlier notice would otherwise close the window in the middle of the new
    // dictation.
    clearTimeout(this.#leaving)
    const id = crypto.randomUUID()
    // The microphone opens without waiting for the service to begin, and its callbacks find the
    // run by this id.
    this.#run = { id, microphone: this.#open(id), heard: '' }
    this.replace({ ...IDLE, phase: 'starting' })
    voiceInput.start(id, ELSEWHERE_DRAFT).catch((failure: unknown) => {
      log.error('a dictation did not begin', failure)
      void this.finish(describeVoiceFailure({ reason: 'noService' }))
    })
  }

  async #open(runId: string): Promise<Microphone | undefined> {
    try {
      const { microphoneDeviceId, playInteractionSound } = await voiceInput.getSettings()
      const microphone = await openMicrophone({
        deviceId: microphoneDeviceId,
        onChunk: ({ pcm16k, trace }) => {
          voiceInput.sendAudio(runId, pcm16k, trace)
          // Listening is shown from the first piece of sound on, not when the microphone was asked
          // for. A late first piece must not turn "finishing" back.
          if (trace.chunkIndex === 0 && this.#run?.id === runId && !this.#run.isEnding)
            this.#show({ phase: 'listening' })
        },
        onLost: () => void this.finish(translate('voice.microphoneLost')),
      })
      void untilRelease(runId).then(() => {
        if (this.#run?.id === runId) void this.finish()
      })
      return withSurroundings(microphone, runId, playInteractionSound)
    } catch (failure) {
      log.warn('the microphone did not open', failure)
      // Browsers use this error name when permission is refused; other failures are told as a
      // missing microphone.
      const isForbidden = (failure as Error).name === 'NotAllowedError'
      // It waits for this very answer.
      void this.finish(translate(isForbidden ? 'voice.microphoneForbidden' : 'voice.microphoneMissing'))
      return undefined
    }
  }

  async #paste(text: string) {
    try {
      return await voiceInput.overlay.paste(text)
    } catch (failure) {
      log.error('the words did not reach the other program', failure)
      // A failure becomes an ordinary result with its own notice, so finish still gets to #leave.
      return 'ignored'
    }
  }

  #leave(notice: string): void {
    clearTimeout(this.#leaving)
    const close = () => {
      this.replace(IDLE)
      voiceInput.overlay.close()
    }
    if (notice) {
      this.replace({ ...IDLE, phase: 'over', notice })
      this.#leaving = setTimeout(close, NOTICE_MS)
    } else close()
  }

  #show(change: Partial<OverlayState>): void {
    this.replace({ ...this.getSnapshot(), ...change })
  }
}

const textOf = ({ heard, tidied }: Run): string => withTidied(heard, tidied)

export const overlayRun = new OverlayRun()
