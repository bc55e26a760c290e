import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import { untilAborted } from '../foundation/untilAborted'
import type { BeginForOwner, OwnerStay } from './types'

interface Work {
  readonly begin: BeginForOwner
  /** What `begin` has answered for the owner of now. */
  end?: unknown
}

/** Longer than an agent has for its end. Nobody gets his data while another one's work hangs. */
const END_LIMIT_MS = 60_000

/** What works for the owner whose data is open: it begins with him and ends with him. */
export function createOwnerStay(log: Logger, endLimitMs = END_LIMIT_MS): OwnerStay {
  const all = new Set<Work>()
  let isOpen = false
  let isLeaving = false

  function begin(work: Work): void {
    try {
      work.end = work.begin()
    } catch (error) {
      log.error('something does not work for the owner', { error: errorText(error) })
    }
  }

  async function end(work: Work): Promise<void> {
    const { end: stop } = work
    work.end = undefined
    try {
      if (typeof stop === 'function') await untilAborted(Promise.resolve(stop()), timeLimit(endLimitMs))
    } catch (error) {
      log.error('something may still work for an owner who has left', { error: errorText(error) })
    }
  }

  return {
    onOwnerOpened(beginForOwner) {
      const work: Work = { begin: beginForOwner }
      all.add(work)
      if (isOpen) begin(work)
      return () => void all.delete(work)
    },
    ownerOpened() {
      if (isOpen) throw new Error('the work for the last owner has not ended')
      isOpen = true
      isLeaving = false
      for (const work of [...all]) begin(work)
    },
    isOwnerLeaving: () => isLeaving,
    ownerEntered() {
      isLeaving = false
    },
    async endOwnerWork() {
      isOpen = false
      isLeaving = true
      await Promise.all([...all].map(end))
    },
  }
}
