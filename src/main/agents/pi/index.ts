/*
 * Puts the pi agent together from what the app hands in. The adapter and the package service share
 * the program, the runtime folder and the environment, so both work with the same pi. Programs,
 * environment, models and settings are passed as functions and looked up when called, not when the
 * agent is made.
 */
import path from 'node:path'
import { createLogger } from '../../foundation/logger'
import { launchOf } from '../binaries'
import type { Agent, AgentDeps } from '../types'
import { createPiAdapter } from './adapter'
import { createApprovedPackages } from './packages/approved'
import { type LaterPackages, servePackagesLater } from './packages/later'

interface PiAgent extends Agent {
  readonly packages: LaterPackages['load']
}

/** pi. It has no login of its own here: all its models are reached through the app. */
export function createPiAgent(deps: AgentDeps): PiAgent {
  const { catalog, providers, settings, binaries } = deps
  const program = async () => launchOf(await binaries.ensure('pi'))
  const runtimeRoot = path.join(deps.userDataDir, 'pi')
  const log = createLogger('pi-packages')
  // Where both name the same variable, the one for the network wins.
  const environment = async () => ({ ...(await deps.environment()), ...(await deps.networkEnvironment()) })
  // It gets the same runtimeRoot as createApprovedPackages below, which reads from there what new
  // processes may load.
  const packages = servePackagesLater({ ...deps, program, runtimeRoot, log, environment })
  return {
    kind: 'pi',
    adapter: createPiAdapter({
      program,
      runtimeRoot,
      packages: createApprovedPackages(runtimeRoot, log),
      findCustomizations: deps.findCustomizations,
      findSkills: deps.findSkills,
      modelRoute: deps.modelProxy,
      ...(deps.connectTools && { connectTools: deps.connectTools }),
      environment,
      text: deps.text,
      registerProcess: deps.registerProcess,
      openHost: deps.openHost,
      usedConversations: deps.usedConversations,
      folderTrust: deps.folderTrust,
      reviewPermission: deps.reviewPermission,
      noteReviewed: deps.noteReviewed,
      availableModels: () => listModels(catalog),
      contextLimit: (providerId, modelId) =>
        providerId ? providers.getModelContextLimit({ agent: 'pi', providerId, modelId }) : null,
      contextWindow: (providerId, modelId) => findWindow(catalog, providerId, modelId),
      autoCompactPct: () => settings.piCompaction.read().piAutoCompactPct,
    }),
    readLogin: async () => 'unknown',
    loginPrograms: {},
    packages: packages.load,
    dispose() {
      packages.dispose()
    },
  }
}

/**
 * One id can appear several times, once for each provider that has it. A window of 0 is left out
 * like a missing one.
 */
const listModels = (catalog: AgentDeps['catalog']) =>
  catalog
    .getActiveCatalog()
    .providers.flatMap(({ models }) => models.pi ?? [])
    .map(({ id, name, contextWindow }) => ({ id, name, ...(contextWindow && { contextWindow }) }))

/** The same model can have another window at another provider. Where none is named, the smallest is safe. */
function findWindow(catalog: AgentDeps['catalog'], providerId: string | null, modelId: string): number | undefined {
  // With a provider named, its answer stands, even if it is undefined; the other providers aren't
  // asked.
  if (providerId) return catalog.getCatalogModelContextWindow(providerId, 'pi', modelId)
  // Another id gives false and a missing window undefined; both turn into an empty list, which
  // flatMap drops. Windows of 200,000 and 128,000 give 128,000.
  const windows = listModels(catalog).flatMap(({ id, contextWindow }) => (id === modelId && contextWindow) || [])
  // Math.min of nothing is Infinity, so an empty list has to be caught first.
  return windows.length ? Math.min(...windows) : undefined
}
