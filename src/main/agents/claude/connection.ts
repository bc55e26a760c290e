import type { Options, SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import type { RegisterAgentProcess } from '../processes'
import type { AgentConnection } from '../shared/connection'
import { SETTINGS_ANSWER_LIMIT_MS } from '../shared/connection'
import { EventQueue } from '../shared/eventQueue'
import type { HostedPlace } from '../types'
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
  /** Where it runs, if that is on a host. */
  readonly place?: HostedPlace | undefined
  /** What it has to be told before a message, it is told here. The message waits for what comes back. */
  readonly onSend?: (message: ClaudeUserMessage) => Promise<unknown> | undefined
  readonly onMessage: (message: ClaudeMessage) => void
  /** The process has ended without being asked to; with the last that it said. */
  readonly onEnd: (explanation: string) => void
  /** However it ended. */
  readonly release: () => void
}

/** What is needed of a process that runs somewhere. */
interface Running {
  readonly exitCode: number | null
  readonly signalCode?: NodeJS.Signals | null
  kill(signal: NodeJS.Signals): boolean
  once(event: 'exit', listener: () => void): unknown
}

/** One running Claude Code process. It takes messages until it ends or is closed. */
export class ClaudeConnection implements AgentConnection<ClaudeUserMessage> {
  readonly query: ClaudeQuery
  readonly #request: ConnectionRequest
  readonly #input = new EventQueue<ClaudeUserMessage>()
  /** Until then a request waits. */
  readonly #whenReady: Promise<unknown>
  #child: Running | undefined
  #told: Promise<unknown> | undefined
  #errorOutput = ''
  #isClosed = false

  constructor(request: ConnectionRequest) {
    this.#request = request
    this.query = request.startQuery({
      prompt: this.#input,
      options: {
        ...request.options,
        spawnClaudeCodeProcess: (spawnOptions) => this.#start(spawnOptions),
      },
    })
    this.#whenReady = this.query.initializationResult()
    this.#whenReady.catch(() => {})
    void this.#read()
  }

  #start(spawnOptions: SpawnOptions) {
    const { sessionId, registerProcess, place } = this.#request
    const onStderr = createDebugOutputFilter(sessionId, (text) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-MAX_ERROR_OUTPUT)
    })
    const child = place
      ? startOnHost(place, spawnOptions, onStderr)
      : spawnObservedClaudeProcess({ spawnOptions, sessionId, registerProcess, onStderr })
    this.#child = child
    return child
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
    const told = this.#request.onSend?.(message)
    if (!told && !this.#told) return void this.#input.push(message)
    // One after the other, in their order.
    const earlier = this.#told
    const mine = Promise.allSettled([earlier, told]).then(() => {
      if (this.#told === mine) this.#told = undefined
      this.#input.push(message)
    })
    this.#told = mine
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
      // On a host the line can be what is slow, and the agent goes on with its work.
      if (limit.aborted && !this.#request.place) this.#child?.kill('SIGKILL')
      throw error
    }
  }

  async #read(): Promise<void> {
    let failure = ''
    try {
      for await (const message of this.query) {
        if (this.#isClosed) continue
        this.#request.onMessage(message)
        if (message.type === 'result') this.#request.place?.noteTurnEnd()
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

  /** Nobody here listens any more, and on its host the process goes on. */
  leave(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#request.place?.leave()
    this.#input.end()
    this.query.close()
    this.#request.release()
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

function startOnHost(
  place: HostedPlace,
  { command, args, cwd = '', env, signal }: SpawnOptions,
  onStderr: (text: string) => void,
) {
  const defined = Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined)
  const started = place.start({ command, args, cwd, env: Object.fromEntries(defined) }, onStderr)
  signal.addEventListener('abort', () => started.kill('SIGTERM'), { once: true })
  return started
}
