import type { Options } from '@anthropic-ai/claude-agent-sdk'
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import {
  type AgentAdapter,
  AgentNotAuthenticatedError,
  type AgentStartOptions,
  AgentStartupStoppedError,
} from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { legacyToSdkModelString, type ModelProxy } from '../../modelProxy'
import { AGENT_LAUNCH_MARKER, type RegisterAgentProcess } from '../processes'
import { CLAUDE_CODE_CAPABILITIES } from './capabilities'
import { ClaudeConnection } from './connection'
import { type ClaudeLogin, createClaudeLogin } from './login'
import type { McpToolApprovalPolicy, ReviewPermission } from './permissions'
import type { StartClaudeQuery } from './protocol'
import { ClaudeSession, type ClaudeSessionSettings, type ConnectionEvents, type OpenConnection } from './session'
import { type ResolveReviewPath, readOnlyGuard, within, wordsOnlyGuard } from './toolGuards'

export { isModelAccessDenied, mapAnthropicError, type OneShotError } from './apiErrors'
export { resolveClaudeFileWriteTarget } from './fileWriteTarget'
export { type ClaudeLogin, type ClaudeLoginStatus, createClaudeLogin } from './login'
export { claudeMcpServerToolsReport, type McpToolsReport } from './mcpTools'
export type { McpToolApprovalPolicy, ReviewPermission } from './permissions'
export type { ClaudeQuery, RewindFilesResult, StartClaudeQuery } from './protocol'
export type { ClaudeSession } from './session'
export type { ResolveReviewPath } from './toolGuards'

export interface ClaudeCodeAgentOptions {
  /** The program's path; it is fetched when there is none. */
  readonly binary: () => Promise<string>
  readonly modelRoute: Pick<ModelProxy, 'prepareClaudeCode'>
  /** What every agent process starts with. */
  readonly environment: () => Readonly<Record<string, string>>
  /** Missing: Claude Code is asked for its own login. */
  readonly login?: ClaudeLogin
  readonly registerProcess?: RegisterAgentProcess
  /** The models with their context windows, for the capability record. */
  readonly availableModels?: () => AgentCapabilities['availableModels']
  /** The context window of a model on a route; missing: that of the available model. */
  readonly contextWindow?: (providerId: string | null, model: string) => number | undefined
  /** The text that is added to Claude Code's own system prompt. */
  readonly systemPrompt?: (session: AgentStartOptions) => Promise<string | undefined> | string | undefined
  /** Says which tools of MCP servers may be used without asking. */
  readonly mcpToolApprovalPolicy?: McpToolApprovalPolicy
  readonly mcpServers?: (session: AgentStartOptions) => Promise<Options['mcpServers']> | Options['mcpServers']
  /** Judges permission requests in the mode "auto". */
  readonly reviewPermission?: ReviewPermission
  /** What a read-only session may see; missing: its working and extra folders. */
  readonly reviewAccess?: (session: AgentStartOptions) => ResolveReviewPath
  /** The model of subagents on this route, or nothing to leave the choice to Claude Code. */
  readonly subagentModel?: (providerId: string | null) => string | undefined
  /** At which part of the context window it compacts by itself, in percent. */
  readonly autoCompactPct?: () => number
  /** Runs the conversation elsewhere than in a process of the SDK. */
  readonly startQuery?: StartClaudeQuery
}

export interface ClaudeCodeAgent extends AgentAdapter {
  readonly kind: 'claude-code'
  startSession(options: AgentStartOptions): Promise<ClaudeSession>
}

export function createClaudeCodeAgent(deps: ClaudeCodeAgentOptions): ClaudeCodeAgent {
  const log = createLogger('claude-code')
  const sessions = new Set<ClaudeSession>()
  let binaryPath: string | undefined
  const login = deps.login ?? createClaudeLogin({ binaryPath: () => binaryPath, environment: deps.environment, log })

  /** Without a provider the user's own login comes first. */
  async function findRoute(sessionId: string, { providerId, model }: ClaudeSessionSettings) {
    const isLoggedIn = async () => (await login.refreshClaudeCliLoginStatus()).loggedIn
    if (!providerId && (await isLoggedIn())) {
      const model_ = legacyToSdkModelString(model)
      return {
        env: {},
        model: model_,
        changeRoute: (next: { providerId?: string | null }) => !next.providerId,
        release() {},
      }
    }
    const access = await deps.modelRoute.prepareClaudeCode({ sessionId, providerId, model })
    if (access.usesOwnLogin && !(await isLoggedIn())) {
      access.release()
      throw new AgentNotAuthenticatedError('Claude Code is not logged in.')
    }
    return access
  }

  /** Claude Code knows its own models. Of others it has to be told how much they hold. */
  function foreignWindow(providerId: string | null, model: string): number | undefined {
    if (/(^|\/)claude-/.test(model)) return undefined
    const known = deps.contextWindow?.(providerId, model)
    return known || deps.availableModels?.().find(({ id }) => id === model)?.contextWindow || undefined
  }

  async function connect(
    start: AgentStartOptions,
    settings: ClaudeSessionSettings,
    events: ConnectionEvents,
  ): Promise<OpenConnection> {
    const startQuery = deps.startQuery ?? (await loadSdk())
    binaryPath = await deps.binary()
    const [systemPrompt, mcpServers] = await Promise.all([deps.systemPrompt?.(start), deps.mcpServers?.(start)])
    const route = await findRoute(start.sessionId, settings)
    const append = [systemPrompt, start.reviewMode ? undefined : start.userPrompt].filter(Boolean).join('\n\n')
    const subagentModel = deps.subagentModel?.(settings.providerId)
    const compactPct = deps.autoCompactPct?.()
    const window = foreignWindow(settings.providerId, settings.model)
    const { resume } = settings
    const reviewAccess = () => deps.reviewAccess?.(start) ?? within([start.workingDir, ...settings.extraDirs])
    const guards = [wordsOnlyGuard(events.areToolsDisabled)]
    if (start.reviewMode) guards.push(readOnlyGuard(start.workingDir, reviewAccess()))
    const options: Options = {
      pathToClaudeCodeExecutable: binaryPath,
      cwd: start.workingDir,
      env: {
        ...deps.environment(),
        CLAUDE_AGENT_SDK_CLIENT_APP: 'marnu',
        ...(subagentModel && { CLAUDE_CODE_SUBAGENT_MODEL: legacyToSdkModelString(subagentModel) }),
        ...(window && {
          CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(window),
          CLAUDE_CODE_AUTO_COMPACT_WINDOW: String(window),
        }),
        ...(compactPct && { CLAUDE_AUTOCOMPACT_PCT_OVERRIDE: String(compactPct) }),
        ...route.env,
      },
      model: route.model,
      ...(settings.effort && { effort: settings.effort }),
      permissionMode: settings.permissionMode,
      canUseTool: events.canUseTool,
      additionalDirectories: [...settings.extraDirs],
      systemPrompt: { type: 'preset', preset: 'claude_code', ...(append && { append }) },
      ...(mcpServers && { mcpServers }),
      ...(start.title && { title: start.title }),
      ...(resume && { resume: resume.sessionId }),
      ...(resume?.at && { resumeSessionAt: resume.at, forkSession: true }),
      hooks: { PreToolUse: [{ hooks: guards }] },
      settings: {
        env: { [AGENT_LAUNCH_MARKER]: start.sessionId },
        ...(settings.fastMode && { fastMode: true }),
      },
      settingsDelivery: 'argv',
      settingSources: ['user', 'project', 'local'],
      includePartialMessages: true,
      enableFileCheckpointing: true,
      perTaskStopAffordance: true,
      extraArgs: { 'replay-user-messages': null, 'thinking-display': 'summarized' },
    }
    try {
      const { onMessage, onEnd } = events
      const { registerProcess } = deps
      const { release } = route
      const connection = new ClaudeConnection({ startQuery, options, registerProcess, onMessage, onEnd, release })
      return {
        connection,
        async setModel(model, providerId) {
          if (foreignWindow(providerId, model) !== window || !route.changeRoute({ providerId, model })) return false
          await connection.query.setModel(legacyToSdkModelString(model))
          return true
        },
      }
    } catch (error) {
      route.release()
      throw error
    }
  }

  return {
    kind: 'claude-code',
    get capabilities() {
      return { ...CLAUDE_CODE_CAPABILITIES, availableModels: deps.availableModels?.() ?? [] }
    },

    async startSession(start) {
      const session = new ClaudeSession({
        start,
        log,
        connect: (settings, events) => connect(start, settings, events),
        ...(deps.reviewPermission && { reviewPermission: deps.reviewPermission }),
        ...(deps.mcpToolApprovalPolicy && { mcpToolApprovalPolicy: deps.mcpToolApprovalPolicy }),
      })
      try {
        await session.prepare()
      } catch (error) {
        await session.close({ reason: 'start-failed' })
        if (error instanceof AgentNotAuthenticatedError) throw error
        throw new AgentStartupStoppedError(errorText(error), { cause: error })
      }
      sessions.add(session)
      void session.whenClosed.then(() => sessions.delete(session))
      return session
    },

    async dispose() {
      await Promise.all([...sessions].map((session) => session.close({ reason: 'dispose' })))
    },
  }
}

/** It is large, and many runs of the app never need it. */
async function loadSdk(): Promise<StartClaudeQuery> {
  const { query } = await import('@anthropic-ai/claude-agent-sdk')
  return query as unknown as StartClaudeQuery
}
