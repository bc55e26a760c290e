import { errorText } from '../foundation/errorCode'
import type { OwnerWork } from '../foundation/ownerWork'
import type { Logger } from '../foundation/types'
import type { RequestText } from '../providers'
import type { HelpAgent } from './helpAgent'
import { buildRouterPrompt, type Conversation, parseRoutedTopics } from './helpPrompts'
import type { HelpTopic } from './helpTopics'
import { ROUTE_MAX_TOKENS, ROUTE_TIMEOUT_MS } from './limits'

/** Which small models may be asked. */
export interface ModelChain {
  readonly source: 'auto' | 'chosen'
  /** The same as long as nothing of it changes. */
  readonly key: string
}

export interface RouteOptions {
  readonly requestText: RequestText
  readonly readModelChain: () => ModelChain
  /** Asks the agent itself, in a conversation of its own. */
  readonly askAgent: (agent: HelpAgent, prompt: string, limitMs: number, signal: AbortSignal) => Promise<string>
  readonly log: Pick<Logger, 'debug'>
}

/** The topics that a question is about. Who can't tell names none: no failure keeps the user from an answer. */
export async function routeHelpTopics(
  { requestText, readModelChain, askAgent, log }: RouteOptions,
  owner: Pick<OwnerWork, 'isCurrent'>,
  agent: HelpAgent,
  topics: readonly HelpTopic[],
  conversation: Conversation,
  signal: AbortSignal,
): Promise<readonly HelpTopic[]> {
  if (!topics.length) return []
  try {
    const prompt = buildRouterPrompt(topics, conversation)
    const { source, key } = readModelChain()
    const isCurrent = () => !signal.aborted && owner.isCurrent() && readModelChain().key === key
    const { agentKind, providerId = null, model } = agent
    const answer = await requestText({
      purpose: 'help topics',
      system: 'You choose help topics.',
      prompt,
      maxTokens: ROUTE_MAX_TOKENS,
      timeoutMs: ROUTE_TIMEOUT_MS,
      session: { agentKind, providerId, model },
      signal,
    })
    if (!isCurrent()) return []
    let text = answer.ok ? answer.text : ''
    // Some logins serve their own agent and nobody else.
    if (!text.trim() && source === 'auto') text = await askAgent(agent, prompt, ROUTE_TIMEOUT_MS, signal)
    return isCurrent() ? parseRoutedTopics(text, topics) : []
  } catch (error) {
    log.debug('help route failed', { error: errorText(error) })
    return []
  }
}
