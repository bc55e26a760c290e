import { describeFailure } from '../../../texts'
import { notices } from '../../../ui/notices'

/** What a runtime refuses comes with its state; this is for the rest. */
export async function run(work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (failure) {
    notices.error(describeFailure(failure))
  }
}
