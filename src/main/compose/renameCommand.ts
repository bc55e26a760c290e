/*
 * Builds the command that gives a session a new title. The title is stored first and the user told
 * of it; only then is the agent's own list changed, as an extra that may fail without undoing the
 * rename.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { desktopCommandChannels } from '@marnu/maker-shared/channels'
import type { DesktopCommand } from '../sessions/desktopCommands'
import type { Core } from './core'
import type { Data } from './data'
import type { Sessions } from './sessions'

/** "/rename". An agent that knows it would change only the title in its own list. */
export function renameCommand({ texts, log }: Core, { captureOwner }: Data, { agents }: Sessions): DesktopCommand {
  return {
    name: 'rename',
    description: () => texts.t('commands.rename.description'),
    isVisible: ({ sessionId }) => sessionId !== undefined,
    async execute({ sessionId, args }) {
      const owner = captureOwner()
      // The owner is held from before the first wait, so the notice goes to the one who asked,
      // even if another is opened meanwhile.
      const tell = (text: string) => owner.push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text })
      if (!args.trim()) return tell(texts.t('commands.rename.missing'))
      const { renameSession } = await import('../sessions/requests/sessionTitle')
      const { title: stored, agentKind, sdkSessionId } = await renameSession(owner, sessionId, args)
      // Where no title comes back, the typed one counts: "  Plan B " is told as "Plan B".
      const title = stored ?? args.trim()
      tell(texts.t('commands.rename.changed', { title }))
      const adapter = agents.adapters.find(({ kind }) => kind === fromStoredAgentKind(agentKind))
      if (!sdkSessionId) return
      await adapter?.renameConversation?.(sdkSessionId, title).catch((error) => {
        log.info('the agent keeps the old title in its own list', { sessionId, error })
      })
    },
  }
}
