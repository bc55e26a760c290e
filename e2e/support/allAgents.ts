import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import type { Page } from 'playwright-core'
import { openConversation } from './conversation'
import type { RunningApp } from './host'
import type { ModelServer } from './modelServer'

const agents = path.resolve('e2e/agents/node_modules')

/** As whoever works with it in the terminal has it. A broken one only tells its version. */
export function installPi(home: string, { isBroken = false } = {}): void {
  const node = path.join(agents, `node-${process.platform}-${process.arch}/bin/node`)
  const script = path.join(agents, '@earendil-works/pi-coding-agent/dist/bundle/cli.js')
  const folder = path.join(home, '.local/bin')
  fs.mkdirSync(folder, { recursive: true })
  const refusal = isBroken ? '[ "$1" = --version ] || { echo "pi is out of order" >&2; exit 1; }\n' : ''
  fs.writeFileSync(path.join(folder, 'pi'), `#!/bin/sh\n${refusal}exec "${node}" "${script}" "$@"\n`, { mode: 0o755 })
}

export interface ProviderOptions {
  readonly wireProtocol?: WireProtocol
  readonly name?: string
  readonly modelId?: string
  readonly contextWindow?: number
  readonly key?: string
}

/** Adds the scripted server as a provider whose model every agent can use, or changes it. Answers its id. */
export function addProviderForAll(page: Page, { url }: ModelServer, options: ProviderOptions = {}): Promise<string> {
  return page.evaluate(
    async ({ baseUrl, modelId: id = 'scripted-model', name = 'Scripted', contextWindow = 200_000, ...options }) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const { wireProtocol = 'anthropic-messages', key = 'dummy-key' } = options
      const models = [{ id, name: 'Scripted model', contextWindow }]
      const runtime = { baseUrl, wireProtocol, models }
      const saved = await maker.saveCustomProvider({
        provider: {
          id: name.toLowerCase(),
          name,
          auth: { method: 'apiKey' },
          runtimes: { 'claude-code': runtime, codex: runtime, pi: runtime },
        },
        apiKeys: { 'claude-code': key, codex: key, pi: key },
      })
      if (!saved.ok) throw new Error('the provider was not saved')
      return saved.id
    },
    { baseUrl: url, ...options },
  )
}

/** Opens a session with this agent, which asks nobody, on such a model. Answers its folder. */
export async function openSessionWith(
  agentKind: AgentKind,
  app: RunningApp,
  model: ModelServer,
  options?: ProviderOptions,
  workingDir = path.join(app.home, 'project'),
): Promise<string> {
  const { page } = app
  fs.mkdirSync(workingDir, { recursive: true })
  await beginSession(page, agentKind, workingDir, await addProviderForAll(page, model, options))
  return workingDir
}

/** Opens one more session with this agent, which asks nobody unless it is told to. Answers its id. */
export async function beginSession(
  page: Page,
  agentKind: AgentKind,
  workingDir: string,
  providerId: string,
  permissionMode: 'ask' | 'auto' | 'bypassPermissions' = 'bypassPermissions',
  /** Where it works, if that isn't this computer. */
  elsewhere: { readonly remoteHostId?: string; readonly agentDeviceId?: string } = {},
): Promise<string> {
  const sessionId = await page.evaluate(
    async (options) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const session = { workspaceKind: 'project', model: 'scripted-model', effort: null } as const
      return (await maker.createSession({ ...session, ...options })).sessionId
    },
    { workingDir, agentKind, providerId, permissionMode, ...elsewhere },
  )
  await openConversation(page, `#/cc-agent/${sessionId}`)
  return sessionId
}

/** A command as the model asks for it with the tools that its agent has. */
export function shellCall(toolNames: readonly string[], command: string) {
  const name = toolNames.find((tool) => /^(bash|exec_command|shell_command|shell)$/i.test(tool)) ?? 'no shell tool'
  // Codex would go on after ten seconds.
  if (name === 'exec_command') return { name, input: { cmd: command, yield_time_ms: 30_000 } }
  return { name, input: name === 'shell' ? { command: ['bash', '-c', command] } : { command } }
}
