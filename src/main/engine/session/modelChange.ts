import type { Logger } from '../../foundation/types'
import type { AgentSessionHandle } from '../types'
import { requireOperation } from './sessionCapabilities'

interface ModelChangeOptions {
  readonly handle: Pick<AgentSessionHandle, 'setModel'>
  readonly providerId: string | null
  readonly isTurnRunning: () => boolean
  readonly logger: Pick<Logger, 'warn'>
}

interface ModelChoice {
  readonly model: string
  readonly providerId: string | null
}

/** The model of a session. One that is reached with another login is not for the turn that runs: the next begins with it. */
export class ModelChange {
  readonly #options: ModelChangeOptions
  #providerId: string | null
  #waiting: ModelChoice | undefined
  #applying: Promise<void> | undefined

  constructor(options: ModelChangeOptions) {
    this.#options = options
    this.#providerId = options.providerId
  }

  async set(model: string, providerId: string | null = this.#providerId): Promise<void> {
    const { handle, isTurnRunning } = this.#options
    requireOperation('setModel', handle.setModel)
    const choice = { model, providerId }
    const mustWait = providerId !== this.#providerId && isTurnRunning()
    this.#waiting = mustWait ? choice : undefined
    if (!mustWait) await this.#tell(choice)
  }

  /** The turn is over. What does not work now is tried again with the next one, which tells of it. */
  endTurn(): void {
    this.apply().catch((error) => this.#options.logger.warn('the chosen model waits for the next turn', { error }))
  }

  /** Resolves when the agent knows the choice that waited. */
  apply(): Promise<void> {
    this.#applying ??= this.#applyWaiting().finally(() => {
      this.#applying = undefined
    })
    return this.#applying
  }

  async #applyWaiting(): Promise<void> {
    const choice = this.#waiting
    if (!choice) return
    this.#waiting = undefined
    try {
      await this.#tell(choice)
    } catch (error) {
      this.#waiting ??= choice
      throw error
    }
  }

  async #tell({ model, providerId }: ModelChoice): Promise<void> {
    const { handle } = this.#options
    await requireOperation('setModel', handle.setModel).call(handle, model, providerId)
    this.#providerId = providerId
  }
}
