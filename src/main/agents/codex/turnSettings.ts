import type { AgentStartOptions } from '../../engine/types'

/** What the user has chosen for a conversation. */
export interface CodexSettings {
  model: string
  providerId: string | null
  effort: string | null
  fastMode: boolean
  permissionMode: string
  planMode: boolean
  /** Beside the working directory: folders to read, and folders to work in. */
  extraDirs: readonly string[]
  writableDirs: readonly string[]
}

export const initialSettings = (start: AgentStartOptions): CodexSettings => ({
  model: start.model,
  providerId: start.providerId ?? null,
  effort: start.effort,
  fastMode: start.fastMode ?? false,
  permissionMode: start.permissionMode,
  planMode: start.planMode ?? false,
  extraDirs: start.extraDirs ?? [],
  writableDirs: start.writableDirs ?? [],
})

export interface CodexPermissions {
  readonly approvalPolicy: 'never' | 'on-request' | 'untrusted'
  readonly sandbox: 'read-only' | 'workspace-write' | 'danger-full-access'
  readonly approvalsReviewer: 'user' | 'auto_review'
}

/**
 * Without a reviewer named, Codex may leave the user out of it. Where all is allowed it may still ask, which is answered for
 * the user: with the policy "never" it would refuse whatever a model asks a permission for.
 */
export function mapPermissionToCodex(mode: string): CodexPermissions {
  if (mode === 'bypassPermissions') {
    return { approvalPolicy: 'on-request', sandbox: 'danger-full-access', approvalsReviewer: 'user' }
  }
  const approvalsReviewer = mode === 'auto' ? 'auto_review' : 'user'
  return { approvalPolicy: 'on-request', sandbox: 'workspace-write', approvalsReviewer }
}

/** A review only looks; a turn without tools may not even look without being asked. */
export function turnPermissions(mode: string, turn: { readonly isReview: boolean; readonly toolsDisabled: boolean }) {
  if (turn.isReview) return { approvalPolicy: 'never', sandbox: 'read-only', approvalsReviewer: 'user' } as const
  if (turn.toolsDisabled) {
    return { approvalPolicy: 'untrusted', sandbox: 'read-only', approvalsReviewer: 'user' } as const
  }
  return mapPermissionToCodex(mode)
}

export function sandboxPolicy(sandbox: CodexPermissions['sandbox'], writableRoots: readonly string[]) {
  if (sandbox === 'danger-full-access') return { type: 'dangerFullAccess' }
  if (sandbox === 'read-only') return { type: 'readOnly', networkAccess: false }
  const temporary = { excludeTmpdirEnvVar: false, excludeSlashTmp: false }
  return { type: 'workspaceWrite', writableRoots, networkAccess: false, ...temporary }
}

/** The settings of a turn. Codex keeps them for the next ones, so all are stated each time. */
export function turnParams(
  settings: CodexSettings,
  { model, ...turn }: { readonly model: string; readonly isReview: boolean; readonly toolsDisabled: boolean },
) {
  const { approvalPolicy, approvalsReviewer, sandbox } = turnPermissions(settings.permissionMode, turn)
  return {
    approvalPolicy,
    approvalsReviewer,
    sandboxPolicy: sandboxPolicy(sandbox, settings.writableDirs),
    serviceTier: settings.fastMode ? FAST_TIER : null,
    collaborationMode: {
      mode: settings.planMode ? 'plan' : 'default',
      settings: { model, reasoning_effort: settings.effort, developer_instructions: null },
    },
  }
}

const FAST_TIER = 'priority'
