import { randomUUID } from 'node:crypto'
import type { ReviewRunOwner } from '@marnu/maker-shared/channels'
import { isProcessAlive, ownProcessStartIdentity } from '../../foundation/processIdentity'

const KNOWN = 'started:'

/** This run of the app. Its start tells it from a later process with the same id. */
export async function ownReviewRunOwner(): Promise<ReviewRunOwner> {
  const identity = await ownProcessStartIdentity()
  return { instanceId: identity === null ? `unknown:${randomUUID()}` : KNOWN + identity, processId: process.pid }
}

/** True only when it is certain that nobody runs this owner's reviews any more. */
export async function hasReviewOwnerProcessEnded(owner: ReviewRunOwner, current: ReviewRunOwner): Promise<boolean> {
  const { instanceId, processId } = owner
  if (instanceId === current.instanceId) return false
  return !(await isProcessAlive(processId, instanceId.startsWith(KNOWN) ? instanceId.slice(KNOWN.length) : null))
}
