import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { OwnerWork } from '../../foundation/ownerWork'
import { askToEndBackgroundWork } from '../agentSwitch/backgroundWork'
import type { Handoffs } from '../agentSwitch/handoffs'
import { readRoute } from '../agentSwitch/switchRoute'
import { removeLine } from '../agentSwitch/switchRows'
import type { AgentSwitchOptions } from '../agentSwitch/types'
import { shouldRebuildForModelWindowSwitch } from './contextWindows'
import { isContextFull, readConversationEnd } from './conversationEnd'
import { KNOWN_MODELS } from './limits'
import { type Rebuild, rebuildConversation, showRebuild } from './rebuild'

type ContextRolloverOptions = Pick<
  AgentSwitchOptions,
  'host' | 'contextWindowOf' | 'questions' | 'coordinator' | 'text'
>

type Input = Pick<QueuedAgentInput, 'clientId' | 'needsFreshContext'>

/**
 * A conversation that has outgrown its model can't be read by it, not even to summarize it. The agent begins a new one
 * with the next message and is told what came before.
 */
export class ContextRollover {
  readonly #options: ContextRolloverOptions
  readonly #handoffs: Handoffs
  /** The context of the model on which each session ran last. */
  readonly #windows = new BoundedMap<string, number>(KNOWN_MODELS)

  constructor(options: ContextRolloverOptions, handoffs: Handoffs) {
    this.#options = options
    this.#handoffs = handoffs
  }

  /** Another agent has the session, in a conversation that fits its model. */
  noteWindow(sessionId: string, contextWindow: number): void {
    this.#windows.set(sessionId, contextWindow)
  }

  async beforeTurn(owner: OwnerWork, sessionId: string, input: Input): Promise<void> {
    const { host, contextWindowOf } = this.#options
    const session = await readRoute(owner, sessionId)
    if (!session || session.isElsewhere) return
    const { agentKind, model, providerId, contextTokens } = session.route
    const currentContextWindow = this.#windows.get(sessionId) ?? 0
    const contextWindow = contextWindowOf(agentKind, model, providerId) ?? 0
    const windows = { currentContextWindow, targetContextWindow: contextWindow }
    const end = await readConversationEnd(owner, sessionId)
    // The app ended before the user could see it.
    if (end?.role === 'context_rebuild') await showRebuild(owner, sessionId, end)
    const hasMoreRoom = currentContextWindow > 0 && contextWindow > currentContextWindow
    const reason =
      !hasMoreRoom && isContextFull(end, input)
        ? 'context-overflow'
        : shouldRebuildForModelWindowSwitch({ ...windows, contextTokens }) && 'model-window-switch'
    if (reason) {
      if (!(await this.#mayClose(sessionId, input, reason))) return
      await host.closeSession(sessionId)
      // Its last words have told the newest name of the conversation.
      const route = (await readRoute(owner, sessionId))?.route
      if (!route) return
      const inputClientId = input.clientId
      await rebuildConversation(owner, this.#handoffs, sessionId, { reason, route, contextWindow, inputClientId })
      // What it advises has happened, and the new line tells why.
      if (reason === 'context-overflow' && end?.role === 'error') await removeLine(owner, sessionId, end.clientId)
    }
    this.noteWindow(sessionId, contextWindow)
  }

  /** False when the conversation goes on as it is, because of what still works in it. */
  async #mayClose(sessionId: string, { clientId }: Input, reason: Rebuild['reason']): Promise<boolean> {
    const live = await this.#options.host.findUsableSession(sessionId)
    // The agent tries to make room by itself.
    if (reason === 'model-window-switch') return !live?.isTurnRunning() && !live?.hasBackgroundTask()
    if (live?.isTurnRunning()) {
      throw Object.assign(new Error('The agent has begun to work again.'), { code: 'SESSION_RUNNING' })
    }
    return !live?.hasBackgroundTask() || this.#mayEndWork(sessionId, clientId)
  }

  /** False when the user has stopped the input. */
  async #mayEndWork(sessionId: string, inputClientId: string): Promise<boolean> {
    const { text } = this.#options
    const answer = await askToEndBackgroundWork(this.#options, {
      sessionId,
      inputClientId,
      question: text('chat.contextFull.backgroundWork'),
      end: text('chat.contextFull.endWork'),
      keep: text('chat.contextFull.keepWork'),
    })
    if (answer === 'keep') throw new Error('The context window is full, and work goes on in the background.')
    return answer === 'end'
  }
}
