import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { TaskOutput } from '@marnu/maker-shared/subagents'
import type { AgentSessionHandle, RewindFilesResult } from '../types'
import type { ModelChange } from './modelChange'
import { requireCapability, requireOperation } from './sessionCapabilities'
import { sessionRunning } from './sessionError'
import type { PermissionModeState, PlanModeState, SessionModes } from './sessionModes'

/** The operations of a session that test what the agent can do and pass the call on. */
export abstract class HandleOperations {
  abstract readonly handle: AgentSessionHandle
  abstract readonly capabilities: AgentCapabilities
  abstract isTurnRunning(): boolean
  protected abstract readonly modes: SessionModes
  protected abstract readonly modelChange: ModelChange
  protected abstract ensureActive(): void

  get rights(): TurnRights {
    return this.modes.rights
  }

  get turnRights(): TurnRights {
    return this.modes.turnRights
  }

  get stablePermissionModeState(): PermissionModeState | null {
    return this.modes.stablePermissionModeState
  }

  get stablePlanModeState(): PlanModeState | null {
    return this.modes.stablePlanModeState
  }

  setPermissionMode(mode: string): Promise<void> {
    return this.modes.setPermissionMode(mode)
  }

  setPermissionModeTracked(mode: string): Promise<PermissionModeState> {
    return this.modes.setPermissionModeTracked(mode)
  }

  setPermissionModeIfUnchanged(expected: PermissionModeState, mode: string): Promise<boolean> {
    return this.modes.setPermissionModeIfUnchanged(expected, mode)
  }

  setPlanMode(enabled: boolean): Promise<void> {
    return this.modes.setPlanMode(enabled)
  }

  getPlanMode(): boolean {
    return this.modes.getPlanMode()
  }

  async setModel(model: string, providerId?: string | null): Promise<void> {
    this.ensureActive()
    await this.modelChange.set(model, providerId)
  }

  async setEffort(effort: string | null): Promise<void> {
    this.ensureActive()
    await requireOperation('setEffort', this.handle.setEffort).call(this.handle, effort)
  }

  async setFastMode(enabled: boolean): Promise<void> {
    this.ensureActive()
    await requireOperation('setFastMode', this.handle.setFastMode).call(this.handle, enabled)
  }

  /** Merges engine options into the running conversation. An undefined value removes its key. */
  async setVendorOptions(patch: Readonly<Record<string, unknown>>): Promise<void> {
    this.ensureActive()
    await requireOperation('setVendorOptions', this.handle.setVendorOptions).call(this.handle, patch)
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.ensureActive()
    await requireOperation('setExtraDirs', this.handle.setExtraDirs).call(this.handle, dirs)
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.ensureActive()
    requireCapability('writableDirs', this.capabilities.writableDirs)
    await requireOperation('writableDirs', this.handle.setWritableDirs).call(this.handle, dirs)
  }

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.ensureActive()
    await requireOperation('stopBackgroundTask', this.handle.stopBackgroundTask).call(this.handle, taskId)
  }

  async readTaskOutput(taskId: string): Promise<TaskOutput | null> {
    return (await this.handle.readTaskOutput?.(taskId)) ?? null
  }

  async compactSession(instructions?: string): Promise<boolean> {
    this.ensureActive()
    requireCapability('manualCompact', this.capabilities.manualCompact)
    const compact = requireOperation('manualCompact', this.handle.compactSession)
    const { noop = false } = await compact.call(this.handle, instructions)
    return !noop
  }

  async exportSessionHtml(outputPath?: string): Promise<string> {
    this.ensureActive()
    requireCapability('sessionHtmlExport', this.capabilities.sessionHtmlExport)
    return requireOperation('sessionHtmlExport', this.handle.exportSessionHtml).call(this.handle, outputPath)
  }

  async previewRewindFiles(userMessageId: string): Promise<RewindFilesResult> {
    requireCapability('rewind', this.capabilities.rewind)
    const preview = requireOperation('previewRewindFiles', this.handle.previewRewindFiles)
    this.ensureActive()
    return preview.call(this.handle, userMessageId)
  }

  async commitRewindFiles(userMessageId: string, priorAssistantId: string | null): Promise<RewindFilesResult> {
    requireCapability('rewind', this.capabilities.rewind)
    const commit = requireOperation('commitRewindFiles', this.handle.commitRewindFiles)
    this.ensureActive()
    if (this.isTurnRunning()) throw sessionRunning('会话进行中, 无法 rewind')
    return commit.call(this.handle, userMessageId, priorAssistantId)
  }
}
