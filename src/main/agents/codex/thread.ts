import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { AgentConnection, OpenProcess } from '../shared/connection'
import { AppServerError } from './appServer/appServerClient'
import type { HostLease } from './appServer/hosts'
import type { CodexTurn } from './appServer/protocol'
import type { CodexReviewer } from './ownReviewer'

export type CodexInputPart =
  | { readonly type: 'text'; readonly text: string; readonly text_elements: readonly [] }
  | { readonly type: 'image'; readonly url: string }

export interface CodexInput {
  /** Comes back with the item that stands for the message. */
  readonly id: string
  readonly parts: readonly CodexInputPart[]
}

export const textInput = (text: string): CodexInputPart => ({ type: 'text', text, text_elements: [] })

/** A thread that a Codex process serves, with its way to the models. */
export interface OpenCodex extends OpenProcess<CodexInput> {
  readonly connection: CodexThread
  readonly usesOwnLogin: boolean
  /** The providers of the models that only subagents have, by the model's id. */
  readonly subagentModels: ReadonlyMap<string, string>
  /** The agent decides which model each of its subagents gets. */
  readonly choosesModels: boolean
  /** Beside the working directory: where the thread knows that commands may write, and what is protected there. */
  readonly guardedDirs: readonly string[]
  readonly reviewer: CodexReviewer
  /** False: these models can only be reached by opening the thread anew. */
  setModel(model: string, providerId: string | null): boolean
  /** Opens the thread of a subagent once more; false when Codex doesn't know it any more. */
  reopen(threadId: string): Promise<boolean>
}

export interface CodexThreadOptions {
  readonly id: string
  readonly lease: HostLease
  readonly log: Logger
  /** Read for each message that begins a turn. */
  readonly turnParams: () => Readonly<Record<string, unknown>>
  /** What the thread may do, in words that a terminal knows as well. */
  readonly plainSandbox: () => Readonly<Record<string, unknown>>
  /** Codex won't take this message. */
  readonly onRefused: (inputId: string, error: Error) => void
  readonly onAccepted: (inputId: string) => void
  /** However it ended. */
  readonly release: () => void
}

/** Codex answers these at once, unless it hangs. */
const REQUEST_LIMIT_MS = 60_000
const CLOSE_LIMIT_MS = 3000
const BEGIN_LIMIT_MS = 2000
const BEGIN_INTERVAL_MS = 30

/** One conversation on a Codex process that may serve others as well. */
export class CodexThread implements AgentConnection<CodexInput> {
  readonly id: string
  /** The turn that Codex is in. */
  turnId: string | undefined
  readonly #options: CodexThreadOptions
  #starts: Promise<unknown> = Promise.resolve()
  #closed: Promise<void> | undefined

  constructor(options: CodexThreadOptions) {
    this.id = options.id
    this.#options = options
  }

  get host() {
    return this.#options.lease.host
  }

  /** Begins a turn, or joins the one that runs. */
  send({ id, parts }: CodexInput): void {
    const { turnParams, onRefused, onAccepted } = this.#options
    const params = { threadId: this.id, clientUserMessageId: id, input: parts, ...turnParams() }
    this.#starts = this.host.request<{ turn: CodexTurn }>('turn/start', params, { timeoutMs: REQUEST_LIMIT_MS }).then(
      ({ turn }) => {
        if (this.#closed) return this.#interruptBeginning(turn.id)
        return onAccepted(id)
      },
      (error) => {
        if (!this.#closed) onRefused(id, error)
      },
    )
  }

  /** Joins this turn and no other one. Rejects when Codex won't take the message. */
  async steer({ id, parts }: CodexInput, expectedTurnId: string): Promise<void> {
    const params = { threadId: this.id, expectedTurnId, clientUserMessageId: id, input: parts }
    await this.host.request('turn/steer', params, { timeoutMs: REQUEST_LIMIT_MS })
  }

  async interrupt(): Promise<void> {
    if (this.turnId) await this.interruptThread(this.id, this.turnId)
  }

  /** Begins a turn in the thread of a subagent. False: only the agent that began it may do so. */
  async startTurnOf(threadId: string, text: string): Promise<boolean> {
    const { collaborationMode: _, additionalContext: __, ...params } = this.#options.turnParams()
    const input = [textInput(text)]
    try {
      await this.host.request('turn/start', { ...params, threadId, input }, { timeoutMs: REQUEST_LIMIT_MS })
      return true
    } catch (error) {
      if (error instanceof AppServerError && /input is not allowed/.test(error.reason)) return false
      throw error
    }
  }

  /**
   * Stops a subagent and lets go of its thread, which keeps what it was allowed for as long as it is open. Its agent
   * opens it again when it needs it, with what holds then.
   */
  async leaveSubagent(threadId: string, { isWorking }: { readonly isWorking: boolean }): Promise<void> {
    try {
      if (isWorking) await this.#interruptSubagent(threadId)
    } finally {
      // Its turn may just have ended by itself.
      await this.host.request('thread/unsubscribe', { threadId }, { timeoutMs: CLOSE_LIMIT_MS })
    }
  }

  /** One that was just begun has no turn yet. */
  async #interruptSubagent(threadId: string): Promise<void> {
    for (const until = Date.now() + BEGIN_LIMIT_MS; Date.now() < until; await wait(BEGIN_INTERVAL_MS)) {
      const turn = await this.readLastTurn(threadId)
      if (turn?.status === 'inProgress') return void (await this.interruptThread(threadId, turn.id))
      if (turn) return
    }
  }

  /** Codex reads this with the next message. */
  async tell(text: string): Promise<void> {
    const items = [{ type: 'message', role: 'developer', content: [{ type: 'input_text', text }] }]
    await this.host.request('thread/inject_items', { threadId: this.id, items })
  }

  interruptThread(threadId: string, turnId: string): Promise<unknown> {
    return this.host.request('turn/interrupt', { threadId, turnId }, { timeoutMs: REQUEST_LIMIT_MS })
  }

  noteLoginRefused(reason: string): void {
    this.#options.lease.noteLoginRefused(reason)
  }

  /** Ends a command that runs beside the turns. */
  async endCommand(itemId: string): Promise<void> {
    const { id: threadId } = this
    const list = await this.host.request<{
      data: readonly { readonly itemId: string; readonly processId: string }[]
    }>('thread/backgroundTerminals/list', { threadId })
    const { processId } = list.data.find((terminal) => terminal.itemId === itemId) ?? {}
    if (processId) await this.host.request('thread/backgroundTerminals/terminate', { threadId, processId })
  }

  async readLastTurn(threadId = this.id): Promise<CodexTurn | undefined> {
    const params = { threadId, limit: 1 }
    const { data } = await this.host.request<{ data: readonly CodexTurn[] }>('thread/turns/list', params)
    return data[0]
  }

  /** Codex can't stop a turn that it has accepted and not begun. */
  async #interruptBeginning(turnId: string): Promise<void> {
    for (const until = Date.now() + BEGIN_LIMIT_MS; ; await wait(BEGIN_INTERVAL_MS)) {
      try {
        return void (await this.interruptThread(this.id, turnId))
      } catch (error) {
        if (Date.now() > until) throw error
      }
    }
  }

  /** Leaves the process to the others that it serves. */
  close(isWorking = false): Promise<void> {
    this.#closed ??= this.#close(isWorking)
    return this.#closed
  }

  async #close(isWorking: boolean): Promise<void> {
    const { log, release } = this.#options
    const { host } = this
    if (!host.isRetired) {
      const left = this.#leave(isWorking).catch((error) => {
        log.debug('the thread could not be left', { threadId: this.id, error: errorText(error) })
      })
      let late: NodeJS.Timeout | undefined
      const tooLong = new Promise<void>((resolve) => {
        late = setTimeout(resolve, CLOSE_LIMIT_MS)
      })
      await Promise.race([left, tooLong])
      clearTimeout(late)
    }
    release()
  }

  async #leave(isWorking: boolean): Promise<void> {
    // A turn that is just beginning would go on without anybody to stop it.
    await this.#starts
    // It may end at the same moment.
    if (isWorking || this.turnId) await this.interrupt().catch(() => undefined)
    // They would run on with nobody to see them.
    await this.host.request('thread/backgroundTerminals/clean', { threadId: this.id }, { timeoutMs: CLOSE_LIMIT_MS })
    // Codex opens a thread only where it finds the profile that was chosen last.
    const sandboxPolicy = this.#options.plainSandbox()
    await this.host.request('thread/settings/update', { threadId: this.id, sandboxPolicy }).catch((error) => {
      this.#options.log.debug('the thread keeps its profile', { threadId: this.id, error: errorText(error) })
    })
    await this.host.request('thread/unsubscribe', { threadId: this.id }, { timeoutMs: CLOSE_LIMIT_MS })
  }
}
