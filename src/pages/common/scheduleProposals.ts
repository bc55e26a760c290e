import type { GhostScheduleDraft } from '@marnu/maker-shared/channels'
import { Store } from '../ui/Store'

class ScheduleProposals extends Store<GhostScheduleDraft | null> {
  readonly offer = (draft: GhostScheduleDraft): void => this.replace(draft)
  /** Whoever shows it has it alone. */
  readonly take = (): GhostScheduleDraft | null => {
    const draft = this.getSnapshot()
    this.replace(null)
    return draft
  }
}

/** A schedule that a plug-in proposes, on its way to the screen on which the user makes it. */
export const scheduleProposals = new ScheduleProposals(null)
