import { tellFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { forkAtMessage } from '../messageActions'

/** More than any turn has steps after its last answer. */
const SEARCHED = 200

/** Opens a new session that goes on from what the agent has said last. */
export async function forkAtLatestReply(sessionId: string, navigate: (path: string) => unknown): Promise<void> {
  await tellFailure(async () => {
    const { messages } = await bridgeOf(sessionId).localDb.messages.list(sessionId, {
      limit: SEARCHED,
      cutsResults: true,
    })
    const reply = messages.findLast(({ role }) => role === 'assistant')
    if (reply) await forkAtMessage(sessionId, reply, navigate)
    else notices.error(translate('chat.userMessage.forkErrors.noPriorAssistant'))
  })
}
