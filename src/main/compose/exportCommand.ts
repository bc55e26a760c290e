/*
 * Has the agent of a session write the conversation as an HTML file, then reports the file's path
 * as an assistant message in that same conversation.
 */
import path from 'node:path'
import { createId } from '@paralleldrive/cuid2'
import { repeatAfterLoss } from '../localDb'
import type { DesktopCommand } from '../sessions/desktopCommands'
import { storeMessage } from '../sessions/persister/storeMessage'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

/** "/export" where the agent can do it: it writes the conversation down as a page that any browser shows. */
export function exportCommand(
  { texts }: Core,
  { captureOwner }: Data,
  { sessionHost, records }: Sessions,
): DesktopCommand {
  return {
    name: 'export',
    description: () => texts.t('commands.export.description'),
    isVisible: ({ agentKind, sessionId }) =>
      sessionId !== undefined && sessionHost.getCapabilities(agentKind).sessionHtmlExport?.supported === true,
    async execute({ sessionId, workingDir, args }) {
      // Taken before the first wait, so the notice goes to the owner who gave the command even if
      // another one opens during the export.
      const owner = captureOwner()
      const options = await records.inputRecords.readCreateOptions(sessionId)
      if (!options) return
      const session = await sessionHost.createSession(options)
      // Drops one matching pair of quotes around the name: "my page.html" in quotes becomes my
      // page.html, while a quote at one end only stays.
      const name = args.trim().replace(/^(["'])(.*)\1$/, '$2')
      // An absolute name takes the place of workingDir altogether.
      const wanted = path.resolve(workingDir, name || `conversation-${sessionId.slice(0, 8)}.html`)
      const file = await session.exportSessionHtml(wanted)
      const content = texts.t('commands.export.done', { file: `\`${file}\`` })
      // Built outside the repeated call, so that a second attempt carries the same clientId.
      const message = { sessionId, clientId: createId(), role: 'assistant', content, createdAt: Date.now() } as const
      await repeatAfterLoss(() => storeMessage(owner, message))
    },
  }
}
