import { describeFailure } from '../texts'
import { notices } from '../ui/notices'

/** Does the work, and tells the user when it fails. */
export async function tellFailure(work: () => Promise<unknown>): Promise<void> {
  try {
    await work()
  } catch (failure) {
    showFailure(failure)
  }
}

export function showFailure(failure: unknown): void {
  notices.error(describeFailure(failure))
}
