import { type PermissionMode, rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { AgentStartOptions } from '../../engine/types'
import { inSandbox } from './sandbox/profiles'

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
  /** Codex asks the app, which knows what always is the user's decision, before it asks Codex' own reviewer. */
  readonly approvalsReviewer: 'user'
}

const ON_REQUEST = { approvalPolicy: 'on-request', approvalsReviewer: 'user' } as const

/** From the least to the most. Codex asks for whatever its sandbox doesn't let through. */
const PERMISSIONS: Readonly<Record<string, CodexPermissions>> = {
  ask: { ...ON_REQUEST, sandbox: 'read-only' },
  acceptEdits: { ...ON_REQUEST, sandbox: 'workspace-write' },
  auto: { ...ON_REQUEST, sandbox: 'workspace-write' },
  // With the policy "never" Codex would refuse whatever a model asks a permission for. The app answers in the user's place.
  bypassPermissions: { ...ON_REQUEST, sandbox: 'danger-full-access' },
} satisfies Record<PermissionMode, CodexPermissions>

export const PERMISSION_MODES = Object.keys(PERMISSIONS)

export const mapPermissionToCodex = (mode: string): CodexPermissions =>
  PERMISSIONS[mode] ?? { ...ON_REQUEST, sandbox: 'read-only' }

export const isNarrowerMode = (mode: string, before: string): boolean =>
  PERMISSION_MODES.indexOf(mode) < PERMISSION_MODES.indexOf(before)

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

interface TurnFacts {
  readonly isReview: boolean
  readonly toolsDisabled: boolean
  readonly workingDir: string
  /** The agent decides which model each of its subagents gets. */
  readonly choosesModels: boolean
  /** Those that the thread knows. Codex asks before it writes into other folders. */
  readonly guardedDirs: readonly string[]
}

/** The settings of a turn. Codex keeps them for the next ones, so all are stated each time. */
export function turnParams(settings: CodexSettings, { workingDir, choosesModels, guardedDirs, ...turn }: TurnFacts) {
  const { approvalPolicy, approvalsReviewer, sandbox } = turnPermissions(settings.permissionMode, turn)
  const chooseSandbox = () => {
    const { permissionMode, extraDirs, writableDirs } = settings
    if (turn.isReview || turn.toolsDisabled) return inSandbox('read', [workingDir, ...extraDirs, ...writableDirs])
    if (sandbox === 'read-only') return inSandbox('ask', [workingDir, ...extraDirs, ...writableDirs])
    const known = [workingDir, ...writableDirs.filter((dir) => guardedDirs.includes(dir))]
    return inSandbox(rulesOfMode(permissionMode).decides === 'reviewer' ? 'auto' : 'acceptEdits', known)
  }
  return {
    approvalPolicy,
    approvalsReviewer,
    ...(IS_WINDOWS || sandbox === 'danger-full-access'
      ? { sandboxPolicy: sandboxPolicy(sandbox, settings.writableDirs) }
      : chooseSandbox()),
    // Codex tells the model when it has changed.
    additionalContext: {
      ...(settings.extraDirs.length && { folders: fromApp(describeFolders(settings.extraDirs)) }),
      ...(choosesModels && { subagents: fromApp(CHOICE_OF_MODELS) }),
    },
    serviceTier: settings.fastMode ? FAST_TIER : null,
    collaborationMode: {
      mode: settings.planMode ? 'plan' : 'default',
      settings: { model: settings.model, reasoning_effort: settings.effort, developer_instructions: null },
    },
  }
}

const FAST_TIER = 'priority'
/** Codex' sandbox there can't keep single files. */
const IS_WINDOWS = process.platform === 'win32'

const fromApp = (value: string) => ({ value, kind: 'application' })

const CHOICE_OF_MODELS =
  'The user leaves it to you which model each subagent gets, and this counts as their wish. Whenever you begin one, look at list_agent_models first, and set its model when another one than yours fits the task better: a small and fast one for simple work, a strong one for what is hard.'

const describeFolders = (folders: readonly string[]) =>
  ['You may also read what lies in these folders:', ...folders].join('\n- ')
