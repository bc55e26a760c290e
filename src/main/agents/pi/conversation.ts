import { randomUUID } from 'node:crypto'
import type { AgentStartOptions } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { PiSessionFiles } from './sessionFiles'

/** pi's own record of a conversation, which a new process goes on with. */
export class PiConversation {
  /** The record is written under this id, now or with the first message. */
  id: string
  #isWritten: boolean
  #wasReplaced = false
  readonly #start: AgentStartOptions
  readonly #files: PiSessionFiles
  readonly #log: Logger

  constructor(start: AgentStartOptions, files: PiSessionFiles, log: Logger) {
    this.#start = start
    this.#files = files
    this.#log = log
    this.id = start.resumeSessionId ?? randomUUID()
    this.#isWritten = start.resumeSessionId !== undefined
  }

  /** Undefined while there is nothing to go on with. */
  get writtenId(): string | undefined {
    return this.#isWritten ? this.id : undefined
  }

  noteWritten(): void {
    this.#isWritten = true
  }

  /** True when the record was lost and a new one begins. The engine decides whether it may, once. */
  async restartIfLost(): Promise<boolean> {
    if (!this.#isWritten || (await this.#files.find(this.id))) return false
    if (!(await this.#clearStored())) {
      throw Object.assign(new Error("pi's record of this conversation is gone."), {
        reason: 'resume_session_not_found',
      })
    }
    this.id = randomUUID()
    this.#isWritten = false
    return true
  }

  async #clearStored(): Promise<boolean> {
    const { onInvalidResumeSession } = this.#start
    if (this.#wasReplaced || !onInvalidResumeSession) return false
    this.#wasReplaced = true
    try {
      return await onInvalidResumeSession(this.id)
    } catch (error) {
      this.#log.warn('the id of a lost conversation could not be cleared', { error: errorText(error) })
      return false
    }
  }
}
