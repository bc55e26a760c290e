import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { untilAtRest } from './sessions/untilAtRest'

/** Undefined until the host has told them. */
class GhostPagesStore extends Store<readonly GhostPages[] | undefined> {
  constructor() {
    super(undefined)
  }

  /** Keeps it in step with the host until the answer is called. */
  readonly follow = (): (() => void) => {
    const stop = hostBridge.ghostPages.onChanged(this.#take)
    // The first view needs none of them, and the host loads plug-ins to answer.
    untilAtRest()
      .then(hostBridge.ghostPages.list)
      .then(this.#take, (error: unknown) =>
        createPageLogger('renderer/plug-ins').warn('the pages of plug-ins are not known', { error }),
      )
    return stop
  }

  readonly #take = (pages: readonly GhostPages[]): void => this.replace(pages)
}

/** What plug-ins can show in a window. */
export const ghostPages = new GhostPagesStore()
