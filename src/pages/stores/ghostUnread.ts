import type { GhostUnread } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { untilAtRest } from './sessions/untilAtRest'

/** What plug-ins have to tell the user, the latest first. */
class GhostUnreadStore extends Store<readonly GhostUnread[]> {
  constructor() {
    super([])
  }

  /** Keeps it in step with the host until the answer is called. */
  readonly follow = (): (() => void) => {
    const stop = hostBridge.ghostJobs.onUnread(this.#take)
    untilAtRest()
      .then(hostBridge.ghostJobs.listUnread)
      .then(this.#take, (error: unknown) =>
        createPageLogger('renderer/plug-ins').warn('the news of plug-ins are not known', { error }),
      )
    return stop
  }

  readonly #take = (unread: readonly GhostUnread[]): void => this.replace(unread)
}

export const ghostUnread = new GhostUnreadStore()

/** Whoever looks at a plug-in has seen what it had to tell. */
export function useSeenGhost(ghostKey: string): void {
  const isUnread = useStore(ghostUnread, (unread) => unread.some((one) => one.ghostKey === ghostKey))
  useEffect(() => {
    // Until this has come through, its dot stays.
    if (isUnread) hostBridge.ghostJobs.markRead(ghostKey).catch(() => undefined)
  }, [ghostKey, isUnread])
}
