import { AgentNotAuthenticatedError } from '../../engine/types'
import { legacyToSdkModelString, type ModelProxy } from '../../modelProxy'
import { type Environment, loopbackWithoutProxy } from '../environment'
import type { ClaudeLogin } from './login'
import { findWorkspaceOverride, workspaceSettingsOverrideMessage } from './workspaceSettings'

type ClaudeCodeAccess = Awaited<ReturnType<ModelProxy['prepareClaudeCode']>>

export interface RouteRequest {
  readonly sessionId: string
  readonly workingDir: string
  readonly providerId: string | null
  readonly model: string
  /** The settings of the folder count. */
  readonly isTrusted: boolean
  /** The process runs on another computer, which has no part in the user's login. */
  readonly isElsewhere?: boolean
}

/** The settings of the workspace would decide where the user's login is sent. */
class WorkspaceOverrideError extends Error {
  override readonly name = 'WorkspaceOverrideError'
  readonly reason = 'claude_subscription_workspace_override'
}

const OWN_LOGIN_STAYS =
  "[REMOTE_NATIVE_OAUTH_UNAVAILABLE] Claude subscriptions only run through this desktop's own Claude Code login; pick a gateway or API-key model for the remote session."

/** The process's way to its models. Without a provider the user's own login with Claude Code comes first. */
export async function findRoute(
  modelRoute: Pick<ModelProxy, 'prepareClaudeCode'>,
  login: ClaudeLogin,
  { sessionId, workingDir, providerId, model, isTrusted, isElsewhere = false }: RouteRequest,
): Promise<ClaudeCodeAccess> {
  const route =
    !providerId && !isElsewhere && (await login.refreshClaudeCliLoginStatus()).loggedIn
      ? ownLogin(model)
      : await modelRoute.prepareClaudeCode({ sessionId, providerId, model })
  if (!route.usesOwnLogin) return route
  if (isElsewhere) {
    route.release()
    throw new AgentNotAuthenticatedError(OWN_LOGIN_STAYS)
  }
  try {
    if (providerId) {
      // The user may have signed in a moment ago.
      const isLoggedOut = (await saysLoggedOut(login)) && (!login.mayUse() || (await saysLoggedOut(login, true)))
      if (isLoggedOut) throw new AgentNotAuthenticatedError('Claude Code is not logged in.')
    }
    const override = isTrusted && findWorkspaceOverride(workingDir)
    if (override) throw new WorkspaceOverrideError(workspaceSettingsOverrideMessage(override))
    return route
  } catch (error) {
    route.release()
    throw error
  }
}

async function saysLoggedOut(login: ClaudeLogin, force = false): Promise<boolean> {
  const status = await login.refreshClaudeCliLoginStatus(force)
  return !status.loggedIn && !status.isUnknown
}

const ownLogin = (model: string): ClaudeCodeAccess => ({
  env: {},
  model: legacyToSdkModelString(model),
  usesOwnLogin: true,
  changeRoute: (next) => !next.providerId,
  release: () => undefined,
})

/**
 * Settings of the user or of a workspace win over the environment. Without these a session would go to the endpoint that
 * they name, and take our credentials there.
 */
const OTHER_WAYS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_UNIX_SOCKET',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_MANTLE',
  'CLAUDE_CODE_USE_VERTEX',
]

/** The variables that no settings file may change. A proxy that one names must not get our requests either. */
export const pinnedEnvironment = (
  { env, usesOwnLogin }: Pick<ClaudeCodeAccess, 'env' | 'usesOwnLogin'>,
  surroundings: Environment,
) =>
  usesOwnLogin
    ? env
    : { ...Object.fromEntries(OTHER_WAYS.map((name) => [name, ''])), ...loopbackWithoutProxy(surroundings), ...env }
