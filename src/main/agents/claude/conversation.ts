import type { AgentStartOptions } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { createRecordClearing } from '../shared/lostRecord'

/** Where a new process goes on. */
export interface ClaudeResume {
  readonly sessionId: string
  /** In a copy of the conversation that ends with this message. */
  readonly at?: string
}

export interface ClaudeConversationOptions
  extends Pick<AgentStartOptions, 'resumeSessionId' | 'onInvalidResumeSession'> {
  /** Claude Code begins another record. */
  readonly noteTranscript: (sdkSessionId: string) => Promise<void>
}

/** Claude Code's own record of a conversation, as far as a new process can go on with it. */
export class ClaudeConversation {
  sessionId: string | undefined
  #resume: ClaudeResume | undefined
  /** It was stored for certain; a very short one may be lost with its process. */
  #isWritten: boolean
  readonly #clearStored: (sessionId: string) => Promise<boolean>
  readonly #start: ClaudeConversationOptions
  readonly #log: Logger

  constructor(start: ClaudeConversationOptions, log: Logger) {
    this.#start = start
    this.#log = log
    this.#clearStored = createRecordClearing(start, log)
    this.sessionId = start.resumeSessionId
    this.#resume = start.resumeSessionId ? { sessionId: start.resumeSessionId } : undefined
    this.#isWritten = this.#resume !== undefined
  }

  get resume(): ClaudeResume | undefined {
    return this.#resume
  }

  /** As the process calls the conversation: by another id when it has copied it. */
  noteId(sessionId: string): void {
    if (sessionId === this.sessionId) return
    this.sessionId = sessionId
    this.#start.noteTranscript(sessionId).catch((error) => {
      this.#log.warn('a record of Claude Code may outlive its session', { error: errorText(error) })
    })
  }

  noteBegun(): void {
    if (!this.#resume && this.sessionId) this.#resume = { sessionId: this.sessionId }
  }

  noteWritten(): void {
    if (!this.sessionId) return
    this.#resume = { sessionId: this.sessionId }
    this.#isWritten = true
  }

  goBackTo(messageUuid: string | null): void {
    this.#resume = this.sessionId && messageUuid ? { sessionId: this.sessionId, at: messageUuid } : undefined
    if (!this.#resume) this.sessionId = undefined
  }

  /** The message to go back to does not exist: the conversation goes on at its end. */
  forgetPlace(): void {
    if (this.#resume) this.#resume = { sessionId: this.#resume.sessionId }
  }

  /** Its record is gone. True when a new conversation may begin; for a stored one the engine decides that, once. */
  async replaceMissing(): Promise<boolean> {
    const missing = this.#resume?.sessionId
    if (!missing) return false
    if (this.#isWritten && !(await this.#clearStored(missing))) return false
    this.#resume = undefined
    this.sessionId = undefined
    this.#isWritten = false
    this.#log.info('invalid resume id cleared; switching to a fresh Claude conversation')
    return true
  }
}
