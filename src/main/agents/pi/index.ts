import path from 'node:path'
import { launchOf } from '../binaries'
import type { Agent, AgentDeps } from '../types'
import { createPiAdapter } from './adapter'

/** pi. It has no login of its own here: all its models are reached through the app. */
export function createPiAgent(deps: AgentDeps): Agent {
  const { catalog, providers, settings, binaries } = deps
  return {
    kind: 'pi',
    adapter: createPiAdapter({
      program: async () => launchOf(await binaries.ensure('pi')),
      runtimeRoot: path.join(deps.userDataDir, 'pi'),
      modelRoute: deps.modelProxy,
      environment: deps.environment,
      registerProcess: deps.registerProcess,
      folderTrust: deps.folderTrust,
      availableModels: () => listModels(catalog),
      contextLimit: (providerId, modelId) =>
        providerId ? providers.getModelContextLimit({ agent: 'pi', providerId, modelId }) : null,
      contextWindow: (providerId, modelId) => findWindow(catalog, providerId, modelId),
      autoCompactPct: () => settings.piCompaction.read().piAutoCompactPct,
    }),
    readLogin: async () => 'unknown',
    loginPrograms: {},
    dispose() {},
  }
}

const listModels = (catalog: AgentDeps['catalog']) =>
  catalog
    .getActiveCatalog()
    .providers.flatMap(({ models }) => models.pi ?? [])
    .map(({ id, name, contextWindow }) => ({ id, name, ...(contextWindow && { contextWindow }) }))

/** The same model can have another window at another provider. Where none is named, the smallest is safe. */
function findWindow(catalog: AgentDeps['catalog'], providerId: string | null, modelId: string): number | undefined {
  if (providerId) return catalog.getCatalogModelContextWindow(providerId, 'pi', modelId)
  const windows = listModels(catalog).flatMap(({ id, contextWindow }) => (id === modelId && contextWindow) || [])
  return windows.length ? Math.min(...windows) : undefined
}
