import type { ChildProcess } from 'node:child_process'
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorText } from '../../foundation/errorCode'
import type { RegisterAgentProcess } from '../processes'
import { EventQueue } from '../shared/eventQueue'
import { EXIT_LIMIT_MS, MAX_ERROR_OUTPUT } from './limits'
import { spawnObservedClaudeProcess } from './process'
import type { ClaudeMessage, ClaudeQuery, ClaudeUserMessage, StartClaudeQuery } from './protocol'

export interface ConnectionRequest {
  readonly startQuery: StartClaudeQuery
  readonly options: Options
  /** Marnu's session. */
  readonly sessionId: string
  readonly registerProcess?: RegisterAgentProcess
  readonly onMessage: (message: ClaudeMessage) => void
  /** The process has ended without being asked to; with the last that it said. */
  readonly onEnd: (explanation: string) => void
  /** However it ended. */
  readonly release: () => void
}

/** One running Claude Code process. It takes messages until it ends or is closed. */
export class ClaudeConnection {
  readonly query: ClaudeQuery
  readonly #request: ConnectionRequest
  readonly #input = new EventQueue<ClaudeUserMessage>()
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
            onStderr: (text) => {
              this.#errorOutput = (this.#errorOutput + text).slice(-MAX_ERROR_OUTPUT)
            },
          })
          return this.#child as ReturnType<typeof spawnObservedClaudeProcess>
        },
      },
    })
    void this.#read()
  }

  send(message: ClaudeUserMessage): void {
    this.#input.push(message)
  }

  async #read(): Promise<void> {
    let failure = ''
    try {
      for await (const message of this.query) {
        if (this.#isClosed) return
        this.#request.onMessage(message)
      }
    } catch (error) {
      failure = errorText(error)
    }
    if (this.#isClosed) return
    this.#isClosed = true
    this.#input.end()
    this.#request.release()
    this.#request.onEnd(redactSensitiveText(this.#errorOutput.trim() || failure))
  }

  /** Ends the process. Nothing more is reported. */
  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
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
