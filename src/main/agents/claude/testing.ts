/*
 * Wires a Claude adapter for tests: the program comes from where the tests run, home and records
 * lie in a folder that the caller gives, and model requests go to a scripted server. The adapter
 * is returned together with the list of its processes, and a session begins when its caller passes
 * the start options from here to it.
 */
import path from 'node:path'
import { closedEnvironment } from '../../../../e2e/support/app'
import type { ModelServer } from '../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../engine/types'
import { createHostTexts } from '../../foundation/hostTexts'
import { createAgentBinaries } from '../binaries'
import { createAgentProcesses } from '../processes'
import { createFolderTrust } from '../shared/folderTrust'
import { createClaudeAdapter } from './adapter'
import type { ClaudeAdapterOptions } from './types'

const installed = createAgentBinaries({
  userDataDir: '/nowhere',
  appDir: path.resolve('.'),
  fetch,
  environment: async () => ({}),
})

/**
 * These are spread over the defaults last, so each one replaces its default whole. Only `env` is
 * merged, and an `environment` given here drops it.
 */
export interface ClaudeTestOptions extends Partial<ClaudeAdapterOptions> {
  readonly env?: Readonly<Record<string, string>>
}

/** The real Claude Code in a home folder of its own, talking to a scripted model. */
export function startTestClaude(home: string, server: ModelServer, { env, ...options }: ClaudeTestOptions = {}) {
  const processes = createAgentProcesses({ userDataDir: home })
  const adapter = createClaudeAdapter({
    binary: () => installed.ensure('claude-code'),
    // With no retries, a request that fails ends the turn at once. `env` comes last and can change
    // even that.
    environment: async () => ({ ...closedEnvironment(home), CLAUDE_CODE_MAX_RETRIES: '0', ...env }),
    registerProcess: processes.register,
    folderTrust: createFolderTrust(path.join(home, 'data')),
    text: createHostTexts().t,
    transcriptsFile: path.join(home, 'records.txt'),
    usedConversations: async () => ({ sessionIds: [], sdkSessionIds: [], isComplete: true }),
    emptyFolder: path.join(home, 'data/no-project'),
    modelRoute: {
      prepareClaudeCode: async ({ model }) => ({
        env: { ANTHROPIC_BASE_URL: server.url, ANTHROPIC_API_KEY: 'dummy-key' },
        model,
        usesOwnLogin: false,
        // Says yes to a new route, but the server stays the same.
        changeRoute: () => true,
        release: () => undefined,
      }),
    },
    ...options,
  })
  return { adapter, pids: processes.list }
}

export const claudeTestStart = (workingDir: string): AgentStartOptions => ({
  sessionId: 'session-1',
  sessionInstanceId: 'instance-1',
  workingDir,
  model: 'claude-haiku-4-5',
  providerId: 'scripted',
  effort: null,
  permissionMode: 'ask',
})
