/*
 * Serves the help channels: a window sends a conversation and gets back an agent's answer or the
 * reason why there is none. `ask` checks the input, gives up the question that is still running
 * and passes on to `answer`. That one picks an agent, reads the topics, has the fitting ones
 * chosen and sends the final prompt. The window's stop and the time limit are joined in one signal
 * for routing and answering. The only state between calls is `asking`, the controller of the
 * newest question.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type HelpAnswer, helpChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireEnum, requireObject, requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { timeLimit } from '../foundation/timeLimit'
import type { HostText } from '../foundation/types'
import { getMostRecentSessionAgent, type HelpAgent, pickHelpAgent } from './helpAgent'
import { type AppFacts, buildAnswerPrompt, type Conversation } from './helpPrompts'
import { readHelpTopics } from './helpTopics'
import { ANSWER_TIMEOUT_MS, MAX_MESSAGE_CHARS, MAX_MESSAGES } from './limits'
import { type RouteOptions, routeHelpTopics } from './routeHelpTopics'

export type { HelpAgent } from './helpAgent'

export interface HelpOptions extends Pick<RouteOptions, 'requestText' | 'readModelChain'> {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Where the texts of the help lie. */
  readonly topicsDir: string
  readonly text: HostText
  readonly facts: AppFacts
  readonly listAvailableAgents: () => readonly AgentKind[]
  /** With which model this agent works for the owner; null when nobody serves it one. */
  readonly findModel: (owner: OwnerWork, kind: AgentKind) => Promise<Omit<HelpAgent, 'agentKind'> | null>
  /** Asks an agent outside of every session that the user sees. The signal ends it. */
  readonly askAgent: (owner: OwnerWork, agent: HelpAgent, prompt: string, signal: AbortSignal) => Promise<string>
}

/** Answers questions about the app itself, by an agent that knows the help's texts and has no tools for it. */
export function createHelp(options: HelpOptions) {
  const { captureOwner, findModel, requestText, readModelChain } = options
  const log = createLogger('help')
  let asking: AbortController | undefined

  async function answer(conversation: Conversation, stopped: AbortSignal): Promise<HelpAnswer> {
    // Taken once, so that the recent session, the model and the agent's answer all belong to the
    // same owner.
    const owner = captureOwner()
    const preferred = await getMostRecentSessionAgent(owner, log)
    const agent = await pickHelpAgent(options.listAvailableAgents(), preferred, (kind) => findModel(owner, kind), log)
    if (!agent) return { ok: false, reason: 'no-agent' }
    // Made only after an agent was found, so that search is not under the limit. Reading, routing
    // and answering share 3 * 60_000 ms, which is three minutes.
    const limit = timeLimit(ANSWER_TIMEOUT_MS)
    const signal = AbortSignal.any([stopped, limit])
    // Routing through the agent has a shorter limit of its own, joined with the signal of the
    // whole question: whichever fires first ends it.
    const askAgent: RouteOptions['askAgent'] = (asked, prompt, limitMs, ended) =>
      options.askAgent(owner, asked, prompt, AbortSignal.any([ended, timeLimit(limitMs)]))
    try {
      const topics = await readHelpTopics(options.topicsDir, options.text)
      const route = { requestText, readModelChain, askAgent, log }
      const chosen = await routeHelpTopics(route, owner, agent, topics, conversation, signal)
      // `routeHelpTopics` turns failures into an empty list, an abort included. Without this check
      // a question that was taken back would still be put to the agent.
      signal.throwIfAborted()
      const prompt = buildAnswerPrompt(conversation, { topics, chosen }, options.facts)
      const text = await options.askAgent(owner, agent, prompt, signal)
      return { ok: true, text }
    } catch (error) {
      // The signals decide and not the error, which may come from any step. The stop is looked at
      // first, so it wins when the time has run out as well.
      if (stopped.aborted) return { ok: false, reason: 'stopped' }
      log.warn('a question about the app has no answer', { agentKind: agent.agentKind, error })
      return { ok: false, reason: limit.aborted ? 'timed-out' : 'failed' }
    }
  }

  const stopServing = options.router.serve(helpChannels, {
    help: {
      async ask(_caller, value) {
        // Read before the running question is aborted: a conversation that is refused throws here
        // and leaves that question alone.
        const conversation = readConversation(value)
        // One question at a time: the window that asks anew has given the last one up.
        asking?.abort()
        const own = new AbortController()
        asking = own
        try {
          return await answer(conversation, own.signal)
        } finally {
          // A question that was replaced gets here after the new one has stored its controller.
          // Clearing without this comparison would take that one away, and `stop` could no longer
          // reach the new question.
          if (asking === own) asking = undefined
        }
      },
      stop: () => asking?.abort(),
    },
  })

  return {
    dispose() {
      stopServing()
      asking?.abort()
    },
  }
}

/**
 * Checks what a window has sent. Only the newest MAX_MESSAGES entries are looked at, so a
 * malformed older one does no harm, and a text that is too long keeps its beginning.
 */
function readConversation(value: unknown): Conversation {
  if (!Array.isArray(value)) return throwIpcError('INVALID_PARAMS', 'conversation must be a list')
  const conversation = value.slice(-MAX_MESSAGES).map((entry) => {
    const { role, text } = requireObject(entry, 'message')
    return {
      role: requireEnum(role, ['user', 'assistant'], 'role'),
      text: requireString(text, 'text').slice(0, MAX_MESSAGE_CHARS),
    }
  })
  const last = conversation.at(-1)
  // An empty list has no last message and is refused here too, like one that ends with the
  // assistant or with blanks.
  if (last?.role !== 'user' || !last.text.trim()) throwIpcError('INVALID_PARAMS', 'the conversation has no question')
  return conversation
}
