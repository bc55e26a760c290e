/*
 * Opens a pull request's address through the host and shows an error notice when that fails.
 */
import type { SessionPullRequest } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'

/** In the browser. */
export async function openPullRequest({ url }: SessionPullRequest): Promise<void> {
  // A rejected call counts as an unsuccessful one.
  const { success } = await hostBridge.openExternal(url).catch(() => ({ success: false }))
  if (!success) notices.error(translate('chat.markdownRenderer.openLinkFailed'))
}
