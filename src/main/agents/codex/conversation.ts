import type { AgentStartOptions, CodexThreadClaim } from '../../engine/types'
import type { Logger } from '../../foundation/types'
import { createRecordClearing } from '../shared/lostRecord'

type Start = Pick<AgentStartOptions, 'resumeSessionId' | 'onInvalidResumeSession' | 'claimCodexThread'>

/** The thread in which Codex keeps a conversation, as far as it can go on with it. */
export class CodexConversation {
  /** The thread that a new connection goes on with. */
  threadId: string | undefined
  /** Set: a new thread takes the place of this one, with all that was said but so many messages at the end. */
  saidAgain: number | undefined
  /** It was stored for certain. */
  #isWritten: boolean
  readonly #clearStored: (threadId: string) => Promise<boolean>
  #claim: CodexThreadClaim | undefined
  readonly #start: Start
  readonly #log: Logger

  constructor(start: Start, log: Logger) {
    this.#start = start
    this.#log = log
    this.#clearStored = createRecordClearing(start, log)
    this.threadId = start.resumeSessionId
    this.#isWritten = start.resumeSessionId !== undefined
  }

  /** Throws while another conversation has the thread. */
  claim(threadId: string): void {
    if (threadId !== this.threadId) this.saidAgain = undefined
    if (this.#claim) this.#claim.moveTo(threadId)
    else this.#claim = this.#start.claimCodexThread?.(threadId)
  }

  release(): void {
    this.#claim?.release()
  }

  /** Before its first turn a thread can't be resumed. */
  noteBegun(threadId: string): void {
    this.threadId = threadId
  }

  noteWritten(): void {
    this.#isWritten = true
  }

  /** Its record is gone. True when a new one may begin; for a stored one the engine decides that, once. */
  async replaceMissing(): Promise<boolean> {
    const missing = this.threadId
    if (!missing || (this.#isWritten && !(await this.#clearStored(missing)))) return false
    this.threadId = undefined
    this.#isWritten = false
    this.#log.info('the thread is gone; a new one takes its place', { threadId: missing })
    return true
  }
}
