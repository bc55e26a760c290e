import type { ChildProcess } from 'node:child_process'
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import type { RegisterAgentProcess } from '../processes'
import type { AgentConnection } from '../shared/connection'
import { SETTINGS_ANSWER_LIMIT_MS } from '../shared/connection'
import { EventQueue } from '../shared/eventQueue'
import { createDebugOutputFilter } from './debugOutput'
import { CLOSING_INTERRUPT_LIMIT_MS, EXIT_LIMIT_MS, MAX_ERROR_OUTPUT, START_LIMIT_MS } from './limits'
import { spawnObservedClaudeProcess } from './process'
import type { ClaudeMessage, ClaudeQuery, ClaudeUserMessage, StartClaudeQuery } from './protocol'

export interface ConnectionRequest {
  readonly startQuery: StartClaudeQuery
  readonly options: Options
  /** Marnu's session. */
  readonly sessionId: string
  readonly registerProcess?: RegisterAgentProcess
  /** What it has to be told before a message, it is told here. */
  readonly onSend?: (message: ClaudeUserMessage) => void
  readonly onMessage: (message: ClaudeMessage) => void
  /** The process has ended without being asked to; with the last that it said. */
  readonly onEnd: (explanation: string) => void
  /** However it ended. */
  readonly release: () => void
}

/** One running Claude Code process. It takes messages until it ends or is closed. */
export class ClaudeConnection implements AgentConnection<ClaudeUserMessage> {
  readonly query: ClaudeQuery
  readonly #request: ConnectionRequest
  readonly #input = new EventQueue<ClaudeUserMessage>()
  /** Until then a request waits. */
  readonly #whenReady: Promise<unknown>
  #child: ChildProcess | undefined
  #errorOutput = ''
  #isClosed = false

  constructor(request: ConnectionRequest) {
    this.#request = request
    this.query = request.startQuery({
      prompt: this.#input,
      options: {
        ...request.options,
        spawnClaudeCodeProcess: (spawnOptions) => {
          this.#child = spawnObservedClaudeProcess({
            spawnOptions,
            sessionId: request.sessionId,
            registerProcess: request.registerProcess,
            onStderr: createDebugOutputFilter(request.sessionId, (text) => {
              this.#errorOutput = (this.#errorOutput + text).slice(-MAX_ERROR_OUTPUT)
            }),
          })
          return this.#child as ReturnType<typeof spawnObservedClaudeProcess>
        },
      },
    })
    this.#whenReady = this.query.initializationResult()
    this.#whenReady.catch(() => {})
    void this.#read()
  }

  async #interruptInTime(): Promise<void> {
    let late: NodeJS.Timeout | undefined
    const tooLong = new Promise<void>((resolve) => {
      late = setTimeout(resolve, CLOSING_INTERRUPT_LIMIT_MS)
    })
    // One that has ended, or does not listen, is ended all the same.
    await Promise.race([this.interrupt().catch(() => {}), tooLong])
    clearTimeout(late)
  }

  send(message: ClaudeUserMessage): void {
    this.#request.onSend?.(message)
    this.#input.push(message)
  }

  interrupt(): Promise<unknown> {
    return this.query.interrupt({ cancelQueued: true })
  }

  /** One that takes longer to change a setting does not listen any more. It ends, and the next one begins with all settings. */
  async inTime<T>(asked: Promise<T>): Promise<T> {
    asked.catch(() => {})
    await untilAborted(this.#whenReady, timeLimit(START_LIMIT_MS)).catch(() => {})
    const limit = timeLimit(SETTINGS_ANSWER_LIMIT_MS)
    try {
      return await untilAborted(asked, limit)
    } catch (error) {
      if (limit.aborted) this.#child?.kill('SIGKILL')
      throw error
    }
  }

  async #read(): Promise<void> {
    let failure = ''
    try {
      for await (const message of this.query) {
        if (!this.#isClosed) this.#request.onMessage(message)
      }
    } catch (error) {
      failure = errorText(error)
    }
    if (this.#isClosed) return
    this.#isClosed = true
    this.#input.end()
    this.#request.release()
    // What one printed that was killed from outside does not explain its end.
    const printed = this.#child?.signalCode ? '' : this.#errorOutput.trim()
    this.#request.onEnd(redactSensitiveText(printed || failure))
  }

  /**
   * Ends the process. Nothing more is reported. One that works would go on until its input is read to the end; interrupted,
   * it writes down how far it came.
   */
  async close(isWorking = false): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    if (isWorking) await this.#interruptInTime()
    this.#input.end()
    this.query.close()
    this.#request.release()
    const child = this.#child
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    await new Promise<void>((resolve) => {
      const late = setTimeout(() => child.kill('SIGKILL'), EXIT_LIMIT_MS)
      child.once('exit', () => {
        clearTimeout(late)
        resolve()
      })
    })
  }
}
