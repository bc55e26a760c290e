import type { InteractionDecision, PermissionRequest } from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { NoteReviewed, ReviewedCall, ReviewPermission } from '../types'
import type { PendingInteractions } from './pendingInteractions'

export interface ReviewedQuestions {
  readonly interactions: PendingInteractions
  readonly mode: () => string
  readonly review: ReviewPermission
  readonly note: NoteReviewed
}

/** For whoever has no reviewer. */
export const leaveToUser: ReviewPermission = async () => ({ verdict: 'ask', ground: 'no-verdict' })

export type CallToReview = Omit<ReviewedCall, 'signal'>

/** Asks for a permission: the user, or in the automatic mode first the reviewer. */
export async function askForPermission(
  { interactions, mode, review, note }: ReviewedQuestions,
  request: PermissionRequest,
  call: CallToReview,
): Promise<InteractionDecision> {
  const decides = () => rulesOfMode(mode()).decides
  if (decides() !== 'reviewer') return interactions.ask(request)
  const answer = await interactions.judge(request.requestId, (signal) => review(request, { ...call, signal }))
  if (!answer) return { kind: 'permission', behavior: 'deny', reason: 'withdrawn' }
  if (decides() === 'nobody') return { kind: 'permission', behavior: 'allow' }
  if (decides() !== 'reviewer') return interactions.ask(request)
  const { verdict, ground, about, reason, always } = answer
  const because = { ground, ...(reason && { reason }) }
  if (verdict !== 'ask') {
    const behavior = verdict === 'allow' ? 'allow' : 'deny'
    note(call.sessionId, request, { behavior, ...because })
    return { kind: 'permission', behavior, ...(behavior === 'deny' && reason && { reason }) }
  }
  const decision = await interactions.ask({
    ...request,
    suggestions: always ? [always.grant] : [],
    metadata: { ...request.metadata, review: { ...because, ...(about && { about }) } },
  })
  if (decision.kind !== 'permission' || decision.behavior === 'deny') return decision
  const { permissionUpdates = [], ...once } = decision
  if (permissionUpdates.length) always?.keep()
  return once
}

/** Whether a call that its agent's program would simply make is one that always is the user's decision. */
export async function mustAskUser(
  { mode, review }: Pick<ReviewedQuestions, 'mode' | 'review'>,
  request: PermissionRequest,
  call: ReviewedCall,
): Promise<boolean> {
  return (
    rulesOfMode(mode()).decides === 'reviewer' && (await review(request, { ...call, isFree: true })).verdict === 'ask'
  )
}
