import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { ProcessLink } from '../shared/processLink'
import type { OpenClaude } from './openProcess'
import type { ClaudePermissionMode } from './protocol'

/** What the user allows, and the mode that the process is in. The two meet when no turn runs. */
export class ClaudeModes {
  permissionMode: string
  planMode: boolean
  readonly #link: ProcessLink<OpenClaude>
  /** As far as it is known. */
  #processMode: ClaudePermissionMode | undefined

  constructor(link: ProcessLink<OpenClaude>, permissionMode: string, planMode: boolean) {
    this.#link = link
    this.permissionMode = permissionMode
    this.planMode = planMode
  }

  get wanted(): ClaudePermissionMode {
    return this.planMode ? 'plan' : this.withoutPlan
  }

  /** What nobody has to decide is answered here: Claude Code refuses such a mode to some users, and can't enter it later on. */
  get withoutPlan(): ClaudePermissionMode {
    const { edits, decides } = rulesOfMode(this.permissionMode)
    return edits && decides !== 'nobody' ? 'acceptEdits' : 'default'
  }

  /** Whether the agent plans just now; null when it can't be told. */
  get isPlanning(): boolean | null {
    return this.#processMode === undefined ? null : this.#processMode === 'plan'
  }

  /** What the process says of itself. */
  remember(mode: string | undefined): void {
    if (mode === 'plan' || mode === 'default' || mode === 'acceptEdits') this.#processMode = mode
  }

  /** Claude Code goes on with what was planned. */
  leavePlan(): void {
    this.planMode = false
    this.#processMode = this.withoutPlan
  }

  async sync(): Promise<void> {
    if (this.wanted === this.#processMode) return
    const open = await this.#link.opened()
    const { wanted } = this
    if (!open || wanted === this.#processMode) return
    await open.connection.inTime(open.connection.query.setPermissionMode(wanted))
    this.#processMode = wanted
  }
}
