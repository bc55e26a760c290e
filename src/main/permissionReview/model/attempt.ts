import { timeLimit } from '../../foundation/timeLimit'
import type { RequestText, SessionModel } from '../../providers'
import { type ModelDecision, parseAutoPermissionReviewDecision } from './decision'
import { describeCase, type ReviewCase, reviewInstructions } from './reviewPrompt'

/** For each model that is asked, and for all together. The agent waits meanwhile. */
const MODEL_TIMEOUT_MS = 15_000
const REVIEW_TIMEOUT_MS = 30_000

interface ReviewRequest {
  readonly requestText: RequestText
  readonly reviewed: ReviewCase
  readonly session: SessionModel
  readonly language: string
  readonly signal: AbortSignal
}

/** The verdict of a model; null when none gives one in time. */
export async function attemptReview(request: ReviewRequest): Promise<ModelDecision | null> {
  const { requestText, reviewed, session, language, signal } = request
  const answer = await requestText({
    purpose: 'permission review',
    system: reviewInstructions(language),
    prompt: describeCase(reviewed),
    maxTokens: 400,
    timeoutMs: MODEL_TIMEOUT_MS,
    signal: AbortSignal.any([signal, timeLimit(REVIEW_TIMEOUT_MS)]),
    accepts: (text) => parseAutoPermissionReviewDecision(text) !== null,
    session,
  })
  return answer.ok ? parseAutoPermissionReviewDecision(answer.text) : null
}
