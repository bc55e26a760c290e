import { randomUUID } from 'node:crypto'
import type { AgentStartOptions } from '../../engine/types'
import type { Logger } from '../../foundation/types'
import { createRecordClearing } from '../shared/lostRecord'
import type { PiSessionFiles } from './sessionFiles'

/** pi's own record of a conversation, which a new process goes on with. */
export class PiConversation {
  /** The record is written under this id, now or with the first message. */
  id: string
  #isWritten: boolean
  readonly #clearStored: (id: string) => Promise<boolean>
  readonly #files: Pick<PiSessionFiles, 'find'>

  constructor(start: AgentStartOptions, files: Pick<PiSessionFiles, 'find'>, log: Logger) {
    this.#files = files
    this.#clearStored = createRecordClearing(start, log)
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
    if (!(await this.#clearStored(this.id))) {
      throw Object.assign(new Error("pi's record of this conversation is gone."), {
        reason: 'resume_session_not_found',
      })
    }
    this.id = randomUUID()
    this.#isWritten = false
    return true
  }
}
