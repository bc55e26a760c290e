/*
 * Builds a task configuration from an untyped value, checking each field by itself, so a bad entry
 * costs only that entry. Nothing reports what was dropped, and a value without a usable field
 * gives an empty object. The permission mode is looked up in the filtered list, so
 * "bypassPermissions" is dropped just like an unknown word.
 */
import { type AgentKind, parseAgentKind } from '../agentKinds'
import { REASONING_EFFORTS, type ReasoningEffort } from '../modelCatalog'
import { PERMISSION_MODES, type PermissionMode } from '../permissionModes'
import { recordOf } from '../records'

/** What a plug-in starts by itself never has full access. */
export const GHOST_TASK_PERMISSION_MODES = PERMISSION_MODES.filter((mode) => mode !== 'bypassPermissions')

/** How the tasks of a plug-in run. What is missing is chosen when one starts. */
export interface GhostTaskConfig {
  readonly agentKind?: AgentKind
  readonly model?: string
  readonly effort?: ReasoningEffort
  readonly fastMode?: boolean
  readonly providerId?: string
  readonly permissionMode?: Exclude<PermissionMode, 'bypassPermissions'>
  readonly workingDir?: string
}

/** Without what can't be used. */
export function readGhostTaskConfig(value: unknown): GhostTaskConfig {
  const { agentKind, model, effort, fastMode, providerId, permissionMode, workingDir } = recordOf(value)
  // A null agent kind becomes undefined here, because the filter below removes undefined only.
  const fields = {
    agentKind: parseAgentKind(agentKind) ?? undefined,
    model: textWithin(model, 128),
    effort: REASONING_EFFORTS.find((one) => one === effort),
    fastMode: typeof fastMode === 'boolean' ? fastMode : undefined,
    providerId: textWithin(providerId, 128),
    permissionMode: GHOST_TASK_PERMISSION_MODES.find((one) => one === permissionMode),
    workingDir: textWithin(workingDir, 1024),
  }
  // Keys without a value are left out altogether: one holding undefined would overwrite a default
  // when spread over it.
  return Object.fromEntries(Object.entries(fields).filter(([, field]) => field !== undefined))
}

/**
 * Text that is too long is dropped, not cut; so is empty text.
 */
const textWithin = (value: unknown, max: number) =>
  typeof value === 'string' && value.length > 0 && value.length <= max ? value : undefined
