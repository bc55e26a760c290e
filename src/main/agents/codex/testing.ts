/*
 * Puts the real Codex program to work in tests, with scripted models to answer it. `begin` is the
 * usual way in: it makes a home folder and a model server, has `startTestCodex` wire adapter,
 * hosts and login together, and registers the cleanup. By default a session goes from the adapter
 * to a Codex process, which sends its model requests to the scripted server, directly or through a
 * relay that rewrites tool calls. The usage reports and context limits are shared with the test,
 * which can read the one and change the other while conversations run.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { text as readText } from 'node:stream/consumers'
import type { SubscriptionAccount } from '@marnu/maker-shared/channels'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { usageLimitEnd } from '@marnu/maker-shared/subscriptionUsage'
import { closedEnvironment, freshHome } from '../../../../e2e/support/app'
import { type ModelServer, modelServer, type Rule } from '../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../engine/types'
import { createLogger } from '../../foundation/logger'
import type { UsageReport } from '../../providers'
import type { ConnectTools } from '../../tools'
import { programPath, thisMachine } from '../binaries/pins'
import { createAgentProcesses } from '../processes'
import { createFolderTrust } from '../shared/folderTrust'
import { leaveToUser } from '../shared/reviewedQuestions'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import type { ReviewPermission } from '../types'
import { createCodexAdapter } from './adapter'
import { createCodexHosts } from './appServer/hosts'
import { createFolderHooks } from './folderHooks'
import { createCodexHomes } from './homes'
import { createCodexLogin } from './login'
import { rewriteDatabases } from './records/rewriteDatabases'

/** The program as the tests have it, whatever else is installed. */
export const codexProgram = programPath(
  'codex',
  path.resolve(`e2e/agents/node_modules/@openai/codex-${process.platform}-${process.arch}`),
  thisMachine(),
)

/** The real Codex in a home folder of its own, talking to a scripted model. */
export function startTestCodex(
  home: string,
  server: Pick<ModelServer, 'url'>,
  onAccount: (account: SubscriptionAccount | null) => void = () => {},
  connectTools?: ConnectTools,
  reviewPermission: ReviewPermission = leaveToUser,
  questionLimitSeconds?: number,
) {
  const processes = createAgentProcesses({ userDataDir: home })
  // Filled by `onUsage` below and handed out as the same array, so a test sees reports that arrive
  // after the start. The usage limit is judged by the last entry alone.
  const usages: UsageReport[] = []
  // `contextLimit` looks here at each call, so an entry that a test adds later counts from then
  // on. A model without an entry has null.
  const contextLimits = new Map([['large-model', 1_000_000]])
  const program = {
    binary: async () => codexProgram,
    environment: async () => closedEnvironment(home),
    registerProcess: processes.register,
    homes: createCodexHomes(path.join(home, 'data'), createLogger('codex')),
    log: createLogger('codex'),
  }
  const hosts = createCodexHosts({
    ...program,
    networkEnvironment: async () => ({}),
    // `login` is made further down, because it needs `hosts`. The arrow function looks it up only
    // when it is called; passing `login.noteRefused` itself would fail before `login` exists.
    onAuthInvalidated: () => void login.noteRefused(),
    onUsage: (report) => usages.push(report),
  })
  const provider = { name: 'Scripted', base_url: `${server.url}/v1`, wire_api: 'responses', supports_websockets: false }
  const adapter = createCodexAdapter({
    hosts,
    folderTrust: createFolderTrust(path.join(home, 'data')),
    findFolderHooks: createFolderHooks(program),
    reviewPermission,
    ...(questionLimitSeconds && { questionLimitSeconds }),
    noteReviewed: () => {},
    usedConversations: async () => ({ sessionIds: [], sdkSessionIds: [], isComplete: true }),
    rewriteDatabases: async (files) => rewriteDatabases(files),
    ...(connectTools && { connectTools }),
    readSaid: async (sessionId) => (sessionId === 'kept' ? [{ role: 'user', text: 'the word is apple' }] : []),
    usageLimitEnd: (model) =>
      usageLimitEnd({ windows: usages.at(-1)?.windows ?? [], updatedAtMs: 0 }, model, Date.now()),
    contextLimit: (_providerId, model) => contextLimits.get(model) ?? null,
    availableModels: () => [],
    subagentModels: (providerId) =>
      providerId === 'leaves-choice'
        ? [
            {
              providerId: 'other',
              model: { id: 'small-model', name: 'Small', description: 'Quick.', efforts: ['low'] },
            },
          ]
        : undefined,
    modelRoute: {
      // The provider id picks the route: 'chatgpt' names `openai` and adds no config, 'own-login'
      // uses the scripted server with a login required, and any other id, such as 'scripted', uses
      // that server without one.
      prepareCodex: async ({ model, providerId }) => ({
        model,
        ...(providerId === 'chatgpt'
          ? { modelProvider: 'openai', config: {}, usesOwnLogin: true }
          : providerId === 'own-login'
            ? {
                modelProvider: 'own',
                config: { model_providers: { own: { ...provider, requires_openai_auth: true } } },
                usesOwnLogin: true,
              }
            : {
                modelProvider: 'marnu',
                config: { model_provider: 'marnu', model_providers: { marnu: provider } },
                usesOwnLogin: false,
              }),
        isOutdated: () => false,
        // A session can change its route as long as both ids or neither are 'own-login': from
        // 'scripted' to 'leaves-choice' gives true, from 'scripted' to 'own-login' false.
        changeRoute: (route) => (route.providerId === 'own-login') === (providerId === 'own-login'),
        release: () => undefined,
      }),
    },
  })
  const login = createCodexLogin({
    binaries: { ensure: async () => codexProgram },
    environment: async () => closedEnvironment(home),
    networkEnvironment: async () => ({}),
    hosts,
    userDataDir: path.join(home, 'data'),
    log: createLogger('codex'),
    onAccount,
    onRefused: () => {},
  })
  return { adapter, hosts, login, usages, contextLimits, pids: processes.list }
}

export const codexTestStart = (workingDir: string): AgentStartOptions => ({
  sessionId: 'session-1',
  sessionInstanceId: 'instance-1',
  workingDir,
  model: 'scripted-model',
  providerId: 'scripted',
  effort: null,
  permissionMode: 'ask',
})

/**
 * A model that can call tools by names like "agents:spawn_agent": Codex keeps some of its tools in groups, and the scripted
 * models know none. An input that is only a `script` goes there as it is.
 */
export async function withToolGroups(server: ModelServer): Promise<ModelServer> {
  const relay = http.createServer(async (req, res) => {
    const body = await readText(req)
    const headers = { 'content-type': 'application/json' }
    const answer = await fetch(`${server.url}${req.url}`, { method: 'POST', headers, body })
    const text = await answer.text()
    res.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? '' })
    // The reviver sees every value, inner ones first, so a function call is found however deep it
    // lies in the event.
    const inGroups = (json: string) => JSON.stringify(JSON.parse(json, (_key, value) => inGroup(value)))
    // Only lines that are a JSON object as a whole, with or without `data: ` before it, are
    // rewritten; others, such as blank lines, pass as they are. The answer was read to its end
    // before, so a stream arrives in one piece.
    res.end(text.replace(/^(data: )?(\{.*\})$/gm, (_line, head = '', json) => head + inGroups(json)))
  })
  await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve))
  const { port } = relay.address() as AddressInfo
  return {
    ...server,
    url: `http://127.0.0.1:${port}`,
    async close() {
      relay.closeAllConnections()
      relay.close()
      await server.close()
    },
  }
}

/**
 * Turns 'agents:spawn_agent' into the namespace 'agents' and the name 'spawn_agent'. Other values
 * come back untouched, and so does a call whose name has no colon or more than one. With a
 * `script` among its arguments the call also becomes a custom tool call, whose input is that
 * script.
 */
function inGroup(value: unknown): unknown {
  if (!isRecord(value) || value.type !== 'function_call') return value
  const [, namespace, name] = /^(\w+):(\w+)$/.exec(String(value.name)) ?? []
  if (!name) return value
  const input = parseJsonRecord(String(value.arguments))?.script
  return { ...value, namespace, name, ...(input !== undefined && { type: 'custom_tool_call', input }) }
}

/** A home folder with a folder to work in, a scripted model, and conversations with Codex. */
export async function begin(
  rules: readonly Rule[],
  {
    hasToolGroups = false,
    review = leaveToUser,
    questionLimitSeconds,
  }: { hasToolGroups?: boolean; review?: ReviewPermission; questionLimitSeconds?: number } = {},
) {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  const scripted = await modelServer(rules)
  const server = hasToolGroups ? await withToolGroups(scripted) : scripted
  const { adapter, hosts, pids, login, usages, contextLimits } = startTestCodex(
    home,
    server,
    undefined,
    undefined,
    review,
    questionLimitSeconds,
  )
  // The adapter goes first, so that no Codex is left talking to a server that has closed. Closing
  // the relay closes the scripted server behind it too.
  closeAfterTest(async () => {
    await adapter.dispose?.()
    await server.close()
  })
  const converse = async (more: Partial<AgentStartOptions> = {}) =>
    new ReadConversation(await adapter.startSession({ ...codexTestStart(workingDir), ...more }))
  const lastRequest = () => JSON.stringify(server.requests.at(-1)?.body)
  return { home, workingDir, server, adapter, hosts, login, usages, contextLimits, pids, converse, lastRequest }
}

/** Answers everything in turn, and keeps what was asked. */
export function answering(
  { session }: ReadConversation,
  ...answers: readonly InteractionDecision[]
): InteractionRequest[] {
  // The test gets this very array, so it grows as questions come. The first request takes the
  // first answer, the second the next; once they are used up, each further one is denied.
  const asked: InteractionRequest[] = []
  session.setInteractionResolver(async (request) => {
    asked.push(request)
    return answers[asked.length - 1] ?? { kind: 'permission', behavior: 'deny' }
  })
  return asked
}
