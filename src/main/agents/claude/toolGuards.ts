import { realpath } from 'node:fs/promises'
import path from 'node:path'
import type { HookCallback, HookJSONOutput } from '@anthropic-ai/claude-agent-sdk'
import { isRecord } from '@marnu/maker-shared/records'
import type { BelowTexts } from './folder'

const REFUSAL = 'Marnu Review only permits read-only access to this task and its explicit artifacts.'

/** The tools that only read, each with the field that names its path. */
const PATH_FIELDS: Readonly<Record<string, string>> = {
  Read: 'file_path',
  Glob: 'path',
  Grep: 'path',
  LS: 'path',
  NotebookRead: 'notebook_path',
}

/** The real path behind a path that a review asks for, or null when it may not see it. */
export type ResolveReviewPath = (absolutePath: string) => Promise<string | null>

/** Lets a review read what lies below these folders, links followed. */
export function within(folders: readonly string[]): ResolveReviewPath {
  return async (absolutePath) => {
    const [target, ...roots] = await Promise.all(
      [absolutePath, ...folders].map((entry) => realpath(entry).catch(() => null)),
    )
    const isInside = roots.some((root) => root && target && `${target}${path.sep}`.startsWith(`${root}${path.sep}`))
    return isInside && target ? target : null
  }
}

/** The input with its path made real, or null when this call is none that a review may make. */
export async function resolveReviewReadToolInput(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
  workingDir: string,
  resolvePath: ResolveReviewPath,
): Promise<Record<string, unknown> | null> {
  const field = PATH_FIELDS[toolName]
  if (!field) return null
  // A pattern must not lead out of the folder that was looked at.
  const selector = toolName === 'Glob' ? input.pattern : toolName === 'Grep' ? input.glob : undefined
  if (typeof selector === 'string' && (path.isAbsolute(selector) || /(^|[\\/{,])(\.\.|~)/.test(selector))) return null
  const asked = input[field]
  const target = await resolvePath(path.resolve(workingDir, typeof asked === 'string' ? asked : ''))
  return target === null ? null : { ...input, [field]: target }
}

/** Allows reading and nothing else, whatever the settings of the workspace say. */
export function readOnlyGuard(workingDir: string, resolvePath: ResolveReviewPath): HookCallback {
  return async (call) => {
    if (call.hook_event_name !== 'PreToolUse') return {}
    const input = (call.tool_input ?? {}) as Record<string, unknown>
    const updatedInput = await resolveReviewReadToolInput(call.tool_name, input, workingDir, resolvePath)
    if (!updatedInput) return denyTool(REFUSAL)
    return { hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'allow', updatedInput } }
  }
}

/** Keeps a turn to words. */
export function wordsOnlyGuard(areToolsDisabled: () => boolean): HookCallback {
  return async () => (areToolsDisabled() ? denyTool('Tools are turned off for this answer.') : {})
}

/** What a subagent has found it tells its own agent. Only that knows when the work for the lead is done. */
export const leadReportGuard: HookCallback = async (call) => {
  if (call.hook_event_name !== 'PreToolUse' || !call.agent_id || !call.tool_name.startsWith('mcp__marnu_helper__')) {
    return {}
  }
  const isReport = isRecord(call.tool_input) && call.tool_input.name === 'send_to_lead'
  return isReport ? denyTool('Only the worker itself reports to its lead. Tell your findings in your answer.') : {}
}

/** Keeps instructions out that lead elsewhere, before Claude Code looks beside them. */
export function strangeTextGuard(below: BelowTexts, hideTexts: () => Promise<void>): HookCallback {
  return async (call) => {
    if (call.hook_event_name !== 'PreToolUse') return {}
    const found = await below.besideCall(call.tool_input, call.cwd)
    if (!found.length) return {}
    try {
      await hideTexts()
    } catch {
      return denyTool('The instructions beside it lead out of the project and could not be left out.')
    }
    const additionalContext = `Not read as instructions, since they lead out of the project or to keys: ${found.join(', ')}`
    return { hookSpecificOutput: { hookEventName: 'PreToolUse', additionalContext } }
  }
}

export const denyTool = (permissionDecisionReason: string): HookJSONOutput => ({
  hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'deny', permissionDecisionReason },
})
