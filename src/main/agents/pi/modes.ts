import type { AgentStartOptions } from '../../engine/types'
import { ASK_TOOL, PLAN_TOOL } from './bridge'

const PLAN_INSTRUCTIONS = `You are planning, together with the user. Change nothing yet: the tools that write files are off, and commands may only look. Read what you need, and ask with ${ASK_TOOL} what only the user can decide. When the plan is complete, hand it over with ${PLAN_TOOL} and wait for the answer.`

/** What the user allows. A turn plans to its end when it began so, unless its plan is approved. */
export class PiModes {
  permissionMode: string
  planMode: boolean
  extraDirs: readonly string[]
  writableDirs: readonly string[]
  readonly #instructions: string | undefined
  readonly #place: string | undefined
  readonly #isReview: boolean
  #isPlanning: boolean

  constructor({ permissionMode, planMode = false, extraDirs = [], writableDirs = [], ...start }: AgentStartOptions) {
    this.permissionMode = permissionMode
    this.planMode = planMode
    this.#isPlanning = planMode
    this.extraDirs = extraDirs
    this.writableDirs = writableDirs
    this.#place = start.deviceHosted?.note
    this.#isReview = start.reviewMode ?? false
    this.#instructions = start.reviewMode ? undefined : start.userPrompt
  }

  get isPlanning(): boolean {
    return this.#isPlanning
  }

  /** No turn runs: what the user has chosen meanwhile holds from now on. */
  sync(): void {
    this.#isPlanning = this.planMode
  }

  leavePlan(): void {
    this.planMode = false
    this.#isPlanning = false
  }

  /** What pi's system prompt says of them. */
  get context() {
    const folders = [
      ...this.writableDirs.map((dir) => `${dir} (you may work there, too)`),
      ...this.extraDirs.map((dir) => `${dir} (to read)`),
    ]
    return {
      isPlanning: this.#isPlanning,
      isReview: this.#isReview,
      sections: {
        ...(this.#place && { place_of_work: this.#place }),
        ...(this.#instructions && { your_part: this.#instructions }),
        ...(this.#isPlanning && { plan_mode: PLAN_INSTRUCTIONS }),
        ...(folders.length && { more_folders: folders.join('\n') }),
      },
    }
  }
}
