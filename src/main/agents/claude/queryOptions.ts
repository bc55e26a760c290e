import type { HookCallback, Options } from '@anthropic-ai/claude-agent-sdk'
import type { AgentStartOptions } from '../../engine/types'
import { SENSITIVE_CREDENTIAL_GLOB_PATTERNS } from '../../foundation/sensitivePaths'
import { legacyToSdkModelString } from '../../modelProxy'
import type { ToolConnection } from '../../tools'
import type { ClaudeSkillOptions } from './appSkills'
import { debugArgs } from './debugOutput'
import type { ClaudeFolder } from './folder'
import { HOSTED_ENVIRONMENT, hostedOptions, keepReading } from './hosted'
import { FULL_COMPACTION_WINDOW } from './limits'
import type { AccessibleFolders } from './openProcess'
import { type findRoute, pinnedEnvironment } from './route'
import type { ClaudeSessionSettings, ConnectionEvents } from './session'
import type { SessionGrants } from './sessionGrants'
import { leadReportGuard, readOnlyGuard, strangeTextGuard, within, wordsOnlyGuard } from './toolGuards'
import { OWN_ENTRYPOINT } from './transcripts'
import type { ClaudeAdapterOptions } from './types'
import { findWorkspaceOverride, workspaceSettingsOverrideMessage } from './workspaceSettings'

interface QueryParts {
  readonly start: AgentStartOptions
  readonly folder: ClaudeFolder
  readonly granted: SessionGrants
  readonly settings: ClaudeSessionSettings
  readonly events: ConnectionEvents
  readonly route: Awaited<ReturnType<typeof findRoute>>
  readonly environment: Readonly<Record<string, string>>
  readonly networkEnvironment: Readonly<Record<string, string>> | undefined
  readonly binaryPath: string
  readonly emptyFolder: string
  readonly systemPrompt: string | undefined
  readonly tools: ToolConnection | undefined
  readonly skills: ClaudeSkillOptions | undefined
  /** Tells the process which instructions it may not read by now. */
  readonly hideTexts: () => Promise<void>
}

/** Everything that a process of Claude Code is started with. */
export function queryOptions(deps: ClaudeAdapterOptions, parts: QueryParts): Options {
  const options = localOptions(deps, parts)
  const { deviceHosted } = parts.start
  if (!deviceHosted) return options
  const hosted = hostedOptions(deviceHosted)
  return { ...options, ...hosted, hooks: { ...options.hooks, ...hosted.hooks } }
}

function localOptions(deps: ClaudeAdapterOptions, parts: QueryParts): Options {
  const { start, settings, events, route, binaryPath, tools, environment, skills } = parts
  const { effort, permissionMode, extraDirs, writableDirs, resume, folder } = settings
  const userPrompt = start.reviewMode ? undefined : start.userPrompt
  const place = start.deviceHosted?.note ?? describeFolders(extraDirs)
  const append = [parts.systemPrompt, place, userPrompt].filter(Boolean).join('\n\n')
  return {
    pathToClaudeCodeExecutable: binaryPath,
    cwd: start.workingDir,
    env: {
      ...environment,
      ...folder.variables,
      ...parts.networkEnvironment,
      ...tools?.variables,
      ...modelEnvironment(deps, parts, settings),
      ...route.env,
      ...(start.deviceHosted && HOSTED_ENVIRONMENT),
    },
    model: route.model,
    ...(effort && { effort }),
    permissionMode,
    canUseTool: events.canUseTool,
    onElicitation: events.onElicitation,
    // Named so, they bring their skills and subagents along.
    ...(folder.isTrusted && { additionalDirectories: [...writableDirs] }),
    // Without them named, Claude Code searches with commands, which a review may not run.
    ...(start.reviewMode && { tools: ['Read', 'Glob', 'Grep'] }),
    systemPrompt: {
      type: 'preset',
      preset: 'claude_code',
      ...(append && { append }),
      // Else a conversation would go on with what it was told when it began.
      ...(userPrompt && { snapshot: false }),
    },
    ...(tools && { mcpServers: describeServers(tools) }),
    ...(skills?.plugins && { plugins: [...skills.plugins] }),
    ...(start.title && { title: start.title }),
    ...(resume && { resume: resume.sessionId }),
    ...(resume?.at && { resumeSessionAt: resume.at, forkSession: true }),
    hooks: {
      PreToolUse: [{ hooks: toolGuards(deps, parts), ...(start.remoteHostId && GUARDS_AWAY) }],
      ...(folder.isTrusted && { ConfigChange: [{ hooks: [settingsGuard(parts)] }] }),
    },
    settings: {
      env: pinnedEnvironment(route, environment),
      permissions: permissionSettings(parts, settings),
      claudeMdExcludes: parts.folder.allHidden(folder),
      ...(skills && { skillOverrides: skills.overrides }),
      ...(settings.fastMode && { fastMode: true }),
    },
    // Others on this computer can read command lines, and the address of the models is a secret.
    settingsDelivery: 'initialize',
    settingSources: ['user', 'project', 'local'],
    ...(!folder.isTrusted && { projectConfigRoot: parts.emptyFolder }),
    includePartialMessages: true,
    forwardSubagentText: true,
    enableFileCheckpointing: true,
    perTaskStopAffordance: true,
    extraArgs: { 'replay-user-messages': null, 'thinking-display': 'summarized', ...debugArgs() },
  }
}

/** What Claude Code may do without asking, and what it may never do. It can be told anew while it runs. */
export function permissionSettings(
  { start, settings, skills, granted }: Pick<QueryParts, 'start' | 'settings' | 'skills' | 'granted'>,
  { extraDirs, writableDirs }: AccessibleFolders,
) {
  const { isTrusted, rules } = settings.folder
  const allowed = [...[...extraDirs, ...(skills?.folders ?? [])].map(readingRule), ...granted.rules]
  return {
    // Claude Code itself passes over what a folder allows that it doesn't know to be trusted.
    ...(isTrusted ? { allow: [...allowed, ...rules.allow] } : { allow: allowed, ask: [...rules.ask] }),
    deny: [...(isTrusted ? [] : rules.deny), ...(start.reviewMode ? KEPT_FROM_REVIEWS : [])],
    additionalDirectories: [...writableDirs, ...granted.folders],
  }
}

const describeServers = ({ servers, token }: ToolConnection): Options['mcpServers'] =>
  Object.fromEntries(
    servers.map(({ name, url }) => [name, { type: 'http', url, headers: { authorization: `Bearer ${token}` } }]),
  )

/** The line to a host can be down for long, and what nobody has judged must not run meanwhile. */
const GUARDS_AWAY = { timeout: 30 * 24 * 60 * 60, onFailure: 'block' } as const

/** Long enough for the app's own servers. */
const SERVERS_WAIT_MS = '2000'

/** A search looks into all files below its folder, which no guard of its path sees. */
const KEPT_FROM_REVIEWS = [...SENSITIVE_CREDENTIAL_GLOB_PATTERNS, '**/secret/**', '**/.git/**'].map(
  (pattern) => `Read(//${pattern})`,
)

const describeFolders = (folders: readonly string[]) =>
  folders.length > 0 && ['You may also read what lies in these folders:', ...folders].join('\n- ')

/** Whoever may read a folder is still asked before anything is written there. */
function readingRule(folder: string): string {
  const posix = folder.replace(/^([a-z]):/i, '/$1').replaceAll('\\', '/')
  return `Read(/${posix.replace(/[*?[\]()]/g, '\\$&')}/**)`
}

/** Claude Code knows the context windows of its own models. Of others it has to be told how much they hold, and of all what the user has set. */
function windowToTell(
  { contextLimit, contextWindow }: Pick<ClaudeAdapterOptions, 'contextLimit' | 'contextWindow'>,
  providerId: string | null,
  model: string,
): number | undefined {
  const limit = contextLimit?.(providerId, model)
  if (limit) return limit
  return /(^|\/)claude-/.test(model) ? undefined : contextWindow?.(providerId, model) || undefined
}

/** What a process knows of its model, and of the user's settings for it. When that changes it needs another one. */
export function modelEnvironment(
  deps: ClaudeAdapterOptions,
  { environment, route }: Pick<QueryParts, 'environment' | 'route'>,
  { providerId, model }: Pick<ClaudeSessionSettings, 'providerId' | 'model'>,
): Record<string, string> {
  const window = windowToTell(deps, providerId, model)
  // A subagent whose definition names a model keeps that one.
  const subagentModel = deps.subagentModel?.(providerId, route.usesOwnLogin)
  return {
    CLAUDE_AGENT_SDK_CLIENT_APP: 'marnu',
    // By itself it waits for the slowest server before it asks the model. What comes later is there with the next request.
    CLAUDE_CODE_MCP_STARTUP_WAIT_MS: environment.CLAUDE_CODE_MCP_STARTUP_WAIT_MS ?? SERVERS_WAIT_MS,
    // Without a name of its own, the lists of the terminal leave these conversations out.
    CLAUDE_CODE_ENTRYPOINT: OWN_ENTRYPOINT,
    // A small context window would shrink the list of skills until their descriptions are gone.
    SLASH_COMMAND_TOOL_CHAR_BUDGET: '24000',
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

function toolGuards(deps: ClaudeAdapterOptions, parts: QueryParts): HookCallback[] {
  const { start, settings, events, folder, hideTexts } = parts
  const always = [wordsOnlyGuard(events.areToolsDisabled), strangeTextGuard(folder.below, hideTexts)]
  if (start.deviceHosted) always.push(keepReading(start.deviceHosted))
  if (!start.reviewMode) return [...always, leadReportGuard, events.guardCall]
  const access =
    deps.reviewAccess?.(start) ?? within([start.workingDir, ...settings.extraDirs, ...settings.writableDirs])
  return [...always, readOnlyGuard(start.workingDir, access)]
}

/** Keeps new programs of the folder out until the user has seen them, and ends a conversation whose login they redirect. */
function settingsGuard({ start, folder, route, events }: QueryParts): HookCallback {
  return async (change) => {
    if (change.hook_event_name !== 'ConfigChange' || change.source === 'policy_settings') return {}
    const override = route.usesOwnLogin && findWorkspaceOverride(start.workingDir)
    if (override) {
      const reason = workspaceSettingsOverrideMessage(override)
      setImmediate(() => events.onForbidden({ message: reason, reason: 'claude_subscription_workspace_override' }))
      return { decision: 'block', reason }
    }
    await folder.look()
    if (folder.isTrusted()) return {}
    events.onFolderChanged()
    return { decision: 'block', reason: 'The user has not allowed yet what the folder brings along.' }
  }
}
