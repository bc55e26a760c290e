/*
 * Keeps the settings of one conversation and decides what a change costs. Most changes only wait
 * for the next turn, which reads them through turnParams; some mark the thread as stale through
 * the link, and narrower rights can also stop running work. The session supplies the callbacks for
 * that.
 */
import type { AgentStartOptions } from '../../engine/types'
import type { Logger } from '../../foundation/types'
import type { PendingInteractions } from '../shared/pendingInteractions'
import type { ProcessLink } from '../shared/processLink'
import type { OpenCodex } from './thread'
import {
  type CodexSettings,
  initialSettings,
  isNarrowerMode,
  mapPermissionToCodex,
  sandboxPolicy,
  turnParams,
} from './turnSettings'

export interface SettingsControlOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly link: ProcessLink<OpenCodex>
  readonly interactions: PendingInteractions
  readonly hasBackgroundWork: () => boolean
  readonly areToolsDisabled: () => boolean
  /** What was allowed for the session was allowed under the old mode. */
  readonly forgetGrants: () => void
  /** What runs may do more than it should now. */
  readonly stopWork: () => void
}

/** What the user has chosen for a conversation. Each turn is told all of it; what a thread has to know reopens the thread. */
export class SettingsControl {
  readonly #options: SettingsControlOptions
  /**
   * One object, changed in place, so whoever holds `current` sees later changes too.
   */
  readonly #settings: CodexSettings

  constructor(options: SettingsControlOptions) {
    this.#options = options
    this.#settings = initialSettings(options.start)
  }

  get current(): Readonly<CodexSettings> {
    return this.#settings
  }

  turnParams() {
    const settings = this.#settings
    const { start, link, areToolsDisabled } = this.#options
    // What the process knows is read at call time. With none open, it chooses no models and guards
    // no directories.
    return turnParams(settings, {
      workingDir: start.workingDir,
      isReview: start.reviewMode ?? false,
      toolsDisabled: areToolsDisabled(),
      choosesModels: link.current?.choosesModels ?? false,
      guardedDirs: link.current?.guardedDirs ?? [],
    })
  }

  plainSandbox() {
    const { permissionMode, writableDirs } = this.#settings
    // Review mode is mapped like 'ask', whatever mode is stored.
    const { sandbox } = mapPermissionToCodex(this.#options.start.reviewMode ? 'ask' : permissionMode)
    return sandboxPolicy(sandbox, writableDirs)
  }

  /**
   * Leaving out the provider keeps the present one, while null replaces it: on provider A,
   * `setModel(m)` stays with A and `setModel(m, null)` stores null.
   */
  setModel(model: string, providerId: string | null = this.#settings.providerId): void {
    const { link, hasBackgroundWork } = this.#options
    const settings = this.#settings
    if (model === settings.model && providerId === settings.providerId) return
    // With no process open there is nothing to reach, so the change counts as reached. The check
    // comes before the assignment, so a refused change leaves the settings as they were.
    const isReached = link.current?.setModel(model, providerId) ?? true
    if (!isReached && hasBackgroundWork()) {
      throw new Error('These models need another process, and Codex still works in the background. Stop that first.')
    }
    Object.assign(settings, { model, providerId })
    // The thread knows the size of the model's context window.
    link.markStale()
  }

  setEffort(effort: string | null): void {
    this.#settings.effort = effort
  }

  setFastMode(isFast: boolean): void {
    this.#settings.fastMode = isFast
  }

  setPlanMode(isPlanning: boolean): void {
    if (!this.#options.start.reviewMode) this.#settings.planMode = isPlanning
  }

  setExtraDirs(dirs: readonly string[]): void {
    this.#settings.extraDirs = [...dirs]
  }

  setWritableDirs(dirs: readonly string[]): void {
    // Narrower means that an old entry is missing from the new list: [a, b] to [a, c] is, [a] to
    // [a, b] is not. Entries are compared as strings, so replacing a folder by its parent counts
    // too.
    const isNarrower = this.#settings.writableDirs.some((dir) => !dirs.includes(dir))
    this.#settings.writableDirs = [...dirs]
    if (isNarrower) this.#options.stopWork()
  }

  async setPermissionMode(mode: string): Promise<void> {
    const { start, log, interactions, link, forgetGrants, stopWork } = this.#options
    if (start.reviewMode) return log.info('setPermissionMode ignored for host-owned hard read-only session')
    const before = this.#settings.permissionMode
    if (mode === before) return
    this.#settings.permissionMode = mode
    interactions.changeMode(mode)
    // A wider mode ends here: the grants and the running work may stay.
    if (!isNarrowerMode(mode, before)) return
    forgetGrants()
    // Subagents keep what held when the thread was opened.
    link.markStale()
    const hasSameSandbox = mapPermissionToCodex(mode).sandbox === mapPermissionToCodex(before).sandbox
    // A narrower mode with the same sandbox leaves running work alone.
    if (!hasSameSandbox) stopWork()
  }
}
