import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { SubscriptionAccount } from '@marnu/maker-shared/channels'
import type { AgentAdapter } from '../engine/types'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import type { SmallSettings } from '../foundation/settings'
import type { ModelProxy } from '../modelProxy'
import type { ModelCatalogStore, Providers } from '../providers'
import { createAgentBinaries } from './binaries'
import { type ClaudeLoginStatus, createClaudeCodeAgent, createClaudeLogin, listModelsOfClaudeLogin } from './claude'
import { createAgentEnvironment } from './environment'
import { createLoginPrograms } from './loginPrograms'
import { createAgentProcesses } from './processes'
import { createAgentStatus } from './status'

export interface AgentsOptions {
  readonly userDataDir: string
  /** The root of the app. */
  readonly appDir: string
  readonly network: Pick<Network, 'fetch'>
  readonly router: Pick<Router, 'handle' | 'push'>
  readonly settings: Pick<SmallSettings, 'agentResources' | 'claudeCodeCompaction'>
  readonly modelProxy: ModelProxy
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>
  readonly providers: Pick<Providers, 'getModelContextLimit' | 'loginPrograms' | 'noteLogin'>
}

export interface Agents {
  readonly adapters: readonly AgentAdapter[]
  /** Ends what an earlier run of the app has left behind. */
  reapOrphans(): void
  dispose(): void
}

/** The agents that this computer can run, and their programs. */
export function createAgents(options: AgentsOptions): Agents {
  const { userDataDir, appDir, network, router, settings, modelProxy, catalog, providers } = options
  const environment = () => createAgentEnvironment({ resources: settings.agentResources.read() })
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
      environment,
      listClaudeModels: () => listModelsOfClaudeLogin({ binary: () => binaries.ensure('claude-code'), environment }),
      refreshClaudeLogin: () => claudeLogin.refreshClaudeCliLoginStatus(true),
    }),
  )
  const status = createAgentStatus({ router, binaries, claudeLogin })
  const claudeCode = createClaudeCodeAgent({
    binary: () => binaries.ensure('claude-code'),
    modelRoute: modelProxy,
    environment,
    login: claudeLogin,
    registerProcess: processes.register,
    availableModels: () => modelsOf(catalog, 'claude-code'),
    contextLimit: (providerId, modelId) =>
      providers.getModelContextLimit({ agent: 'claude-code', providerId: providerId ?? 'anthropic', modelId }),
    autoCompactPct: () => settings.claudeCodeCompaction.read().claudeCodeAutoCompactPct,
  })
  return {
    adapters: [claudeCode],
    reapOrphans: () => void processes.reapOrphans(),
    dispose() {
      removeLoginPrograms()
      status.dispose()
      processes.endAll()
      processes.dispose()
      binaries.dispose()
    },
  }
}

function accountOf(status: ClaudeLoginStatus): SubscriptionAccount | null {
  if (!status.loggedIn) return null
  const { email, subscriptionType: plan } = status
  return { ...(email ? { email } : {}), ...(plan ? { plan } : {}) }
}

function modelsOf(catalog: AgentsOptions['catalog'], kind: AgentKind) {
  const models = catalog.getActiveCatalog().providers.flatMap((provider) => provider.models[kind] ?? [])
  return models.map(({ id, name, contextWindow }) => ({ id, name, contextWindow }))
}
