/*
 * Manages the models and the stored profile of the user's voice, and opens a filter for a run of
 * sound when both are there and a strictness is set. The status is worked out anew on each call,
 * from the folder, the stored profile and a few variables that the functions here share. Enrolling
 * and each opened filter start a helper of their own, which stays in `helpers` until it exits, so
 * that `dispose` can end those still running.
 */
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import type { SpeakerFilterStrictness } from '@marnu/maker-shared/voice/preferences'
import {
  type EnrollmentResult,
  MAX_CLIP_BYTES,
  type SpeakerFilterStatus,
  VOICE_SPEAKER_ENROLLMENT_CLIP_COUNT,
} from '@marnu/maker-shared/voice/speakerFilter'
import type { Helper, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { helperEnvironment } from '../../foundation/helperEnvironment'
import type { Logger } from '../../foundation/types'
import type { OwnVoice } from '../types'
import { filterSound } from './filterSound'
import type { createModelFolder } from './models'
import type { SpeakerAnswer, SpeakerOrder } from './work'

export interface SpeakerFilterOptions {
  readonly models: ReturnType<typeof createModelFolder>
  readonly startHelper: Shell['startHelper']
  readonly fetch: typeof globalThis.fetch
  /** Keeps what is known of the user's voice. */
  readonly secrets: {
    read(key: string): string | null
    write(key: string, text: string): boolean
    remove(key: string): void
  }
  /** Undefined while every voice counts. */
  readonly strictness: () => SpeakerFilterStrictness | undefined
  readonly onChanged: (status: SpeakerFilterStatus) => void
  readonly log: Pick<Logger, 'info' | 'warn'>
}

const PROFILE = 'voice_speaker_profile'
const LEARN_TIMEOUT_MS = 60_000
const PROGRESS_MS = 250
/** From there on two voices are the same. */
const LEAST_LIKENESS: Readonly<Record<SpeakerFilterStrictness, number>> = {
  relaxed: 0.35,
  standard: 0.45,
  strict: 0.55,
}

/** Has only the user's own voice count. All of it happens on this computer. */
export function createSpeakerFilter(options: SpeakerFilterOptions) {
  const { models, startHelper, fetch, secrets, strictness, onChanged, log } = options
  // Set for as long as a download runs, even one already aborted. It keeps a second download from
  // starting, and tells `remove` who has to delete the folder.
  let fetching: AbortController | undefined
  let downloaded = 0
  let hasFailed = false
  let toldAt = 0
  const helpers = new Set<Helper>()

  function readProfile(): readonly number[] | undefined {
    const stored = parseJson(secrets.read(PROFILE) ?? '')
    // Stored JSON that is no array of numbers counts as no profile, and `open` then gives no
    // filter.
    return Array.isArray(stored) && stored.every((value) => typeof value === 'number') ? stored : undefined
  }

  function status(): SpeakerFilterStatus {
    // While a download runs the files aren't even looked at: models that have their full size
    // already are not ready before it has ended.
    const isComplete = !fetching && models.isComplete()
    return {
      models: fetching ? 'downloading' : isComplete ? 'ready' : 'missing',
      downloaded: isComplete ? models.size : downloaded,
      ...{ size: models.size, hasFailed, isLearned: readProfile() !== undefined },
    }
  }

  /** A process of its own: models of others run there, and its memory is free again afterwards. */
  function start(onAnswer: (answer: SpeakerAnswer) => void, onExit: () => void) {
    const helper = startHelper('speakerFilter', { serviceName: 'marnu-speaker-filter', env: helperEnvironment() })
    helpers.add(helper)
    helper.on('message', (answer) => onAnswer(answer as SpeakerAnswer))
    helper.on('exit', () => {
      helpers.delete(helper)
      onExit()
    })
    return { send: (order: SpeakerOrder) => helper.send(order), end: () => helper.kill() }
  }

  function learn(clips: readonly Uint8Array[]): Promise<readonly number[] | null> {
    return new Promise((resolve, reject) => {
      const fail = () => reject(new Error('the voice could not be learned'))
      const work = start((answer) => answer.kind === 'learned' && finish(() => resolve(answer.profile)), fail)
      const limit = setTimeout(() => finish(fail), LEARN_TIMEOUT_MS)
      // `tell` has to come before `work.end()`: killing the helper makes it exit, which calls
      // `fail`, and that does nothing only because the promise is already settled.
      const finish = (tell: () => void) => {
        clearTimeout(limit)
        tell()
        work.end()
      }
      work.send({ kind: 'learn', models: models.files(), clips })
    })
  }

  const ownVoice: OwnVoice = {
    open(pass) {
      const wanted = strictness()
      const profile = wanted && readProfile()
      // Without a strictness, a profile or complete models the caller gets undefined instead of a
      // filter. The profile is read only if a strictness is set.
      if (!profile || !models.isComplete()) return undefined
      const leastLikeness = LEAST_LIKENESS[wanted]
      return filterSound(start, { kind: 'listen', models: models.files(), profile, leastLikeness }, { pass, log })
    },
  }

  return {
    ownVoice,
    status,
    async download(): Promise<void> {
      if (fetching || models.isComplete()) return
      const abort = new AbortController()
      fetching = abort
      hasFailed = false
      downloaded = 0
      onChanged(status())
      try {
        await models.fetch(fetch, abort.signal, (bytes) => {
          downloaded = bytes
          // At most one report in 250 ms goes out. The count is stored before this check, so a
          // status asked for in between is still up to date.
          if (Date.now() - toldAt < PROGRESS_MS) return
          toldAt = Date.now()
          onChanged(status())
        })
      } catch (error) {
        // An abort was asked for and is no failure: the folder goes, and `hasFailed` stays false.
        // Any other error is logged and shown in the status.
        if (abort.signal.aborted) models.remove()
        else log.warn('the models for voices are not there', { error: errorText(error) })
        hasFailed = !abort.signal.aborted
      }
      // Has to be cleared before `status()` is called, which would otherwise still say
      // 'downloading'.
      fetching = undefined
      onChanged(status())
    },
    cancelDownload: () => fetching?.abort(),
    /** Learns the user's voice from these samples. */
    async enroll(payload: unknown): Promise<EnrollmentResult> {
      const clips = parseEnrollmentClips(payload)
      if (!clips) return { ok: false, reason: 'failed' }
      try {
        const profile = await learn(clips)
        if (!profile) return { ok: false, reason: 'tooLittle' }
        // An earlier profile stays untouched up to here, so an attempt that fails or has too
        // little speech doesn't cost it. A write that answers false ends as 'failed'.
        if (!secrets.write(PROFILE, JSON.stringify(profile))) throw new Error('it cannot be kept encrypted')
      } catch (error) {
        log.warn('the voice is not learned', { error: errorText(error) })
        return { ok: false, reason: 'failed' }
      }
      onChanged(status())
      return { ok: true }
    },
    /** Forgets the voice, and the models with it. */
    remove(): void {
      fetching?.abort()
      secrets.remove(PROFILE)
      // A running download may still be writing to the folder. After the abort above, `download`
      // deletes it itself once the fetch has stopped.
      if (!fetching) models.remove()
      onChanged(status())
    },
    dispose(): void {
      fetching?.abort()
      for (const helper of helpers) helper.kill()
    },
  }
}

/** All of them, or none: each is whole samples of 16 bits. */
function parseEnrollmentClips(payload: unknown): readonly Uint8Array[] | undefined {
  const clips = isRecord(payload) ? payload.clips : undefined
  if (!Array.isArray(clips) || clips.length !== VOICE_SPEAKER_ENROLLMENT_CLIP_COUNT) return undefined
  // An odd length would end in half a sample: 1,023 bytes are refused, while 1,024 are fine if the
  // limit allows them.
  const isClip = (clip: unknown): clip is Uint8Array =>
    clip instanceof Uint8Array && clip.length > 0 && clip.length <= MAX_CLIP_BYTES && clip.length % 2 === 0
  return clips.every(isClip) ? clips : undefined
}
