import type { DiscoveredModel } from '@marnu/model-providers/merge'
import { AgentNotAuthenticatedError, type AgentStartOptions, AgentStartupStoppedError } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { createLogger, createMakerLogger } from '../../foundation/logger'
import { legacyToSdkModelString } from '../../modelProxy'
import { claudeCodeCapabilities } from './capabilities'
import { ClaudeConnection } from './connection'
import { createClaudeLogin } from './login'
import { listClaudeModels } from './models'
import type { OpenConnection } from './processLink'
import type { StartClaudeQuery } from './protocol'
import { queryOptions, windowToTell } from './queryOptions'
import { findRoute } from './route'
import { ClaudeSession, type ClaudeSessionSettings, type ConnectionEvents } from './session'
import type { ClaudeCodeAgent, ClaudeCodeAgentOptions } from './types'

export { type ClaudeLogin, type ClaudeLoginStatus, createClaudeLogin } from './login'
export type { ClaudeSession } from './session'
export type { ClaudeCodeAgent, ClaudeCodeAgentOptions } from './types'

/** The adapter that runs Claude Code, one process for each conversation. */
export function createClaudeCodeAgent(deps: ClaudeCodeAgentOptions): ClaudeCodeAgent {
  const log = createLogger('claude-code')
  const sessions = new Set<ClaudeSession>()
  let binaryPath: string | undefined
  const login = deps.login ?? createClaudeLogin({ binaryPath: () => binaryPath, environment: deps.environment, log })

  async function connect(
    start: AgentStartOptions,
    settings: ClaudeSessionSettings,
    events: ConnectionEvents,
  ): Promise<OpenConnection> {
    const { sessionId, workingDir } = start
    const { providerId, model } = settings
    const startQuery = deps.startQuery ?? (await loadSdk())
    binaryPath = await deps.binary()
    const [systemPrompt, mcpServers] = await Promise.all([deps.systemPrompt?.(start), deps.mcpServers?.(start)])
    const route = await findRoute(deps.modelRoute, login, { sessionId, workingDir, providerId, model })
    const networkEnvironment = route.usesOwnLogin ? await deps.networkEnvironment?.() : undefined
    const window = windowToTell(deps, providerId, model)
    const parts = { start, settings, events, route, networkEnvironment, window, binaryPath, systemPrompt, mcpServers }
    const options = queryOptions(deps, parts)
    const { onMessage, onEnd } = events
    const { registerProcess } = deps
    const { release } = route
    const connection = new ClaudeConnection({
      startQuery,
      options,
      sessionId,
      onMessage,
      onEnd,
      release,
      ...(registerProcess && { registerProcess }),
    })
    let running = { providerId, model }
    return {
      connection,
      usesOwnLogin: route.usesOwnLogin,
      isOutdated: () => windowToTell(deps, running.providerId, running.model) !== window,
      async setModel(next, nextProviderId) {
        const isReached = route.changeRoute({ providerId: nextProviderId, model: next })
        if (!isReached || windowToTell(deps, nextProviderId, next) !== window) return false
        await connection.query.setModel(legacyToSdkModelString(next))
        running = { providerId: nextProviderId, model: next }
        return true
      },
    }
  }

  return {
    kind: 'claude-code',
    get capabilities() {
      return claudeCodeCapabilities(deps.reviewPermission !== undefined, deps.availableModels?.() ?? [])
    },

    async startSession(start) {
      const { reviewPermission, mcpToolApprovalPolicy } = deps
      const session = new ClaudeSession({
        start,
        log: createMakerLogger(`claude-code/${start.sessionId}`),
        connect: (settings, events) => connect(start, settings, events),
        ...(reviewPermission && { reviewPermission }),
        ...(mcpToolApprovalPolicy && { mcpToolApprovalPolicy }),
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

/** The models of the user's own login. */
export async function listModelsOfClaudeLogin(deps: {
  readonly binary: () => Promise<string>
  readonly environment: () => Promise<Readonly<Record<string, string>>>
}): Promise<readonly DiscoveredModel[]> {
  const [startQuery, binaryPath, environment] = await Promise.all([loadSdk(), deps.binary(), deps.environment()])
  return listClaudeModels({ startQuery, binaryPath, environment })
}

/** It is large, and many runs of the app never need it. */
async function loadSdk(): Promise<StartClaudeQuery> {
  const { query } = await import('@anthropic-ai/claude-agent-sdk')
  return query as unknown as StartClaudeQuery
}
