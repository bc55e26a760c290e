import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { createHook, type Hook } from '@marnu/maker-shared/hook'
import type { AgentAdapter } from '../engine/types'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { Network } from '../foundation/network'
import { askThread } from '../foundation/threads'
import type { ModelCatalogStore, Providers } from '../providers'
import type { FindSkills } from '../skills/types'
import { createAgentStatus } from './agentStatus'
import { createAgentBinaries } from './binaries'
import { fetchForHost, findRegistryForHosts, type PinnedPackage } from './binaries/hostPackages'
import { createClaudeAgent } from './claude'
import { createCodexAgent } from './codex'
import { createAgentEnvironment, createNetworkBridge, createUserEnvironment, type Environment } from './environment'
import { findHomes } from './pastSessions/agentHomes'
import type { AgentHomes } from './pastSessions/types'
import { createPiAgent } from './pi'
import type { LaterPackages } from './pi/packages/later'
import { type AgentProcesses, createAgentProcesses } from './processes'
import { createFolderTrust } from './shared/folderTrust'
import { openLocalAccess } from './shared/localAccess'
import { leaveToUser } from './shared/reviewedQuestions'
import type { AgentDeps, LocalAccess, LocalAccessOptions, NoteReviewed, ReviewPermission } from './types'

export { type HostPackages, type Machine, type PinnedPackage, packagesForHost } from './binaries/hostPackages'
export { readUserInput } from './shared/attachments'
export { EventQueue } from './shared/eventQueue'

const LOGIN_SHELL_LIMIT_MS = 60_000
const USED_CONVERSATIONS_LIMIT_MS = 10 * 60_000
const REWRITE_LIMIT_MS = 5 * 60_000

/** The agents' libraries, and whoever looks for their logins, find these in the app's own environment. */
const HOMES = ['CLAUDE_CONFIG_DIR', 'CODEX_HOME']

export interface AgentsOptions
  extends Pick<
    AgentDeps,
    | 'connectTools'
    | 'openAddress'
    | 'readSaid'
    | 'userDataDir'
    | 'router'
    | 'settings'
    | 'text'
    | 'modelProxy'
    | 'reviewReadAccess'
  > {
  /** The root of the app. */
  readonly appDir: string
  /** The folder of the data owner's files. */
  readonly ownerDir: () => string
  readonly workersDir: string
  readonly network: Pick<Network, 'fetch' | 'resolveProxy'>
  readonly catalog: AgentDeps['catalog'] & Pick<ModelCatalogStore, 'onChanged'>
  readonly providers: AgentDeps['providers'] & Pick<Providers, 'loginPrograms'>
}

export interface Agents {
  readonly adapters: readonly AgentAdapter[]
  /** Supplies the SSH hosts on which agents can work. */
  readonly openHost: Hook<AgentDeps['openHost']>
  /** Where a host fetches the parts of an agent's program, if it knows no place itself. */
  findRegistryForHosts(): Promise<string>
  /** Brings a part of an agent's program for a host that doesn't get it by itself. */
  fetchPackage(wanted: PinnedPackage): Promise<Uint8Array>
  readonly processes: AgentProcesses
  readonly piPackages: LaterPackages['load']
  /** Until there is a reviewer, the automatic mode leaves everything to the user. */
  readonly reviewPermission: Hook<ReviewPermission>
  readonly noteReviewed: Hook<NoteReviewed>
  /** Agents that run must not go on with what the user has taken back. */
  noteTakenBack(): void
  /** Supplies the skills of the app. Until then the agents have those that they find by themselves. */
  readonly appSkills: Hook<FindSkills>
  readonly findSkills: FindSkills
  readonly findCustomizations: AgentDeps['findCustomizations']
  /** For the session of an agent that runs on another computer. */
  openLocalAccess(options: LocalAccessOptions): LocalAccess
  /** The path of an agent's program; it is fetched when there is none. */
  ensureProgram(kind: AgentKind): Promise<string>
  /** What the user's programs find in a terminal. The login shell is asked for it once. */
  userEnvironment(): Promise<Environment>
  /** The folders that the agents use in a terminal. */
  homes(): Promise<AgentHomes>
  /** Ends what an earlier run of the app has left behind. */
  reapOrphans(): Promise<void>
  dispose(): void
}

/** The agents that this computer can run, and their programs. */
export function createAgents(options: AgentsOptions): Agents {
  const { userDataDir, appDir, workersDir, network, router, settings, providers } = options
  const userEnvironment = createUserEnvironment({
    log: createLogger('agent-environment'),
    readShell: () => askThread(path.join(workersDir, 'loginShell.js'), null, { limitMs: LOGIN_SHELL_LIMIT_MS }),
  })
  const environment = async () => {
    const env = await userEnvironment()
    for (const name of HOMES) if (env[name]) process.env[name] ??= env[name]
    return createAgentEnvironment({ env, resources: settings.agentResources.read() })
  }
  const networkBridge = createNetworkBridge({ network, log: createLogger('agent-network'), environment })
  const binaries = createAgentBinaries({
    userDataDir,
    appDir,
    fetch: network.fetch,
    environment,
    onProgress: (kind, percent) => status.noteDownload(kind, percent),
    onEnd: (kind, error) => void status.noteEnd(kind, error),
  })
  const processes = createAgentProcesses({
    userDataDir,
    priority: () => settings.agentResources.read().processPriority,
  })
  const reviewPermission = createHook(leaveToUser)
  const noteReviewed = createHook<NoteReviewed>(() => {})
  const openHost = createHook<AgentDeps['openHost']>(async () => {
    throw new Error('No SSH host can be reached')
  })
  const noSkills = { skills: [], switchedOff: [] }
  const appSkills = createHook<FindSkills>(async () => noSkills)
  let takenBack = 0
  const deps: AgentDeps = {
    ...options,
    reviewPermission: reviewPermission.call,
    noteReviewed: noteReviewed.call,
    takenBack: () => takenBack,
    binaries,
    environment,
    networkEnvironment: networkBridge.environment,
    registerProcess: processes.register,
    usedConversations: () =>
      askThread(path.join(workersDir, 'usedConversations.js'), userDataDir, { limitMs: USED_CONVERSATIONS_LIMIT_MS }),
    rewriteDatabases: (files) =>
      askThread(path.join(workersDir, 'rewriteDatabases.js'), files, { limitMs: REWRITE_LIMIT_MS }),
    openHost: openHost.call,
    folderTrust: createFolderTrust(options.ownerDir),
    // A conversation can do without them.
    findSkills: (workingDir) =>
      appSkills.call(workingDir).catch((error) => {
        createLogger('skills').error('agents begin without the skills of the app', { error: errorText(error) })
        return noSkills
      }),
    async findCustomizations(request) {
      const { listCustomizations } = await import('./customizations/listCustomizations')
      return listCustomizations(request, { workersDir, environment })
    },
  }
  const pi = createPiAgent(deps)
  const agents = [createClaudeAgent(deps), createCodexAgent(deps), pi]
  const status = createAgentStatus({ router, binaries, agents })
  const loginPrograms = new Map(agents.flatMap((agent) => Object.entries(agent.loginPrograms)))
  const removeLoginPrograms = providers.loginPrograms.set((providerId) => loginPrograms.get(providerId) ?? null)
  // What an agent can do includes its models.
  const stopWatching = options.catalog.onChanged(() => router.push(sessionChannels.maker.onAgentsChanged, undefined))
  return {
    openHost,
    findRegistryForHosts: () => findRegistryForHosts(environment),
    fetchPackage: (wanted) => fetchForHost(wanted, { fetch: network.fetch, environment }),
    adapters: agents.map(({ adapter }) => adapter),
    processes,
    piPackages: pi.packages,
    reviewPermission,
    noteReviewed,
    noteTakenBack() {
      takenBack += 1
    },
    appSkills,
    findSkills: deps.findSkills,
    findCustomizations: deps.findCustomizations,
    openLocalAccess: (options) => openLocalAccess(deps, options),
    ensureProgram: binaries.ensure,
    userEnvironment,
    homes: async () => findHomes(await environment()),
    async reapOrphans() {
      await processes.reapOrphans()
    },
    dispose() {
      stopWatching()
      removeLoginPrograms()
      for (const agent of agents) agent.dispose()
      status.dispose()
      processes.endAll()
      processes.dispose()
      binaries.dispose()
      networkBridge.dispose()
    },
  }
}
