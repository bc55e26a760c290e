import type { AgentStartOptions } from '../../engine/types'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import { SETTINGS_ANSWER_LIMIT_MS } from '../shared/connection'
import type { ProcessLink } from '../shared/processLink'
import type { OpenPi } from './connection'

const THINKING_LEVELS: Readonly<Record<string, string>> = {
  none: 'off',
  minimal: 'minimal',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
  ultra: 'max',
}
/** pi's own choice where nobody has made one. It takes the nearest that the model knows. */
const DEFAULT_THINKING_LEVEL = 'medium'

/** The model and how much it thinks, as the user has chosen them. The process follows between the turns. */
export class PiSettings {
  model: string
  providerId: string | null
  #effort: string | null
  readonly #link: ProcessLink<OpenPi>
  /** What the process was told last. */
  #told: { readonly open: OpenPi; readonly choice: string } | undefined

  constructor({ model, providerId = null, effort }: AgentStartOptions, link: ProcessLink<OpenPi>) {
    this.model = model
    this.providerId = providerId
    this.#effort = effort
    this.#link = link
  }

  get thinkingLevel(): string {
    return (this.#effort && THINKING_LEVELS[this.#effort]) || DEFAULT_THINKING_LEVEL
  }

  setEffort(effort: string | null): void {
    this.#effort = effort
  }

  get #choice(): string {
    return JSON.stringify([this.model, this.providerId, this.thinkingLevel])
  }

  /** It was started with what holds now. */
  noteStarted(open: OpenPi): void {
    this.#told = { open, choice: this.#choice }
  }

  async sync(): Promise<void> {
    const open = await this.#link.opened()
    const choice = this.#choice
    if (!open || (this.#told?.open === open && this.#told.choice === choice)) return
    const limit = timeLimit(SETTINGS_ANSWER_LIMIT_MS)
    const isTold = await untilAborted(this.#tell(open), limit).catch((error) => {
      if (!limit.aborted) throw error
      return false
    })
    if (!isTold) return this.#link.markStale()
    this.#told = { open, choice }
  }

  /** False when only a new process can take it. */
  async #tell(open: OpenPi): Promise<boolean> {
    const level = this.thinkingLevel
    if (!(await open.setModel(this.model, this.providerId))) return false
    await open.connection.rpc.request({ type: 'set_thinking_level', level })
    return true
  }
}
