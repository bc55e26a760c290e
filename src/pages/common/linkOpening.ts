import { createHook } from '@marnu/maker-shared/hook'
import { hostBridge } from '../host'
import { LocalPreference } from '../stores/LocalPreference'
import { translate } from '../texts'
import { notices } from '../ui/notices'

export const LINK_OPENINGS = ['system', 'beside'] as const
export type LinkOpening = (typeof LINK_OPENINGS)[number]

/** Where a web link of a conversation opens: in the user's own browser, or beside the conversation. */
export const linkOpening = new LocalPreference<LinkOpening>('marnu.links.opening', (stored) =>
  stored === 'beside' ? 'beside' : 'system',
)

/** Shows a web page beside the open conversation. It answers false where there is none. */
export const webPanel = createHook(async (_address: string): Promise<boolean> => false)

/** Opens a web address in the system's browser. The host refuses every other kind. */
export async function openOutside(address: string): Promise<void> {
  const { success } = await hostBridge.openExternal(address).catch(() => ({ success: false }))
  if (!success) notices.error(translate('chat.markdownRenderer.openLinkFailed'))
}

export async function openBeside(address: string): Promise<void> {
  if (!(await webPanel.call(address))) await openOutside(address)
}

/** Opens a link where the user wants links to open; with the command key, always in their own browser. */
export async function openLink(address: string, isOutside = false): Promise<void> {
  const isBeside = linkOpening.getSnapshot() === 'beside' && !isOutside && /^https?:/i.test(address)
  await (isBeside ? openBeside(address) : openOutside(address))
}
