import { randomUUID } from 'node:crypto'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { AgentVerdict, UserWords } from '../types'
import type { HostLease } from './appServer/hosts'

interface CodexReviewerOptions {
  readonly host: HostLease['host']
  /** As the conversation's own thread was opened. */
  readonly threadParams: () => Promise<JsonRecord>
  readonly log: Logger
}

const START_LIMIT_MS = 10_000
/** Codex' own reviewer may look into files before it decides. */
const REVIEW_LIMIT_MS = 60_000

/**
 * Codex' own reviewer. It works in a thread that holds nothing but the user's words: what the agent has read or said
 * can't speak for the user there.
 */
export class CodexReviewer {
  readonly #options: CodexReviewerOptions
  #threadId: Promise<string> | undefined
  /** A thread judges one command after the other. */
  readonly #inOrder = createWorkQueue()
  #isUnavailable = false

  constructor(options: CodexReviewerOptions) {
    this.#options = options
  }

  /** Null when it gives no verdict, from then on at once. */
  judge(command: string, cwd: string, said: UserWords, signal: AbortSignal): Promise<AgentVerdict | null> {
    return this.#inOrder(() => (this.#isUnavailable || signal.aborted ? null : this.#ask(command, cwd, said, signal)))
  }

  async #ask(command: string, cwd: string, said: UserWords, signal: AbortSignal): Promise<AgentVerdict | null> {
    const { host, log } = this.#options
    try {
      this.#threadId ??= this.#start()
      const threadId = await this.#threadId
      const call = { cmd: command, workdir: cwd, sandbox_permissions: 'require_escalated' }
      const toolCall = { type: 'function_call', name: 'exec_command', call_id: randomUUID() }
      const rootEvidence = {
        messages: said.text ? [{ role: 'user', text: said.text }] : [],
        missingUserInstructions: said.isIncomplete,
        missingAssistantContext: true,
      }
      const { assessment } = await host.request<{ assessment?: unknown }>(
        'thread/guardianReview',
        { threadId, toolCall: { ...toolCall, arguments: JSON.stringify(call) }, rootEvidence },
        { timeoutMs: REVIEW_LIMIT_MS },
      )
      if (!isRecord(assessment)) throw new Error('no assessment')
      const reason = textOf(assessment.rationale)
      return { verdict: assessment.outcome === 'allow' ? 'allow' : 'ask', ...(reason && { reason }) }
    } catch (error) {
      if (signal.aborted) return null
      this.#isUnavailable = true
      log.warn('Codex native Auto reviewer unavailable; keeping Auto with Marnu fallback', { error: errorText(error) })
      return null
    }
  }

  async #start(): Promise<string> {
    const params = { ...(await this.#options.threadParams()), ephemeral: true }
    const { thread } = await this.#options.host.request<{ thread: { id: string } }>('thread/start', params, {
      timeoutMs: START_LIMIT_MS,
    })
    return thread.id
  }

  async close(): Promise<void> {
    const threadId = await this.#threadId?.catch(() => undefined)
    // A process that has ended holds nothing any more.
    if (threadId) await this.#options.host.request('thread/unsubscribe', { threadId }).catch(() => undefined)
  }
}
