/*
 * Runs reviews from the request to the removal of what they leave behind. startReviewRun reserves
 * the session in `active`, begin stores the reviewer row, the lease and a running card, and
 * conduct goes on in the background: it races work, which gathers the evidence and asks the
 * reviewer, against a stop and the time limit, then hands the final card to settleReview. `active`
 * keeps a second review of a session out within this process, the stored lease across processes.
 * recover settles reviews that earlier runs left open; begin also calls it when it meets a lease
 * that nobody holds.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import {
  type ReviewFailure,
  type ReviewRunMeta,
  type ReviewTargetKind,
  reviewRunChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { SessionHostCreateOptions } from '../../engine'
import { requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { extractReviewPdfTextInChild } from '../../foundation/pdf'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import { findCard, type ReviewCard, storeCard } from './cards'
import { readableFolders, readEvidence, targetKindOf } from './evidence'
import { readPersistedReviewSourceLease, releaseReviewSourceLease, tryAcquireReviewSourceLease } from './leases'
import { MAX_ARTIFACT_BYTES, MAX_FOCUS_CHARS, MAX_PDF_PAGES, PDF_TIME_LIMIT_MS, REVIEW_TIME_LIMIT_MS } from './limits'
import { hasReviewOwnerProcessEnded, ownReviewRunOwner } from './owners'
import { buildReviewPrompt } from './prompt'
import { addReviewerSession, listOpenReviews, removeReviewerSession } from './reviewerRows'
import { askReviewer, type ReviewerOptions, ReviewFailedError } from './runReviewer'
import { settleReview } from './settle'
import type { ReviewRequest, ReviewRuns, ReviewRunsOptions } from './types'

export type { ReviewRequest, ReviewRuns, ReviewRunsOptions } from './types'

const PDF_LIMITS = { timeoutMs: PDF_TIME_LIMIT_MS, maxPages: MAX_PDF_PAGES, maxInputBytes: MAX_ARTIFACT_BYTES }

/** A review from its request to the last trace of it. */
interface ActiveReview {
  readonly runId: string
  readonly reviewerSessionId: string
  readonly sessionId: string
  /**
   * Captured when the review is requested and used for all its rows and cards; conduct asks
   * isCurrent() before it settles anything.
   */
  readonly owner: OwnerWork
  /**
   * Aborted with a ReviewFailedError, whose failure becomes the failureCode of the card.
   */
  readonly stop: AbortController
  readonly startedAt: number
}

export function createReviewRuns(options: ReviewRunsOptions): ReviewRuns {
  const { userDataDir, captureOwner, host, records, shell, text, isShuttingDown } = options
  const log = options.logger ?? createLogger('review-runs')
  /** By reviewed session. */
  const active = new Map<string, ActiveReview>()
  // Holds the conduct calls that have not finished yet. Each removes itself, and dispose waits for
  // the rest.
  const running = new Set<Promise<void>>()
  const end = new AbortController()
  const settleDeps = { ...options, log, signal: end.signal }
  // The name depends on nothing but the reviewer session's id, so recover can find the folder of a
  // review that another run of the app began.
  const folderOf = (reviewerSessionId: string) => path.join(userDataDir, 'review-runs', reviewerSessionId)

  // Resolves once the review has begun, not when it has a result. An unknown session is refused
  // with NOT_FOUND, but a review that cannot begin still gives its runId: the reason is told by a
  // failed card.
  async function startReviewRun(sessionId: string, request: ReviewRequest = {}) {
    const review: ActiveReview = {
      runId: randomUUID(),
      reviewerSessionId: randomUUID(),
      sessionId,
      owner: captureOwner(),
      stop: new AbortController(),
      startedAt: Date.now(),
    }
    const source = await records.readCreateOptions(sessionId)
    if (!source) return throwIpcError('NOT_FOUND', `there is no session ${sessionId}`)
    // No await stands between this check and the set, so two requests for one session cannot both
    // find it free. The second fails as 'busy' and, as isFree is false, leaves the first one's
    // entry alone in the catch.
    const isFree = !active.has(sessionId)
    if (isFree) active.set(sessionId, review)
    try {
      if (!isFree) throw new ReviewFailedError('busy')
      const run = await begin(review, source)
      // Not awaited, so that the caller gets the runId at once. The finally callback runs in a
      // later microtask at the earliest, when `done` is assigned and already in `running`.
      const done = conduct(review, run, source, request).finally(() => running.delete(done))
      running.add(done)
    } catch (error) {
      if (isFree) active.delete(sessionId)
      log.warn('a review did not begin', { sessionId, error })
      await storeCard(review.owner, failedCard(metaOf(review), error))
    }
    return { runId: review.runId }
  }

  /** Takes the session for this review and shows it there. */
  async function begin(review: ActiveReview, source: SessionHostCreateOptions): Promise<ReviewRunMeta> {
    const { sessionId, runId, reviewerSessionId, owner } = review
    // Thrown before any row or lease is written, so there is nothing to undo.
    if (source.remoteHostId) throw new ReviewFailedError('remote', 'Review tasks are local-only in this version')
    const lease = { runId, owner: await ownReviewRunOwner() }
    // First: the next start of the app finds by it what a crash leaves.
    await addReviewerSession(owner.db, sessionId, reviewerOptions(review, source))
    try {
      // A refused lease belongs to a review that still runs, which means 'busy', or was left
      // behind. In the second case recover settles what is open, and the release without a runId
      // deletes whatever lease row remains, even one that cannot be read. Another process may be
      // quicker after that, so the second attempt can still end as 'busy'.
      if (!(await tryAcquireReviewSourceLease(owner.db, sessionId, lease))) {
        if (await isLeaseHeld(owner, sessionId)) throw new ReviewFailedError('busy')
        await recover()
        await releaseReviewSourceLease(owner.db, sessionId)
        if (!(await tryAcquireReviewSourceLease(owner.db, sessionId, lease))) throw new ReviewFailedError('busy')
      }
      const run: ReviewRunMeta = { ...metaOf(review), owner: lease.owner }
      await storeCard(owner, { run, content: '' })
      return run
    } catch (error) {
      // The runId limits this to the review's own lease: after 'busy' the other review keeps its
      // one.
      await releaseReviewSourceLease(owner.db, sessionId, runId)
      await removeReviewerSession(owner.db, reviewerSessionId)
      throw error
    }
  }

  async function conduct(
    review: ActiveReview,
    begun: ReviewRunMeta,
    source: SessionHostCreateOptions,
    request: ReviewRequest,
  ): Promise<void> {
    const { sessionId, reviewerSessionId, owner, stop } = review
    // Replaced by noteTarget, so that the final card, completed or failed, carries the target kind
    // found meanwhile.
    let run = begun
    const noteTarget = async (targetKind: ReviewTargetKind) => {
      run = { ...run, targetKind }
      await storeCard(owner, { run, content: '' })
    }
    // The reason of whichever signal fires first stays, and failureOf later reads from it whether
    // the review was stopped or ran out of its hour.
    const signal = AbortSignal.any([stop.signal, timeLimit(REVIEW_TIME_LIMIT_MS)])
    const working = work(review, source, request, { signal, noteTarget })
    const folder = folderOf(reviewerSessionId)
    let card: ReviewCard
    try {
      // This wait can end while `working` still goes on; the removal of the copies below therefore
      // hangs on `working` itself.
      const content = await untilAborted(working, signal)
      card = { run: { ...run, status: 'completed', completedAt: Date.now() }, content }
    } catch (error) {
      log.info('a review ended without a result', { sessionId, error })
      // After an abort its reason counts and not the error caught, which may be a mere consequence
      // of the closed session.
      card = failedCard(run, signal.aborted ? signal.reason : error)
    }
    // Closing starts before the card is settled and is awaited after it. A failure is only logged,
    // so awaiting `closed` below does not throw and the session is given free.
    const closed = host.closeSession(reviewerSessionId).catch((error) => {
      log.warn('reviewer runtime cleanup failed', { reviewerSessionId, error })
    })
    try {
      // Else the sessions were closed from outside. What is open is told as broken off when the data is open again.
      if (!isShuttingDown() && owner.isCurrent()) {
        await settleReview(owner, { ...card, reviewerSessionId, folder }, settleDeps)
      }
    } catch (error) {
      log.info('the end of a review is left for later', { sessionId, error })
    }
    await closed
    // Until here a new request for the session is answered with 'busy'.
    active.delete(sessionId)
    // What was being read when the review was stopped may have been copied only now.
    const removeCopies = () => fs.rm(folder, { recursive: true, force: true })
    void working
      .then(removeCopies, removeCopies)
      .catch((error) => log.warn('review evidence cleanup failed', { error }))
  }

  // Resolves to the reviewer's answer, which conduct puts into the card as its content.
  async function work(
    review: ActiveReview,
    source: SessionHostCreateOptions,
    { focus = '', files = [] }: ReviewRequest,
    { signal, noteTarget }: { signal: AbortSignal; noteTarget: (kind: ReviewTargetKind) => Promise<void> },
  ): Promise<string> {
    const { owner, runId, reviewerSessionId } = review
    const evidence = await readEvidence({
      owner,
      source,
      focus,
      files,
      userDataDir,
      folder: folderOf(reviewerSessionId),
      confirm: confirmArtifacts,
      worker: options.worker,
      readPdf: (data, maxChars) => extractReviewPdfTextInChild(shell.startHelper, data, maxChars, PDF_LIMITS),
      readLastChanges: options.readLastChanges ?? (async () => []),
    })
    // readEvidence is not given the signal, so a stop during the reading is noticed here. Without
    // this check noteTarget could store a running card over the final one.
    signal.throwIfAborted()
    await noteTarget(targetKindOf(evidence))
    const reviewer = { ...reviewerOptions(review, source), extraDirs: readableFolders(evidence, source) }
    const prompt = buildReviewPrompt(focus, evidence)
    // From here on a stop closes the session.
    signal.throwIfAborted()
    return askReviewer(host, reviewer, prompt, ({ kind, target }) => {
      // With the working directory /a/b, a read of /a/b/src/x.ts is shown as src/x.ts. For the
      // directory itself path.relative gives an empty string, and the full path is shown instead.
      const shown = kind === 'read' ? path.relative(source.workingDir, target) || target : target
      owner.push(reviewRunChannels.reviewRuns.onStep, { sessionId: review.sessionId, runId, kind, target: shown })
    })
  }

  // Only the first button allows. Default and cancel both point to the second one, so a dialog
  // that is dismissed counts as a refusal.
  async function confirmArtifacts(paths: readonly string[]): Promise<boolean> {
    const answer = await shell.dialogs.showMessageBox({
      type: 'question',
      title: text('review.externalArtifactConfirm.title'),
      message: text('review.externalArtifactConfirm.message', { count: paths.length }),
      detail: [text('review.externalArtifactConfirm.detail'), ...paths.map(toDialogLine)].join('\n'),
      buttons: [text('review.externalArtifactConfirm.allow'), text('review.externalArtifactConfirm.cancel')],
      defaultId: 1,
      cancelId: 1,
    })
    return answer === 0
  }

  /** Whether a review that still runs has the session, in this process or in another one. */
  async function isLeaseHeld({ db }: OwnerWork, sessionId: string): Promise<boolean> {
    const lease = await readPersistedReviewSourceLease(db, sessionId)
    if (!lease) return false
    const current = await ownReviewRunOwner()
    // For a lease of this process `active` is the truth: if it holds no review with that runId,
    // the lease is a leftover. A lease of another process counts as held unless that process has
    // certainly ended.
    if (lease.owner.instanceId === current.instanceId) return active.get(sessionId)?.runId === lease.runId
    return !(await hasReviewOwnerProcessEnded(lease.owner, current))
  }

  async function recover(): Promise<void> {
    const owner = captureOwner()
    for (const { sessionId, reviewerSessionId } of await listOpenReviews(owner.db)) {
      // begin adds its own reviewer row before it may call recover, so that row can be in this
      // list. This check keeps the review that is just starting from being settled as interrupted.
      const isRunning = active.get(sessionId)?.reviewerSessionId === reviewerSessionId
      if (isRunning || (await isLeaseHeld(owner, sessionId))) continue
      const card = await findCard(owner.db, sessionId, reviewerSessionId)
      if (card) {
        // A card that already has an outcome keeps it and only the settling is made up for; one
        // still 'running' is told as interrupted.
        const told = card.run.status === 'running' ? failedCard(card.run, new ReviewFailedError('interrupted')) : card
        await settleReview(owner, { ...told, reviewerSessionId, folder: folderOf(reviewerSessionId) }, settleDeps)
      } else {
        await releaseReviewSourceLease(owner.db, sessionId)
        await removeReviewerSession(owner.db, reviewerSessionId)
      }
    }
  }

  // Only gives the signal and returns at once; conduct does the rest. True means that there was a
  // review to stop. A second call changes nothing, since an AbortController keeps its first
  // reason.
  function stop(sessionId: string, reason: ReviewFailure = 'stopped'): boolean {
    const review = active.get(sessionId)
    review?.stop.abort(new ReviewFailedError(reason))
    return review !== undefined
  }

  const stopServing = options.router.serve(reviewRunChannels, {
    reviewRuns: {
      start(_, value) {
        // Only the focus is taken from a request over the router; files can be given by callers of
        // the returned startReviewRun alone.
        const { sessionId, focus = '' } = requireObject(value, 'review')
        const wanted = requireString(focus, 'focus', { allowEmpty: true, maxLength: MAX_FOCUS_CHARS })
        return startReviewRun(requireString(sessionId, 'sessionId'), { focus: wanted })
      },
      stop: (_, value) => ({ stopped: stop(requireString(requireObject(value, 'review').sessionId, 'sessionId')) }),
    },
  })

  return {
    startReviewRun,
    stop,
    recover,
    // The order matters: first no new requests come in, then the running reviews are aborted, and
    // the worker goes only after every conduct call in `running` has finished.
    async dispose() {
      stopServing()
      end.abort(new Error('The app is closing.'))
      for (const { stop: stopping } of active.values()) stopping.abort(new ReviewFailedError('interrupted'))
      await Promise.allSettled(running)
      options.worker.dispose()
    },
  }
}

/**
 * Names each field taken over instead of spreading the source, so a field added to the session's
 * options does not reach the reviewer by itself. The same choice is stored in the reviewer row and
 * used for the run.
 */
function reviewerOptions({ reviewerSessionId }: ActiveReview, source: SessionHostCreateOptions): ReviewerOptions {
  const { agentKind, workingDir, model, providerId = null, effort, fastMode = false } = source
  // Nothing of the conversation: the reviewer is to know nothing of it.
  const choice = { agentKind, workingDir, model, providerId, effort, fastMode }
  return { ...choice, id: reviewerSessionId, permissionMode: 'ask', reviewMode: true }
}

/**
 * The state at the start: 'task' stands until noteTarget knows better, and begin adds the owner of
 * the lease.
 */
function metaOf({ runId, reviewerSessionId, sessionId, startedAt }: ActiveReview): ReviewRunMeta {
  const about = { runId, reviewerSessionId, sourceSessionId: sessionId, startedAt }
  return { version: 1, status: 'running', targetKind: 'task', ...about }
}

function failedCard(run: ReviewRunMeta, error: unknown): ReviewCard {
  const failureCode = failureOf(error)
  // Only what the agent says of itself helps the user on.
  const content =
    failureCode === 'agent-failed' || failureCode === 'failed' ? redactSensitiveText(errorText(error)) : ''
  return { run: { ...run, status: 'failed', completedAt: Date.now(), failureCode }, content }
}

/**
 * A DOMException named TimeoutError is what AbortSignal.timeout gives as its reason; whatever else
 * is no ReviewFailedError counts as 'failed'.
 */
function failureOf(error: unknown): ReviewFailure {
  if (error instanceof ReviewFailedError) return error.failure
  return error instanceof DOMException && error.name === 'TimeoutError' ? 'timed-out' : 'failed'
}

const toDialogLine = (file: string) => file.replace(/[\p{Cc}\p{Cf}]/gu, '�').slice(0, 1200)
