import path from 'node:path'
import type {
  PermissionResult,
  PermissionRuleValue,
  PermissionUpdate as SdkPermissionUpdate,
} from '@anthropic-ai/claude-agent-sdk'
import { findLinkedTarget } from '@marnu/host-files/places'
import type {
  InteractionDecision,
  PermissionRequest,
  PermissionUpdate,
  UserQuestion,
} from '@marnu/maker-shared/interactions'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import { textOf } from '@marnu/maker-shared/records'
import { splitTopLevel } from '@marnu/maker-shared/toolCalls/shellWords'
import { runsInterpreter } from '../../foundation/commandInterpreters'
import { PLANNING_REFUSAL, writesDocuments } from '../shared/planGuard'
import { askForPermission, type CallToReview, type ReviewedQuestions } from '../shared/reviewedQuestions'
import type { ClaudeCanUseTool, ClaudePermissionMode } from './protocol'

/** "prompt-each-time" offers no permission for the rest of the session. */
export type McpToolPolicy = 'auto-approve' | 'prompt' | 'prompt-each-time'
export type McpToolApprovalPolicy = (call: {
  readonly serverName: string
  readonly toolName: string
  readonly toolParams: Readonly<Record<string, unknown>>
}) => McpToolPolicy

export interface PermissionContext extends ReviewedQuestions {
  /** What a reviewer has to know of a call. */
  readonly describeCall: (toolUseId: string) => CallToReview
  readonly mcpPolicy: (toolName: string, input: Readonly<Record<string, unknown>>) => McpToolPolicy
  /** The mode to go on with once a plan is approved. */
  readonly modeAfterPlan: () => ClaudePermissionMode
  readonly onPlanApproved: () => void
  /** What is allowed for good may be written into the settings of the folder. */
  readonly keepsGrants: () => boolean
  /** Keeps what holds for the session, and answers what Claude Code is to keep. */
  readonly keepGrants: (updates: readonly PermissionUpdate[]) => Promise<readonly PermissionUpdate[]>
  readonly workingDir: string
}

type ToolCall = Parameters<ClaudeCanUseTool>

/** Answers Claude Code when it may not use a tool without being told so. */
export function createPermissionAnswers(context: PermissionContext): ClaudeCanUseTool {
  return async (toolName, input, call) => {
    const { interactions } = context
    const requestId = call.requestId ?? call.toolUseID
    // Claude Code has taken the question back.
    const withdraw = () => interactions.dismiss(requestId, 'server_request_resolved')
    call.signal.addEventListener('abort', withdraw, { once: true })
    try {
      if (toolName === 'AskUserQuestion') return await askQuestions(context, requestId, input, call)
      if (toolName === 'ExitPlanMode') return await reviewPlan(context, requestId, input, call)
      return await askPermission(context, requestId, [toolName, input, call])
    } finally {
      call.signal.removeEventListener('abort', withdraw)
    }
  }
}

async function askPermission(
  context: PermissionContext,
  requestId: string,
  [toolName, input, call]: ToolCall,
): Promise<PermissionResult> {
  const { mode, mcpPolicy, keepsGrants, keepGrants, workingDir } = context
  const about = context.describeCall(call.toolUseID)
  if (about.isPlanning && writesDocuments(toolName)) return refusal(PLANNING_REFUSAL)
  const policy = mcpPolicy(toolName, input)
  if (rulesOfMode(mode()).decides === 'nobody' || policy === 'auto-approve')
    return { behavior: 'allow', updatedInput: input }
  const isOnceOnly = policy === 'prompt-each-time' || call.suppressAlwaysAllowRule
  const command = textOf(input.command)
  const place = { areKept: keepsGrants(), workingDir }
  const suggestions = isOnceOnly ? [] : toGrants(call.suggestions ?? [], command, place)
  const metadata = await describeInput(workingDir, input, call.decisionReason)
  const request: PermissionRequest = {
    kind: 'permission',
    requestId,
    toolUseId: call.toolUseID,
    toolName,
    input,
    ...(call.title && { title: call.title }),
    ...(call.description && { description: call.description }),
    ...(suggestions.length && { suggestions }),
    ...(metadata && { metadata }),
  }
  const decision = await askForPermission(context, request, about)
  if (decision.kind !== 'permission' || decision.behavior === 'deny') return refusal(reasonOf(decision))
  const granted = decision.permissionUpdates ?? []
  const updates = granted.length ? await keepGrants(granted) : []
  return {
    behavior: 'allow',
    updatedInput: { ...(decision.updatedInput ?? input) },
    ...(updates.length && { updatedPermissions: updates as unknown as SdkPermissionUpdate[] }),
  }
}

async function askQuestions(
  { interactions }: PermissionContext,
  requestId: string,
  input: ToolCall[1],
  call: ToolCall[2],
): Promise<PermissionResult> {
  const questions = Array.isArray(input.questions) ? (input.questions as UserQuestion[]) : []
  const decision = await interactions.ask({
    kind: 'ask_user_question',
    requestId,
    toolUseId: call.toolUseID,
    questions,
  })
  if (decision.kind !== 'ask_user_question' || decision.dismissed) {
    return refusal('The user did not answer the questions.')
  }
  return { behavior: 'allow', updatedInput: { ...input, answers: decision.answers } }
}

async function reviewPlan(
  { interactions, modeAfterPlan, onPlanApproved }: PermissionContext,
  requestId: string,
  input: ToolCall[1],
  call: ToolCall[2],
): Promise<PermissionResult> {
  const text = (value: unknown) => (typeof value === 'string' ? value : '')
  const decision = await interactions.ask({
    kind: 'plan_review',
    requestId,
    toolUseId: call.toolUseID,
    plan: text(input.plan),
    planFilePath: text(input.planFilePath),
  })
  if (decision.kind !== 'plan_review' || decision.behavior === 'deny') return refusal(reasonOf(decision))
  onPlanApproved()
  return {
    behavior: 'allow',
    updatedInput: input,
    updatedPermissions: [{ type: 'setMode', mode: modeAfterPlan(), destination: 'session' }],
  }
}

interface GrantPlace {
  /** False in a folder whose settings don't count: what is allowed there ends with the session. */
  readonly areKept: boolean
  readonly workingDir: string
}

/**
 * They stay where Claude Code keeps them. The mode is not for it to change: the user sees the one that was chosen. What it
 * would allow for edits is granted alone, and only to an edit: who allows a command has said nothing of files.
 */
function toGrants(
  suggestions: readonly SdkPermissionUpdate[],
  command: string | undefined,
  { areKept, workingDir }: GrantPlace,
): PermissionUpdate[] {
  if (command !== undefined && runsInterpreter(command)) return []
  return suggestions.flatMap((suggestion): PermissionUpdate[] => {
    if (suggestion.type === 'setMode') {
      return suggestion.mode === 'acceptEdits' && command === undefined ? [editsWithin(workingDir)] : []
    }
    const others = 'directories' in suggestion && suggestion.directories.filter((folder) => folder !== workingDir)
    if (others && !others.length) return []
    const grant = {
      ...suggestion,
      ...(others && { directories: others }),
      ...('rules' in suggestion && { rules: suggestion.rules.map((rule) => asAsked(rule, command)) }),
    }
    return [areKept ? grant : { ...grant, destination: 'session' }]
  })
}

/** Claude Code proposes a command together with whatever may follow it. */
function asAsked(rule: PermissionRuleValue, command: string | undefined): PermissionRuleValue {
  const whole = /^(.+?)(?::| )\*$/s.exec(rule.ruleContent ?? '')?.[1]
  const parts = command === undefined ? [] : (splitTopLevel(command, ['&&', '||', '|', ';', '&', '\n']) ?? [command])
  return whole !== undefined && parts.includes(whole) ? { ...rule, ruleContent: whole } : rule
}

/** Claude Code writes a path from the root with two slashes, and reads it as the patterns of gitignore. */
function editsWithin(folder: string): PermissionUpdate {
  const fromRoot = folder
    .replace(/^([a-z]):/i, (_, drive: string) => `/${drive.toLowerCase()}`)
    .replaceAll(path.sep, '/')
  const ruleContent = `/${fromRoot.replace(/[*?[\]\\]/g, '\\$&').replace(/\/$/, '')}/**`
  return { type: 'addRules', rules: [{ toolName: 'Edit', ruleContent }], behavior: 'allow', destination: 'session' }
}

/** Why Claude Code asks, and where a file really lies that is named by way of a link. */
async function describeInput(workingDir: string, input: ToolCall[1], reason: string | undefined) {
  const named = [input.file_path, input.notebook_path].find((value) => typeof value === 'string')
  const realPath = named && (await findLinkedTarget(workingDir, named))
  return reason || realPath ? { ...(reason && { reason }), ...(realPath && { realPath }) } : undefined
}

const refusal = (reason: string | undefined): PermissionResult => ({
  behavior: 'deny',
  message: reason || 'The user refused this.',
})

const reasonOf = (decision: InteractionDecision) => ('reason' in decision ? decision.reason : undefined)
