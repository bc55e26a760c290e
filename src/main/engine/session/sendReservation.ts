/** The one send that holds the session's next turn, from the call until the agent took the input or refused it. */
export class SendReservation {
  /** Aborted when the caller, a stop or the end of the session cancels the send. */
  readonly signal: AbortSignal
  /** Settles when the send was decided; true: the agent took the input. */
  readonly decided: Promise<boolean>
  readonly #cancelled = new AbortController()
  #decide: (accepted: boolean) => void = () => {}
  #giveUp: ((reason: Error) => void) | undefined

  constructor(callerSignal: AbortSignal | undefined) {
    this.signal = callerSignal ? AbortSignal.any([callerSignal, this.#cancelled.signal]) : this.#cancelled.signal
    this.decided = new Promise((resolve) => {
      this.#decide = resolve
    })
  }

  /** Asks the agent to leave the input; its answer still decides. */
  cancel(): void {
    this.#cancelled.abort()
  }

  /** Ends the send without waiting for an agent that is gone. */
  end(reason: Error): void {
    this.#cancelled.abort(reason)
    this.#giveUp?.(reason)
  }

  /** The agent's answer, or the end of the session. */
  answerOf(sent: Promise<void>): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#giveUp = reject
      sent.then(resolve, reject)
    })
  }

  release(accepted: boolean): void {
    this.#decide(accepted)
  }
}
