import { bridgeOf } from '../../host'
import { describeFailure, translate } from '../../texts'
import { notices } from '../../ui/notices'

/** A small model names the session after all that was said in it. The list hears of the title by itself. */
export async function renewTitle(sessionId: string): Promise<void> {
  try {
    const renewed = await bridgeOf(sessionId).maker.renewTitle(sessionId)
    // The user has named the session meanwhile.
    if (renewed.title !== null || renewed.reason === 'kept') return
    notices.error(translate(`sessionList.renewTitle.${renewed.reason === 'no-model' ? 'noModel' : 'failed'}`))
  } catch (failure) {
    notices.error(describeFailure(failure))
  }
}
