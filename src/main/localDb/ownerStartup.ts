/*
 * Takes an owner through the start of its database: prepare, make ready, run the hook. The active
 * owner can change during every wait, so the question whether this one is still current is asked
 * again after each step that succeeds. The queue keeps two start-ups from interleaving.
 */
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../foundation/errorCode'
import type { StartupResult } from './types'

export interface OwnerEnsureSteps {
  readonly isOwnerCurrent: (ownerId: string) => boolean
  readonly beforeEnsureReady?: (ownerId: string) => Promise<void>
  readonly ensureReady: (ownerId: string) => Promise<StartupResult>
  /** Takes back what the start-up of an owner made who is no longer wanted. */
  readonly discardReadyOwner: (ownerId: string) => Promise<void>
  readonly onReady?: (ownerId: string) => Promise<void>
  readonly onReadyError?: (ownerId: string, error: unknown) => void
}

const STALE: StartupResult = {
  ready: false,
  error: { code: 'STALE_OWNER', message: 'the data owner changed during the start of its database' },
}

/** Start-ups of all owners run one after another; the result of one who is no longer the active owner is dropped. */
export function createOwnerEnsureCoordinator(steps: OwnerEnsureSteps): (ownerId: string) => Promise<StartupResult> {
  const inOrder = createWorkQueue()

  async function ensure(ownerId: string): Promise<StartupResult> {
    // Used only once ensureReady has returned; before that it has made nothing to take back.
    const discard = async () => {
      await steps.discardReadyOwner(ownerId)
      return STALE
    }
    // The owner may have changed while this call waited in the queue.
    if (!steps.isOwnerCurrent(ownerId)) return STALE
    await steps.beforeEnsureReady?.(ownerId)
    if (!steps.isOwnerCurrent(ownerId)) return STALE
    const result = await steps.ensureReady(ownerId)
    if (!steps.isOwnerCurrent(ownerId)) return await discard()
    if (result.ready && steps.onReady) {
      try {
        await steps.onReady(ownerId)
      } catch (error) {
        // A failed hook turns a ready database into a failed start: the error is told first, then
        // the owner is discarded.
        steps.onReadyError?.(ownerId, error)
        await steps.discardReadyOwner(ownerId)
        return { ready: false, error: { code: 'READY_HOOK_FAILED', message: errorText(error) } }
      }
    }
    // If the owner changes during onReady, even a ready result is discarded and answered with
    // STALE_OWNER.
    return steps.isOwnerCurrent(ownerId) ? result : await discard()
  }

  return (ownerId) => inOrder(() => ensure(ownerId))
}
