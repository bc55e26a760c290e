import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { modeOfReach, narrowest, rightsOfMode, type TurnRights } from '@marnu/maker-shared/authority'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Logger } from '../../foundation/types'
import { type AgentSessionHandle, NotSupportedError } from '../types'
import type { HostTurnLeases } from './hostTurnLeases'
import { requireCapability, requireOperation } from './sessionCapabilities'

export interface PermissionModeState {
  readonly mode: string
  /** Rises by one with every applied change. */
  readonly generation: number
}

export interface PlanModeState {
  readonly enabled: boolean
  readonly generation: number
}

interface SessionModesOptions {
  readonly sessionId: string
  readonly handle: AgentSessionHandle
  readonly capabilities: AgentCapabilities
  readonly leases: HostTurnLeases
  readonly logger: Logger
  readonly permissionMode: string
  readonly planMode: boolean
  readonly ensureActive: () => void
  readonly isActive: () => boolean
}

const NO_LIMIT: TurnRights = rightsOfMode('bypassPermissions')

/**
 * Permission mode and plan mode of a session. Changes run one after the other; a failed one stops none behind it. A turn can
 * hold the agent to less than the mode that the user has chosen.
 */
export class SessionModes {
  #permission: PermissionModeState
  /** What the agent works in: the chosen mode, or less. */
  #modeInForce: string
  #turnRights = NO_LIMIT
  readonly #tracked = new Chain()
  readonly #external = new Chain()
  #planMode: boolean
  #planModeGeneration = 0
  #planModeChangesInFlight = 0
  readonly #options: SessionModesOptions

  constructor(options: SessionModesOptions) {
    this.#options = options
    this.#permission = { mode: options.permissionMode, generation: 0 }
    this.#modeInForce = options.permissionMode
    this.#planMode = options.planMode
  }

  get rights(): TurnRights {
    return narrowest(this.#turnRights, rightsOfMode(this.#permission.mode))
  }

  get turnRights(): TurnRights {
    return this.#turnRights
  }

  /**
   * `isFree`: nothing of an earlier turn works or waits that had less. Until then a turn gets no more than that: a wider
   * mode would allow what is still open. What joins a running turn begins none, but counts for it in the same way.
   */
  async beginTurn(rights: TurnRights, isFree: boolean): Promise<TurnRights> {
    this.#turnRights = isFree ? narrowest(rights) : narrowest(this.#turnRights, rights)
    await this.#tracked.run(async () => {
      const { mode } = this.#permission
      if (this.#limit(mode) !== this.#modeInForce) await this.#putInForce(mode)
    })
    return this.rights
  }

  /** Null while the mode can't be relied upon. */
  get stablePermissionModeState(): PermissionModeState | null {
    const isChanging = this.#tracked.inFlight > 0 || this.#external.inFlight > 0
    return this.#options.isActive() && !isChanging ? this.#permission : null
  }

  get stablePlanModeState(): PlanModeState | null {
    const { handle, capabilities, isActive } = this.#options
    if (!isActive() || this.#planModeChangesInFlight) return null
    const generation = this.#planModeGeneration
    if (!capabilities.planMode?.supported) return { enabled: false, generation }
    const enabled = handle.getExecutionPlanMode ? handle.getExecutionPlanMode() : this.#planMode
    return enabled === null ? null : { enabled, generation }
  }

  getPlanMode(): boolean {
    return this.#options.handle.getExecutionPlanMode?.() ?? this.#planMode
  }

  /** The entry for users and the host. Waits for host-owned work that this mode would make unsafe. */
  async setPermissionMode(mode: string): Promise<void> {
    this.#assertPermissionModeSupported(mode)
    const { leases } = this.#options
    await this.#external.run(async () => {
      if (leases.forbids(mode)) await leases.allReleased()
      await this.setPermissionModeTracked(mode)
    })
  }

  async setPermissionModeTracked(mode: string): Promise<PermissionModeState> {
    this.#assertPermissionModeSupported(mode)
    return this.#tracked.run(async () => {
      const fromMode = this.#permission.mode
      const state = await this.#applyPermissionMode(mode)
      const { sessionId, handle, logger } = this.#options
      logger.info('audit: session permission mode changed', {
        operation: 'session_permission_mode_change',
        sessionId,
        agentKind: handle.agentKind,
        fromMode,
        toMode: mode,
        generation: state.generation,
        ...(rulesOfMode(mode).decides === 'nobody' && fromMode !== mode && { widenedToBypass: true }),
      })
      return state
    })
  }

  /** False when the mode is no longer the expected one, or is just being changed. */
  async setPermissionModeIfUnchanged(expected: PermissionModeState, mode: string): Promise<boolean> {
    this.#assertPermissionModeSupported(mode)
    if (this.#external.inFlight) return false
    return this.#tracked.run(async () => {
      this.#options.ensureActive()
      const { mode: current, generation } = this.#permission
      if (current !== expected.mode || generation !== expected.generation) return false
      await this.#applyPermissionMode(mode)
      return true
    })
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    const { handle, capabilities, ensureActive } = this.#options
    ensureActive()
    requireCapability('planMode', capabilities.planMode)
    const change = requireOperation('planMode', handle.setPlanMode)
    if (!this.#planModeChangesInFlight && this.getPlanMode() === enabled) return
    this.#planModeGeneration += 1
    this.#planModeChangesInFlight += 1
    try {
      await change.call(handle, enabled)
      this.#planMode = enabled
    } finally {
      this.#planModeChangesInFlight -= 1
    }
  }

  async #applyPermissionMode(mode: string): Promise<PermissionModeState> {
    await this.#putInForce(mode)
    this.#permission = { mode, generation: this.#permission.generation + 1 }
    return this.#permission
  }

  async #putInForce(chosen: string): Promise<void> {
    const { handle, ensureActive } = this.#options
    ensureActive()
    const mode = this.#limit(chosen)
    await requireOperation('setPermissionMode', handle.setPermissionMode).call(handle, mode)
    this.#modeInForce = mode
  }

  /** As much of a mode as the turn allows. Without tools there is nothing to ask for. */
  #limit(mode: string): string {
    const most = rightsOfMode(mode)
    const { reach } = narrowest(this.#turnRights, most)
    if (reach === most.reach) return mode
    return modeOfReach(reach)
  }

  #assertPermissionModeSupported(mode: string): void {
    const { capabilities, handle, ensureActive } = this.#options
    ensureActive()
    const offered = capabilities.permissionModes.map(({ id }) => id)
    if (!offered.includes(mode)) {
      const message = `Available: ${offered.join(', ')}`
      throw new NotSupportedError(`permissionMode='${mode}'`, { supported: false, reason: 'sdk-missing', message })
    }
    requireCapability('setPermissionModeMidSession', capabilities.setPermissionModeMidSession)
    requireOperation('setPermissionMode', handle.setPermissionMode)
  }
}

/** Runs steps one after the other, whether or not those before them worked. */
class Chain {
  inFlight = 0
  readonly #inOrder = createWorkQueue()

  async run<T>(step: () => Promise<T>): Promise<T> {
    this.inFlight += 1
    try {
      return await this.#inOrder(step)
    } finally {
      this.inFlight -= 1
    }
  }
}
