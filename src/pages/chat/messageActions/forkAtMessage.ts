/*
 * Has the host fork the session at a message, puts the messages it hands back into the new
 * session's composer, and then opens that session. A failure on the way is logged and shown as a
 * notice, not thrown.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { sessionPath } from '../../common/places'
import { bridgeOf } from '../../host'
import { extractIpcError } from '../../ipcError'
import { createPageLogger } from '../../log'
import { composerDrafts } from '../../stores/composerDrafts'
import { describeFailure, translate } from '../../texts'
import { notices } from '../../ui/notices'
import { draftFrom } from './draftFrom'

const log = createPageLogger('renderer/history')

/** Opens a new session that goes on from this message. One of the user stands in its composer. */
export async function forkAtMessage(
  sessionId: string,
  { clientId }: Pick<SessionMessage, 'clientId'>,
  navigate: (path: string) => unknown,
): Promise<void> {
  try {
    const fork = await bridgeOf(sessionId).history.fork({ sessionId, clientId })
    // The draft is stored before navigating, so it is already there when the new session opens.
    // Without messages the composer is left alone.
    if (fork.messages.length) composerDrafts.setComposerDraft(fork.sessionId, await draftFrom(fork.messages))
    navigate(sessionPath(fork.sessionId))
    notices.success(translate('chat.fork.done'))
  } catch (failure) {
    log.warn('fork failed', failure)
    // This one code has a text of its own; other failures are described from the error itself.
    const isFirst = extractIpcError(failure)?.code === 'PRECONDITION_FAILED'
    notices.error(isFirst ? translate('chat.userMessage.forkErrors.noPriorAssistant') : describeFailure(failure))
  }
}
