import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { VoicePreferences } from '@marnu/maker-shared/voice/preferences'
import type { SpokenPlace, TidiedWords, TidyingProblem } from '@marnu/maker-shared/voice/runs'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import type { RequestText, TextFailure } from '../../providers'
import type { ReadDraft, VoiceDictionary } from '../types'
import { RunRefinement } from './runRefinement'
import { createTextRefiner, RefinementError } from './textRefiner'

export type { RunRefinement } from './runRefinement'
export { createTextRefiner, type TextRefinerOptions } from './textRefiner'

export interface RefinementOptions {
  readonly requestText: RequestText
  readonly preferences: () => Pick<VoicePreferences, 'refinementEnabled' | 'refinementInstructions'>
  readonly dictionary: VoiceDictionary | undefined
  readonly readDraft: ReadDraft | undefined
  readonly log: Pick<Logger, 'info'>
}

interface RefinedRun {
  /** It can change while somebody speaks. */
  readonly draftId: () => string
  readonly place: SpokenPlace | undefined
  readonly onTidied: (words: TidiedWords) => void
}

/** With all the models that are asked. After it nobody expects the text to change any more. */
const LONGEST_MS = 20_000
const MAX_DRAFTS = 20
const MAX_REMEMBERED = 5
const MAX_REMEMBERED_CHARS = 300

/** The time limit of all models together aborts them. */
const PROBLEMS: Readonly<Record<TextFailure, TidyingProblem>> = {
  no_candidate: 'noModel',
  model_unavailable: 'noModel',
  rate_limited: 'limit',
  timeout: 'slow',
  aborted: 'slow',
  invalid_answer: 'useless',
  refused: 'failed',
  unreachable: 'failed',
  failed: 'failed',
}

/** Tidies what is said into drafts. What was said before stays in memory, and only its own draft's texts are told of it. */
export function createRefinement({ requestText, preferences, dictionary, readDraft, log }: RefinementOptions) {
  const refiner = createTextRefiner({
    ...{ requestText, dictionary, log },
    instructions: () => preferences().refinementInstructions,
  })
  let problem: TidyingProblem | null = null
  const said = new BoundedMap<string, readonly string[]>(MAX_DRAFTS)
  return {
    /** Undefined where the user wants what was heard. */
    begin({ draftId, place, onTidied }: RefinedRun): RunRefinement | undefined {
      if (!preferences().refinementEnabled) return undefined
      return new RunRefinement({
        onTidied,
        async refine(heard, before, signal) {
          const about = await readDraft?.(draftId())
          if (about?.session && !said.has(draftId())) said.set(draftId(), [])
          const context = {
            ...(place?.session ? { session: place.session } : {}),
            ...about,
            selectionBefore: (place?.before ?? '') + before,
            selectionAfter: place?.after ?? '',
            history: said.get(draftId()) ?? [],
          }
          const limit = AbortSignal.any([signal, timeLimit(LONGEST_MS)])
          try {
            const text = await refiner.refine(heard, context, { signal: limit, onText: () => {} })
            problem = null
            return text
          } catch (error) {
            if (!signal.aborted) problem = PROBLEMS[error instanceof RefinementError ? error.reason : 'failed']
            throw error
          }
        },
      })
    },
    problem: () => problem,
    /** For what is said there later. What is no session yet can go to another provider the next time. */
    remember(draftId: string, text: string): void {
      const earlier = said.get(draftId)
      if (earlier) said.set(draftId, [...earlier, text.slice(0, MAX_REMEMBERED_CHARS)].slice(-MAX_REMEMBERED))
    },
  }
}
