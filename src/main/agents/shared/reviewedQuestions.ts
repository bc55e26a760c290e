import type { TurnRights } from '@marnu/maker-shared/authority'
import type { InteractionDecision, PermissionRequest } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { followReview, type NoteReviewed, type ReviewedCall, type ReviewPermission } from '../types'
import type { PendingInteractions } from './pendingInteractions'

export interface ReviewedQuestions {
  readonly interactions: PendingInteractions
  readonly mode: () => string
  readonly trust: () => TurnRights['trust']
  readonly review: ReviewPermission
  readonly note: NoteReviewed
}

/** For whoever has no reviewer. */
export const leaveToUser: ReviewPermission = async () => ({ verdict: 'ask', ground: 'no-verdict' })

export type CallToReview = Omit<ReviewedCall, 'signal'>

/** Asks for a permission: the user, or in the automatic mode first the reviewer. */
export async function askForPermission(
  { interactions, mode, trust, review, note }: ReviewedQuestions,
  request: PermissionRequest,
  call: CallToReview,
): Promise<InteractionDecision> {
  const decides = () => rulesOfMode(mode()).decides
  if (decides() !== 'reviewer') return interactions.ask(request)
  const answer = await interactions.judge(request.requestId, (signal) =>
    review(request, { ...call, trust: trust(), signal }),
  )
  if (!answer) return { kind: 'permission', behavior: 'deny', reason: 'withdrawn' }
  if (decides() === 'nobody') return { kind: 'permission', behavior: 'allow' }
  if (decides() !== 'reviewer') return interactions.ask(request)
  return followReview(request, answer, {
    note: (decision) => note(call.sessionId, request, decision),
    ask: (question) => interactions.ask(question),
  })
}

/**
 * Whether a call that its agent's program would simply make is one that always is the user's decision. In the user's own
 * turns the modes in which the user decides leave that to the program, with all that it was allowed before.
 */
export async function mustAskUser(
  { mode, trust, review }: Pick<ReviewedQuestions, 'mode' | 'trust' | 'review'>,
  request: PermissionRequest,
  call: ReviewedCall,
): Promise<boolean> {
  const { decides } = rulesOfMode(mode())
  const whose = trust()
  if (decides === 'nobody' || (decides === 'user' && whose === 'own')) return false
  return (await review(request, { ...call, trust: whose, isFree: true })).verdict === 'ask'
}
