import type { HookCallback, Options } from '@anthropic-ai/claude-agent-sdk'
import type { AgentStartOptions } from '../../engine/types'
import { legacyToSdkModelString } from '../../modelProxy'
import { debugArgs } from './debugOutput'
import { FULL_COMPACTION_WINDOW } from './limits'
import { type findRoute, pinnedEnvironment } from './route'
import type { ClaudeSessionSettings, ConnectionEvents } from './session'
import { readOnlyGuard, within, wordsOnlyGuard } from './toolGuards'
import type { ClaudeCodeAgentOptions } from './types'
import { findWorkspaceOverride, workspaceSettingsOverrideMessage } from './workspaceSettings'

interface QueryParts {
  readonly start: AgentStartOptions
  readonly settings: ClaudeSessionSettings
  readonly events: ConnectionEvents
  readonly route: Awaited<ReturnType<typeof findRoute>>
  readonly networkEnvironment: Readonly<Record<string, string>> | undefined
  /** The context window, where Claude Code doesn't know it or the user wants another one. */
  readonly window: number | undefined
  readonly binaryPath: string
  readonly systemPrompt: string | undefined
  readonly mcpServers: Options['mcpServers']
}

/** Everything that a process of Claude Code is started with. */
export function queryOptions(deps: ClaudeCodeAgentOptions, parts: QueryParts): Options {
  const { start, settings, events, route, binaryPath, mcpServers } = parts
  const { effort, permissionMode, extraDirs, writableDirs, resume } = settings
  const environment = deps.environment()
  const userPrompt = start.reviewMode ? undefined : start.userPrompt
  const append = [parts.systemPrompt, describeFolders(extraDirs), userPrompt].filter(Boolean).join('\n\n')
  return {
    pathToClaudeCodeExecutable: binaryPath,
    cwd: start.workingDir,
    env: { ...environment, ...parts.networkEnvironment, ...modelEnvironment(deps, parts), ...route.env },
    model: route.model,
    ...(effort && { effort }),
    permissionMode,
    canUseTool: events.canUseTool,
    additionalDirectories: [...writableDirs],
    systemPrompt: { type: 'preset', preset: 'claude_code', ...(append && { append }) },
    ...(mcpServers && { mcpServers }),
    ...(start.title && { title: start.title }),
    ...(resume && { resume: resume.sessionId }),
    ...(resume?.at && { resumeSessionAt: resume.at, forkSession: true }),
    hooks: {
      PreToolUse: [{ hooks: toolGuards(deps, parts) }],
      ...(route.usesOwnLogin && { ConfigChange: [{ hooks: [settingsGuard(start.workingDir, events)] }] }),
    },
    settings: {
      env: pinnedEnvironment(route, environment),
      permissions: { allow: extraDirs.map(readingRule) },
      ...(start.fastMode && { fastMode: true }),
    },
    // Others on this computer can read command lines, and the address of the models is a secret.
    settingsDelivery: 'initialize',
    settingSources: ['user', 'project', 'local'],
    includePartialMessages: true,
    enableFileCheckpointing: true,
    perTaskStopAffordance: true,
    extraArgs: { 'replay-user-messages': null, 'thinking-display': 'summarized', ...debugArgs() },
  }
}

const describeFolders = (folders: readonly string[]) =>
  folders.length > 0 && ['You may also read what lies in these folders:', ...folders].join('\n- ')

/** Whoever may read a folder is still asked before anything is written there. */
function readingRule(folder: string): string {
  const posix = folder.replace(/^([a-z]):/i, '/$1').replaceAll('\\', '/')
  return `Read(/${posix.replace(/[*?[\]()]/g, '\\$&')}/**)`
}

/** Claude Code knows its own models. Of others it has to be told how much they hold, and of all what the user has set. */
export function windowToTell(
  {
    contextLimit,
    contextWindow,
    availableModels,
  }: Pick<ClaudeCodeAgentOptions, 'contextLimit' | 'contextWindow' | 'availableModels'>,
  providerId: string | null,
  model: string,
): number | undefined {
  const limit = contextLimit?.(providerId, model)
  if (limit) return limit
  if (/(^|\/)claude-/.test(model)) return undefined
  const known = contextWindow?.(providerId, model) ?? availableModels?.().find(({ id }) => id === model)?.contextWindow
  return known || undefined
}

function modelEnvironment(deps: ClaudeCodeAgentOptions, { settings, window }: QueryParts): Record<string, string> {
  const subagentModel = deps.subagentModel?.(settings.providerId)
  return {
    CLAUDE_AGENT_SDK_CLIENT_APP: 'marnu',
    // Its titles, for which it asks the model each time, are shown nowhere.
    CLAUDE_CODE_DISABLE_TERMINAL_TITLE: '1',
    // It keeps a plan only when it is told that somebody shows it. Each call of this tool states the whole plan.
    CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
    CLAUDE_CODE_ENABLE_TASKS: '0',
    ...(subagentModel && { CLAUDE_CODE_SUBAGENT_MODEL: legacyToSdkModelString(subagentModel) }),
    ...(window && { CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(window), CLAUDE_CODE_AUTO_COMPACT_WINDOW: String(window) }),
    ...compactionThreshold(deps.autoCompactPct?.(), window),
  }
}

/** A summary needs room of its own: the smaller the window, the earlier it has to be written. */
function compactionThreshold(percent: number | undefined, window = FULL_COMPACTION_WINDOW): Record<string, string> {
  if (!percent) return {}
  return { CLAUDE_AUTOCOMPACT_PCT_OVERRIDE: String(percent * Math.min(1, window / FULL_COMPACTION_WINDOW)) }
}

function toolGuards(deps: ClaudeCodeAgentOptions, { start, settings, events }: QueryParts): HookCallback[] {
  const wordsOnly = wordsOnlyGuard(events.areToolsDisabled)
  if (!start.reviewMode) return [wordsOnly]
  const access =
    deps.reviewAccess?.(start) ?? within([start.workingDir, ...settings.extraDirs, ...settings.writableDirs])
  return [wordsOnly, readOnlyGuard(start.workingDir, access)]
}

/** Ends a conversation whose workspace begins to redirect the user's login. */
function settingsGuard(workingDir: string, { onForbidden }: ConnectionEvents): HookCallback {
  return async (change) => {
    if (change.hook_event_name !== 'ConfigChange' || change.source === 'policy_settings') return {}
    const override = findWorkspaceOverride(workingDir)
    if (!override) return {}
    const reason = workspaceSettingsOverrideMessage(override)
    setImmediate(() => onForbidden({ message: reason, reason: 'claude_subscription_workspace_override' }))
    return { decision: 'block', reason }
  }
}
