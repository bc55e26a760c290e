/*
 * Sets up the pi adapter for tests with the installed pi, a home folder given by the test and a
 * model server in place of real providers. `startTestPi` builds the adapter and hands out the list
 * of its processes, `accessTo` describes the server to pi as a provider with two models, and
 * `piTestStart` gives matching options for a session.
 */
import path from 'node:path'
import { closedEnvironment } from '../../../../e2e/support/app'
import type { ModelServer } from '../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../engine/types'
import { createHostTexts } from '../../foundation/hostTexts'
import type { ModelProxy, PiAccess } from '../../modelProxy'
import { scanCustomizations } from '../customizations/scan'
import { findHomes } from '../pastSessions/agentHomes'
import { createAgentProcesses } from '../processes'
import { createFolderTrust } from '../shared/folderTrust'
import { createPiAdapter } from './adapter'
import type { PiAdapterOptions } from './types'

/**
 * Relative to the current directory, so the tests have to be started from the root of the
 * repository.
 */
const agents = path.resolve('e2e/agents/node_modules')

/** The real pi, as it is installed for the tests. */
export const installedPi = {
  command: path.join(agents, `node-${process.platform}-${process.arch}/bin/node`),
  args: [path.join(agents, '@earendil-works/pi-coding-agent/dist/bundle/cli.js')],
}

/** The real pi in a home folder of its own, talking to a scripted model. */
export function startTestPi(home: string, server: ModelServer, options: Partial<PiAdapterOptions> = {}) {
  const processes = createAgentProcesses({ userDataDir: home })
  // The given options are spread last and can replace any of these defaults.
  const adapter = createPiAdapter({
    program: async () => installedPi,
    runtimeRoot: path.join(home, 'data/pi'),
    environment: async () => closedEnvironment(home),
    text: createHostTexts().t,
    registerProcess: processes.register,
    usedConversations: async () => ({ sessionIds: [], sdkSessionIds: [], isComplete: true }),
    folderTrust: createFolderTrust(path.join(home, 'data')),
    // Homes are derived from the closed environment, so definitions come from the test's folder
    // and not from the home of whoever runs the tests.
    findCustomizations: async (request) => scanCustomizations(request, findHomes(closedEnvironment(home))),
    modelRoute: { preparePi: async ({ model }) => accessTo(server, model) },
    ...options,
  })
  return { adapter, pids: processes.list }
}

const PROVIDER = 'scripted'

function accessTo({ url }: ModelServer, model: string): PiAccess {
  // Two models, "scripted-one" and "scripted-two", so that a test can see a subagent use another
  // one than its session.
  const models = ['one', 'two'].map((id) => ({
    id: `scripted-${id}`,
    name: id,
    api: 'anthropic-messages',
    baseUrl: url,
    reasoning: true,
    input: ['text', 'image'] as const,
    cost: { input: 1, output: 2, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 100_000,
    maxTokens: 8000,
  }))
  // Undefined for an unknown model, which also makes `changeRoute` answer false.
  const nameOf = ({ model: id }: Parameters<PiAccess['nameOf']>[0]) =>
    models.some((known) => known.id === id) ? { provider: PROVIDER, model: id } : undefined
  // The header in the models file names the variable that `env` sets; the two have to stay in
  // step.
  return {
    provider: PROVIDER,
    model,
    env: { MARNU_TEST_TOKEN: 'the-token' },
    modelsFile: {
      providers: {
        [PROVIDER]: {
          name: 'Scripted',
          baseUrl: url,
          apiKey: 'dummy',
          headers: { 'x-token': '$MARNU_TEST_TOKEN' },
          models,
        },
      },
    },
    nameOf,
    changeRoute: (route) => nameOf(route) !== undefined,
    release: () => undefined,
  } satisfies Awaited<ReturnType<ModelProxy['preparePi']>>
}

/**
 * The model has to be one that `accessTo` lists. Tests rely on the fixed session id when they
 * forget the session, and on 'ask' to see permission requests.
 */
export const piTestStart = (workingDir: string): AgentStartOptions => ({
  sessionId: 'session-1',
  sessionInstanceId: 'instance-1',
  workingDir,
  model: 'scripted-one',
  providerId: 'scripted',
  effort: null,
  permissionMode: 'ask',
})
