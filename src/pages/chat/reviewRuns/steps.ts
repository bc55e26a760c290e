import type { ReviewStep } from '@marnu/maker-shared/channels'
import { listenToSessions } from '../../host'
import { Store } from '../../ui/Store'

/** What the reviewers look at now, by run. A window shows one or two of them, and the host tells of none that has ended. */
class ReviewSteps extends Store<ReadonlyMap<string, ReviewStep>> {
  constructor() {
    super(new Map())
    listenToSessions(({ reviewRuns }) =>
      reviewRuns.onStep((step) => this.replace(new Map(this.getSnapshot()).set(step.runId, step))),
    )
  }

  forget(runId: string): void {
    const steps = new Map(this.getSnapshot())
    if (steps.delete(runId)) this.replace(steps)
  }
}

export const reviewSteps = new ReviewSteps()
