import { desktopCommandChannels, sessionChannels } from '@marnu/maker-shared/channels'
import { createId } from '@paralleldrive/cuid2'
import { repeatAfterLoss } from '../../localDb'
import { askToEndBackgroundWork } from '../agentSwitch/backgroundWork'
import { storeMessage } from '../persister/storeMessage'
import type { CommandCall, DesktopCommand, DesktopCommandsOptions } from './types'

/** What every agent can do with its memory of a conversation. There is none yet where no session is. */
export function conversationCommands(options: DesktopCommandsOptions): readonly DesktopCommand[] {
  const { text } = options
  const isVisible: DesktopCommand['isVisible'] = ({ sessionId }) => sessionId !== undefined
  return [
    {
      name: 'clear',
      description: () => text('commands.clear.description'),
      isVisible,
      execute: (call) => forgetConversation(options, call),
    },
    {
      name: 'compact',
      description: () => text('commands.compact.description'),
      isVisible,
      async execute(call) {
        // It begins after this message, and can be stopped like a turn.
        compact(options, call).catch((error) => options.logger?.warn('nothing was summarized', { error }))
      },
    },
  ]
}

/** The user still sees all that was said; the agent begins anew. */
async function forgetConversation(options: DesktopCommandsOptions, { sessionId, clientId }: CommandCall) {
  const { host, text, whenStored, coordinator } = options
  const owner = options.captureOwner()
  if (host.getSession(sessionId)?.hasBackgroundTask()) {
    const answer = await askToEndBackgroundWork(options, {
      sessionId,
      inputClientId: clientId,
      question: text('commands.clear.backgroundWork'),
      end: text('commands.clear.endWork'),
      keep: text('commands.clear.keepWork'),
    })
    if (answer !== 'end') return
  }
  await host.closeSession(sessionId)
  coordinator.forgetUndelivered(sessionId)
  // Its last words may still name the conversation.
  await whenStored()
  await repeatAfterLoss(() =>
    owner.db.exec('UPDATE sessions SET sdk_session_id = NULL, context_tokens = 0 WHERE id = ?', [sessionId]),
  )
  const patch = { sdkSessionId: null, contextTokens: 0 }
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch })
  const line = { clientId: createId(), content: JSON.stringify({ trigger: 'clear' }), createdAt: Date.now() }
  await repeatAfterLoss(() => storeMessage(owner, { sessionId, role: 'compact_boundary', ...line }))
}

async function compact({ coordinator, captureOwner, text }: DesktopCommandsOptions, { sessionId, args }: CommandCall) {
  const owner = captureOwner()
  const isCompacted = await coordinator.compact(sessionId, args)
  // A failure stands with the session.
  if (isCompacted || coordinator.getProjection(sessionId).error) return
  owner.push(desktopCommandChannels.maker.onCommandNotice, { sessionId, text: text('commands.compact.nothing') })
}
