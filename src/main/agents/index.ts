import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentResourceSettings, SubscriptionAccount } from '@marnu/maker-shared/channels'
import type { AgentAdapter } from '../engine/types'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import { registerClaudeCodeSettings, type SmallSettings } from '../foundation/settings'
import type { ModelProxy } from '../modelProxy'
import type { ModelCatalogStore, Providers } from '../providers'
import { createAgentBinaries } from './binaries'
import { type ClaudeLoginStatus, createClaudeCodeAgent, createClaudeLogin, listModelsOfClaudeLogin } from './claude'
import { createAgentEnvironment, createNetworkBridge, createSubagentModelResolver } from './environment'
import { createLoginPrograms } from './loginPrograms'
import { createAgentProcesses } from './processes'
import { createAgentStatus } from './status'

export interface AgentsOptions {
  readonly userDataDir: string
  /** The root of the app. */
  readonly appDir: string
  readonly network: Pick<Network, 'fetch' | 'resolveProxy'>
  readonly router: Pick<Router, 'handle' | 'push'>
  readonly settings: SmallSettings
  readonly modelProxy: ModelProxy
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog' | 'disableOverrides'>
  readonly providers: Pick<Providers, 'getModelContextLimit' | 'loginPrograms' | 'noteLogin'>
}

export interface Agents {
  readonly adapters: readonly AgentAdapter[]
  /** Ends what an earlier run of the app has left behind. */
  reapOrphans(): Promise<void>
  dispose(): void
}

/** The agents that this computer can run, and their programs. */
export function createAgents(options: AgentsOptions): Agents {
  const { userDataDir, appDir, network, router, settings, modelProxy, catalog, providers } = options
  const environment = () => createAgentEnvironment({ resources: settings.agentResources.read() })
  const networkBridge = createNetworkBridge({ network, log: createLogger('agent-network') })
  const networkedEnvironment = async () => ({ ...environment(), ...(await networkBridge.environment()) })
  const binaries = createAgentBinaries({
    userDataDir,
    appDir,
    fetch: network.fetch,
    environment,
    onProgress: (kind, percent) => status.noteDownload(kind, percent),
  })
  const processes = createAgentProcesses({
    userDataDir,
    priority: () => settings.agentResources.read().processPriority,
  })
  const claudeLogin = createClaudeLogin({
    binaryPath: () => binaries.getStatus('claude-code').binaryPath,
    environment,
    log: createLogger('claude-login'),
    onStatus: (status) => providers.noteLogin('anthropic', accountOf(status)),
  })
  const removeLoginPrograms = providers.loginPrograms.set(
    createLoginPrograms({
      program: binaries.ensure,
      environment: networkedEnvironment,
      listClaudeModels: () =>
        listModelsOfClaudeLogin({
          binary: () => binaries.ensure('claude-code'),
          environment: networkedEnvironment,
        }),
      refreshClaudeLogin: () => claudeLogin.refreshClaudeCliLoginStatus(true),
    }),
  )
  const status = createAgentStatus({ router, binaries, claudeLogin })
  const removeSettingsRequests = registerClaudeCodeSettings(router, settings)
  const resolveSubagentModel = createSubagentModelResolver({
    savedModel: () => settings.subagentModels.read().claudeCode,
    catalog: catalog.getActiveCatalog,
    disabled: catalog.disableOverrides.read,
  })
  const claudeCode = createClaudeCodeAgent({
    binary: () => binaries.ensure('claude-code'),
    modelRoute: modelProxy,
    environment: () => ({ ...environment(), ...commandLimit(settings.agentResources.read()) }),
    networkEnvironment: networkBridge.environment,
    login: claudeLogin,
    registerProcess: processes.register,
    availableModels: () => modelsOf(catalog, 'claude-code'),
    contextLimit: (providerId, modelId) =>
      providers.getModelContextLimit({ agent: 'claude-code', providerId: providerId ?? 'anthropic', modelId }),
    // Without a provider the user's own login is used, which serves nothing but its own models.
    subagentModel: (providerId) => resolveSubagentModel(providerId ?? '', providerId ? 'none' : 'oauth-bearer'),
    autoCompactPct: () => settings.claudeCodeCompaction.read().claudeCodeAutoCompactPct,
  })
  return {
    adapters: [claudeCode],
    async reapOrphans() {
      await processes.reapOrphans()
    },
    dispose() {
      removeLoginPrograms()
      removeSettingsRequests()
      status.dispose()
      processes.endAll()
      processes.dispose()
      binaries.dispose()
      networkBridge.dispose()
    },
  }
}

/** Claude Code's own limit for tools that run side by side. */
const commandLimit = ({ maxConcurrentCommands: limit }: AgentResourceSettings): Record<string, string> =>
  limit > 0 ? { CLAUDE_CODE_MAX_TOOL_USE_CONCURRENCY: String(limit) } : {}

function accountOf(status: ClaudeLoginStatus): SubscriptionAccount | null {
  if (!status.loggedIn) return null
  const { email, subscriptionType: plan } = status
  return { ...(email ? { email } : {}), ...(plan ? { plan } : {}) }
}

function modelsOf(catalog: AgentsOptions['catalog'], kind: AgentKind) {
  const models = catalog.getActiveCatalog().providers.flatMap((provider) => provider.models[kind] ?? [])
  return models.map(({ id, name, contextWindow }) => ({ id, name, contextWindow }))
}
