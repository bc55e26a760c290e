/*
 * Has a model name sessions, sum them up and guess the user's next message, and serves this to the
 * windows. A title is made in two ways, on request through `renewTitle` and unasked through
 * `nameAfterTurn`; both wait for the records, read the session and its conversation, and end in
 * `makeTitle`. Requests to the model share one stop signal, which `dispose` aborts. An unasked
 * title also gives way when the session's next turn begins.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type PredictionCompletion, type RenewedTitle, utilityModelChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Locale } from '@marnu/maker-shared/texts'
import type { InputCoordinator } from '../../engine'
import { requireInteger, requireObject, requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { runAsBackgroundDbWork } from '../../localDb'
import type { RequestText, TextFailure } from '../../providers'
import { titleFromMessage } from '../rows/previewText'
import type { SessionRecords } from '../types'
import { AUTO_TITLED_TURNS, MAX_ACCEPTED_TITLE_CHARS, MAX_GUESSES, TITLE_MAX_TOKENS } from './limits'
import { predictPrompt } from './predictPrompt'
import { readSessionFacts, type SessionFacts } from './sessionFacts'
import { type Conversation, readConversation, readOpening, tellConversation } from './titledConversation'
import { validateTitleOutput } from './titleOutput'
import { buildRegenerateTitlePrompt, TITLE_SYSTEM_PROMPT } from './titlePrompt'
import { createSummaries } from './titleSummaries'

export interface SessionTitlesOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  /**
   * Used to notice that a turn is active, which ends the unasked naming of that session.
   */
  readonly coordinator: Pick<InputCoordinator, 'getProjection' | 'onProjection'>
  readonly records: Pick<SessionRecords, 'whenStored' | 'replaceAutoTitle'>
  readonly requestText: RequestText
  readonly locale: () => Locale
}

export interface SessionTitles {
  /** Says what the session is about in the place of its first words, unless the user has named it. */
  nameAfterTurn(sessionId: string, owner: OwnerWork): Promise<void>
  dispose(): void
}

/** Titles that a small model makes of the conversation, and what it thinks that the user says next. */
export function createSessionTitles(options: SessionTitlesOptions): SessionTitles {
  const { captureOwner, router, coordinator, records, requestText, locale } = options
  const log = createLogger('session-titles')
  const stopped = new AbortController()
  // Sessions being named right now. A turn that ends meanwhile starts no second naming.
  const naming = new Set<string>()
  /** By session. Every window asks that shows it. */
  const guesses = new BoundedMap<string, { readonly about: string; readonly guess: Promise<string | null> }>(
    MAX_GUESSES,
  )

  // Keeps the promise and not its result, so two windows that ask at the same moment share one
  // request. A new `completionRevision` changes the text compared, and the new guess takes the
  // place of the old one. A `null` guess is remembered as well.
  function predict(completion: PredictionCompletion): Promise<string | null> {
    const about = JSON.stringify(completion)
    const known = guesses.get(completion.sessionId)
    if (known?.about === about) return known.guess
    const guess = predictPrompt(captureOwner(), completion, requestText, stopped.signal)
    guesses.set(completion.sessionId, { about, guess })
    return guess
  }

  async function makeTitle(
    { title: present, model }: SessionFacts,
    conversation: Conversation,
    { owner, sessionId, signal }: { owner: OwnerWork; sessionId: string; signal: AbortSignal },
  ): Promise<RenewedTitle> {
    const answer = await requestText({
      purpose: 'session title',
      system: TITLE_SYSTEM_PROMPT,
      prompt: buildRegenerateTitlePrompt(tellConversation(conversation), locale()),
      maxTokens: TITLE_MAX_TOKENS,
      // The same check as below, where it is run again for the cleaned title that it returns.
      accepts: (text) => validateTitleOutput(text, MAX_ACCEPTED_TITLE_CHARS) !== undefined,
      session: model,
      signal,
    })
    if (!answer.ok) return { title: null, reason: isWithoutModel(answer.reason) ? 'no-model' : 'failed' }
    const title = validateTitleOutput(answer.text, MAX_ACCEPTED_TITLE_CHARS)
    // The request takes time, and the owner may have changed meanwhile; then nothing is written.
    if (!title || !owner.isCurrent()) return { title: null, reason: 'failed' }
    if (title === present) return { title }
    // Hands over the title read before the request, so that a change made meanwhile can be told.
    // When nothing was replaced, the answer is `kept`.
    return (await records.replaceAutoTitle(sessionId, title, present)) ? { title } : { title: null, reason: 'kept' }
  }

  // Unlike `nameAfterTurn`, it looks neither at what the present title is nor at the number of
  // turns, and a missing session is an error for the caller.
  async function renewTitle(sessionId: string): Promise<RenewedTitle> {
    // Taken before the first wait, so that the reads and the later check concern the same owner.
    const owner = captureOwner()
    await records.whenStored()
    const facts = await readSessionFacts(owner.db, sessionId)
    if (!facts) return throwIpcError('NOT_FOUND', `Session ${sessionId} not found`)
    const conversation = await readConversation(owner.db, sessionId)
    if (!conversation.opening) return { title: null, reason: 'failed' }
    return makeTitle(facts, conversation, { owner, sessionId, signal: stopped.signal })
  }

  async function nameAfterTurn(sessionId: string, owner: OwnerWork): Promise<void> {
    await records.whenStored()
    const facts = await readSessionFacts(owner.db, sessionId)
    if (!facts) return
    // Most sessions have their name by now: that costs no look at what was said since.
    const opening = await runAsBackgroundDbWork(() => readOpening(owner.db, sessionId))
    // A title equal to the one derived from the opening message was not replaced yet. Any other
    // title is left alone.
    if (!opening || facts.title !== titleFromMessage(opening.content)) return
    const conversation = await runAsBackgroundDbWork(() => readConversation(owner.db, sessionId))
    // The turn just ended is counted: with a limit of 3, the third message of the user still gets
    // a try and the fourth doesn't.
    if (conversation.recent.filter(({ role }) => role === 'user').length > AUTO_TITLED_TURNS) return
    // The next turn needs the provider, or the one model of this computer, for itself.
    const turn = new AbortController()
    const unsubscribe = coordinator.onProjection((projection) => {
      if (projection.sessionId === sessionId && projection.activeClientId) turn.abort()
    })
    // A turn may have begun during the reads above, before anyone listened, so the present state
    // is looked at too.
    if (coordinator.getProjection(sessionId).activeClientId) turn.abort()
    try {
      const signal = AbortSignal.any([turn.signal, stopped.signal])
      if (!signal.aborted) await makeTitle(facts, conversation, { owner, sessionId, signal })
    } finally {
      unsubscribe()
    }
  }

  const summarize = createSummaries({ captureOwner, records, requestText, locale, signal: stopped.signal })
  const stopServing = router.serve(
    { maker: utilityModelChannels.maker },
    {
      maker: {
        renewTitle: (_caller, sessionId) => renewTitle(requireString(sessionId, 'sessionId')),
        summarizeSession: (_caller, sessionId) => summarize(requireString(sessionId, 'sessionId')),
        predictPrompt: (_caller, completion) => predict(parseCompletion(completion)),
      },
    },
  )

  return {
    async nameAfterTurn(sessionId, owner) {
      // Nothing is awaited between this check and the `add`, so two calls can't both pass.
      if (naming.has(sessionId) || stopped.signal.aborted) return
      naming.add(sessionId)
      try {
        await nameAfterTurn(sessionId, owner)
      } catch (error) {
        // A failure ends here: the caller's turn is over and doesn't depend on the title. A later
        // turn may try again.
        log.warn('a session keeps its first title', { sessionId, error })
      } finally {
        naming.delete(sessionId)
      }
    },
    dispose() {
      // New requests are cut off first, then the running ones are aborted.
      stopServing()
      stopped.abort()
    },
  }
}

const isWithoutModel = (reason: TextFailure) => reason === 'no_candidate' || reason === 'model_unavailable'

/**
 * Builds a new object with its keys in a fixed order. `predict` compares completions as JSON text,
 * so the order or extra fields sent by a window make no difference.
 */
function parseCompletion(value: unknown): PredictionCompletion {
  const { sessionId, agentKind, completionRevision, workingDir } = requireObject(value, 'completion')
  if (!isAgentKind(agentKind)) return throwIpcError('INVALID_PARAMS', 'invalid agentKind')
  return {
    sessionId: requireString(sessionId, 'sessionId'),
    agentKind,
    completionRevision: requireInteger(completionRevision, 'completionRevision'),
    workingDir: requireString(workingDir, 'workingDir', { allowEmpty: true }),
  }
}
