import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { powerShellExecCommand } from '../shell'
import { isSensitiveCredentialPath } from '../shell/credentials/credentialPaths'
import type { ReviewedAction } from '../types'
import { describeTool, searchedText } from './actionFields'

const READ_ONLY_TOOLS = new Set(['Read', 'NotebookRead', 'Glob', 'Grep', 'LS'])
/** What a subagent does is judged call by call. */
const SAFE_STATEFUL_TOOLS = new Set([
  ...['Agent', 'ListAgents', 'Task', 'TaskOutput', 'TaskStop', 'BashOutput', 'KillShell', 'KillBash', 'ReportFindings'],
  ...['TodoWrite', 'TaskCreate', 'TaskGet', 'TaskList', 'TaskUpdate', 'ToolSearch', 'EnterPlanMode'],
])
/** What they order runs by itself later, with the rights of that moment. */
export const PLANS_AHEAD: ReadonlySet<string> = new Set(['CronCreate', 'ScheduleWakeup'])
const FILE_WRITE_TOOLS = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit'])

/** What a call of one of Claude Code's own tools would do. */
export function normalizeBuiltinToolForAutoReview(toolName: string, input: JsonRecord): ReviewedAction {
  const file = textOf(input.file_path) ?? textOf(input.notebook_path) ?? textOf(input.path)
  if (READ_ONLY_TOOLS.has(toolName)) {
    const path = tellingSelector(toolName, input) ?? file
    const isSearch = toolName === 'Grep' && input.output_mode === 'content'
    return { kind: 'read', ...(path && { path }), ...(isSearch && searchedText(input)) }
  }
  if (SAFE_STATEFUL_TOOLS.has(toolName)) return { kind: 'session-state' }
  if (FILE_WRITE_TOOLS.has(toolName)) return { kind: 'file-write', path: file ?? '' }
  // What watches a command runs it as well.
  if (toolName === 'Bash' || (toolName === 'Monitor' && !input.ws)) {
    return { kind: 'exec', command: textOf(input.command) ?? '' }
  }
  if (toolName === 'PowerShell') return { kind: 'exec', command: powerShellExecCommand(textOf(input.command) ?? '') }
  if (toolName === 'WebFetch' || toolName === 'WebSearch') {
    return { kind: 'network', operation: toolName, target: textOf(input.url) ?? textOf(input.query) ?? '' }
  }
  return { kind: 'other', description: describeTool(toolName, input), requireConsent: true }
}

/** A pattern that says more of what is read than the folder does: it leads elsewhere, or picks files with secrets. */
function tellingSelector(toolName: string, input: JsonRecord): string | undefined {
  const selector = textOf(toolName === 'Glob' ? input.pattern : toolName === 'Grep' ? input.glob : undefined)
  if (!selector) return undefined
  if (/^(?:[\\/~]|[a-z]:)|(?:^|[\\/{,])\.\.(?:[\\/]|$)/i.test(selector)) return selector
  const plain = selector.replace(/[*?[\]!]/g, '')
  return toolName === 'Grep' && isSensitiveCredentialPath(plain) ? plain : undefined
}
