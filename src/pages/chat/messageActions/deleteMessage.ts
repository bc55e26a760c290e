/*
 * Asks the user to confirm, then has the session's host delete one message and shows the outcome
 * as a notice. A busy session is turned away before the dialog opens, and the host can still
 * refuse afterwards; both cases end in the same warning. Failures are logged and reported here, so
 * the caller only has to look at the boolean.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { bridgeOf } from '../../host'
import { createPageLogger } from '../../log'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { isBusy } from './isBusy'

const log = createPageLogger('renderer/history')

/** True when the message is gone. The conversation hears of it from the host. */
export async function confirmAndDeleteMessage(
  sessionId: string,
  { clientId, role }: Pick<SessionMessage, 'clientId' | 'role'>,
): Promise<boolean> {
  const tellBusy = () => void notices.warning(translate('chat.messageActionBar.deleteBusy'))
  // Checked before the dialog, so nobody confirms a deletion that can't happen now.
  if (isBusy(sessionId)) {
    tellBusy()
    return false
  }
  const isSure = await confirm({
    title: translate('chat.messageActionBar.deleteConfirmTitle'),
    description: translate(
      role === 'user'
        ? 'chat.messageActionBar.deleteTurnDescription'
        : 'chat.messageActionBar.deleteConfirmDescription',
    ),
    confirmText: translate('chat.messageActionBar.deleteConfirm'),
    cancelText: translate('chat.messageActionBar.deleteCancel'),
    destructive: true,
  })
  if (!isSure) return false
  try {
    const { kind } = await bridgeOf(sessionId).history.deleteMessage({ sessionId, clientId })
    // Work can start while the dialog is open, so the check above doesn't make this answer
    // superfluous.
    if (kind === 'refused') tellBusy()
    else notices.success(translate('chat.messageActionBar.deleted'))
    return kind === 'done'
  } catch (error) {
    log.warn('message delete failed', { sessionId, messageClientId: clientId, error })
    notices.error(translate('chat.messageActionBar.deleteFailed'))
    return false
  }
}
