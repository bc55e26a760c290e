/*
 * Runs the agent command lines for real and checks both ends: what they print or leave on disk,
 * and what the scripted server behind the proxy was asked. makeProviders describes that server to
 * the proxy under one provider id per protocol, plus two ids that are bound to fail. A test hands
 * an agent, a provider id and a prompt to run, which gets the command line from COMMANDS, and each
 * of those first asks the proxy to prepare the route. Server, proxy and network are shared by the
 * tests, so requests have to be told apart by the text of their prompt.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import type { Network } from '../src/main/foundation/network'
import { createModelProxy, type ModelProxy } from '../src/main/modelProxy'
import { optionsFor } from '../src/main/modelProxy/testOptions'
import { shellCall } from './support/allAgents'
import { closedEnvironment, freshHome } from './support/app'
import { type ModelServer, modelServer } from './support/modelServer'

// The real agents, each started as a child process against the model proxy, with a scripted model behind it.

const PROTOCOLS = ['anthropic-messages', 'openai-responses', 'openai-chat', 'google-generative-ai'] as const
/**
 * The order matters: results come back from Promise.all in this order and are compared by
 * position. The faults test also expects exactly three results, so another agent needs another
 * true there.
 */
const AGENTS = ['claude-code', 'codex', 'pi'] as const
/**
 * Here only the options of the proxy are given this key. Finding it as the single credential
 * upstream shows that the proxy has put it in.
 */
const KEY = 'the-real-key'
const modules = path.resolve(import.meta.dirname, '../node_modules')
const ownAgents = path.resolve(import.meta.dirname, 'agents/node_modules')
const png =
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAIAAACQkWg2AAAAFklEQVR42mP4z8BAEmIY1TCqYfhqAACQ+f8B8u7oVwAAAABJRU5ErkJggg=='

let upstream: ModelServer
let proxy: ModelProxy
let network: Network
/**
 * Children that have not closed yet. run adds and removes them, so after a test that failed or
 * timed out the ones left over can still be killed.
 */
const running = new Set<ChildProcess>()

// The server must be up first, because makeProviders reads its url. The proxy is started before
// the first agent asks it for a route.
beforeAll(async () => {
  upstream = await modelServer()
  const options = optionsFor(makeProviders(), () => KEY)
  network = options.network
  proxy = createModelProxy(options)
  await proxy.start()
})

afterEach(() => {
  for (const child of running) child.kill('SIGKILL')
})

// The proxy goes before the server it forwards to, and the network it was built with goes last.
afterAll(async () => {
  await proxy.dispose()
  await upstream.close()
  network.dispose()
})

// The name of a protocol is also the id of its provider, so it can be handed to run as it is.
describe.each(PROTOCOLS)('over %s', (protocol) => {
  it('each agent looks at an image, runs a tool and answers', async () => {
    const outcomes = await Promise.all(
      AGENTS.map(async (agent) => {
        const before = upstream.requests.length
        // The three agents run at the same time against one server. This text, such as "codex over
        // openai-chat", stands in the prompt and so picks out the requests of one agent, both for
        // the scripted answer and for the checks.
        const marker = `${agent} over ${protocol}`
        // This makes a conversation of two steps: without a tool result the model asks for the
        // shell command, and with one it ends. The last text comes in two pieces, which have to
        // show up joined as "all done".
        upstream.script({
          when: ({ body }) => JSON.stringify(body).includes(marker),
          answer: ({ toolResults, toolNames }) =>
            toolResults.length
              ? { thinking: 'it worked', text: ['all ', 'done'] }
              : { text: 'I run it.', toolCalls: [shellCall(toolNames, 'echo made-by-the-agent > proof.txt')] },
        })
        const { cwd, output } = await run(agent, protocol, `${marker}: write the proof`)
        const own = upstream.requests.slice(before).filter(({ body }) => JSON.stringify(body).includes(marker))
        // Where a check fails, the output takes the place of true, so the comparison shows what
        // the agent printed. An agent that sent no request would pass sawImage, as every holds for
        // an empty list, but its empty spoken and keys would still fail.
        return {
          agent,
          proof: fs.existsSync(path.join(cwd, 'proof.txt')) || output,
          answered: output.includes('all done') || output,
          spoken: [...new Set(own.map((request) => request.protocol))],
          sawImage: own.every(({ imageCount }) => imageCount > 0),
          keys: [...new Set(own.flatMap(({ headers }) => credentialsIn(headers)))],
        }
      }),
    )
    expect(outcomes).toEqual(
      AGENTS.map((agent) => ({ agent, proof: true, answered: true, spoken: [protocol], sawImage: true, keys: [KEY] })),
    )
  })
})

describe('what goes wrong reaches each agent as a text of its own', () => {
  // The last two have no status because nothing is scripted for them: the address of the provider
  // itself makes them fail.
  const faults = [
    { fault: 'a wrong key', provider: 'anthropic-messages', status: 401, says: /the key is wrong/ },
    {
      fault: 'a model that does not exist',
      provider: 'openai-responses',
      status: 404,
      says: /no such model here|selected model .*may not exist/,
    },
    { fault: 'a wrong address', provider: 'lost', says: /there is no model API at .*\/nowhere/ },
    { fault: 'a server that is down', provider: 'down', says: /nothing is listening on that local port/ },
  ]
  it.each(faults)('$fault', async ({ provider, status, says }) => {
    const error = status === 401 ? 'the key is wrong' : 'no such model here'
    // The status is part of the prompt, so the answer scripted for 401 does not match the prompt
    // for 404.
    if (status) upstream.script({ user: `answer with ${status}`, answer: { status, error } })
    const outputs = await Promise.all(AGENTS.map((agent) => run(agent, provider, `answer with ${status}`)))
    // Agents may wrap their lines, so runs of white space are folded before the text is searched.
    expect(outputs.map(({ output }) => says.test(output.replace(/\s+/g, ' ')) || output)).toEqual([true, true, true])
  })
})

/**
 * Gathers the credentials from whichever of the three headers are set. Without the prefix, "Bearer
 * the-real-key" and a bare "the-real-key" count as the same key. Like COMMANDS, this is a const
 * below the tests, so it can be used inside a test but not directly in a describe callback, which
 * runs before this line.
 */
const credentialsIn = (headers: Readonly<Record<string, unknown>>): string[] =>
  ['authorization', 'x-api-key', 'x-goog-api-key'].flatMap((name) =>
    headers[name] ? String(headers[name]).replace('Bearer ', '') : [],
  )

/**
 * Gives each agent a home of its own and resolves once the process has closed, whatever its exit
 * code. Callers must judge by the output and the folder. If the program can't be started, once
 * rejects with that error.
 */
async function run(agent: AgentKind, providerId: string, prompt: string) {
  const home = freshHome()
  const cwd = path.join(home, 'work')
  fs.mkdirSync(cwd)
  const image = path.join(home, 'dot.png')
  fs.writeFileSync(image, Buffer.from(png, 'base64'))
  const route = { sessionId: crypto.randomUUID(), providerId, model: 'scripted-model' }
  const { file, args, env, input } = await COMMANDS[agent](route, prompt, image, home)
  // What the command brings along comes last, so it wins over the closed environment.
  const child = spawn(file, args, { cwd, env: { ...closedEnvironment(home), ...env } })
  running.add(child)
  let output = ''
  child.stdout.on('data', (text) => (output += text))
  child.stderr.on('data', (text) => (output += text))
  // Without an input this just closes stdin, so the agent doesn't wait for more.
  child.stdin.end(input)
  // Its output says why it took so long.
  const timer = setTimeout(() => child.kill('SIGKILL'), 40_000)
  // Unlike exit, close comes after the output streams have ended, so nothing is missing from the
  // output. It also comes after the timer has killed the child.
  await once(child, 'close')
  clearTimeout(timer)
  running.delete(child)
  return { cwd, output }
}

type Route = { sessionId: string; providerId: string; model: string }
interface Command {
  readonly file: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
  readonly input?: string
}

/**
 * Typed over AgentKind, so a new kind does not compile until it has a command here.
 */
const COMMANDS: Record<AgentKind, (route: Route, prompt: string, image: string, home: string) => Promise<Command>> = {
  // The picture travels inside the message on stdin, so the image file is not needed. The message
  // is one line of JSON and ends with a line break, as stream-json expects.
  async 'claude-code'(route, prompt) {
    const { env, model } = await proxy.prepareClaudeCode(route)
    const source = { type: 'base64', media_type: 'image/png', data: png }
    const content = [
      { type: 'image', source },
      { type: 'text', text: prompt },
    ]
    // With -p, Claude Code accepts stream-json as its output format only together with --verbose.
    const streams = ['--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose']
    return {
      file: path.join(modules, '@anthropic-ai/claude-agent-sdk-linux-x64/claude'),
      args: ['-p', ...streams, '--allowedTools', 'Bash', '--model', model],
      env: { ...env, DISABLE_TELEMETRY: '1', CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1' },
      input: `${JSON.stringify({ type: 'user', message: { role: 'user', content } })}\n`,
    }
  },
  async codex(route, prompt, image) {
    const { config, model } = await proxy.prepareCodex(route)
    // The work folder is no Git repository, and nobody is there to approve the command. In the
    // arguments below, settingsOf turns { a: { b: 1 } } into "-c a.b=1", and "--" keeps the prompt
    // from being taken for one more image.
    const free = ['--skip-git-repo-check', '--dangerously-bypass-approvals-and-sandbox']
    return {
      file: path.join(ownAgents, '.bin/codex'),
      args: ['exec', ...settingsOf(config), ...free, '-m', model, '-i', image, '--', prompt],
      env: {},
    }
  },
  async pi(route, prompt, image, home) {
    const { env, modelsFile, provider, model } = await proxy.preparePi(route)
    // The models file has to be in the home before run starts the process. The "@" before the path
    // below hands the picture over as an attachment.
    fs.mkdirSync(path.join(home, '.pi/agent'), { recursive: true })
    fs.writeFileSync(path.join(home, '.pi/agent/models.json'), JSON.stringify(modelsFile))
    return {
      // It needs a newer Node than the app does.
      file: path.join(ownAgents, '.bin/node'),
      args: [path.join(ownAgents, '.bin/pi'), '-p', '--provider', provider, '--model', model, `@${image}`, prompt],
      env,
    }
  },
}

/** A configuration as arguments of Codex. */
const settingsOf = (config: object, place = ''): readonly string[] =>
  Object.entries(config).flatMap(([key, value]) =>
    typeof value === 'object'
      ? settingsOf(value, `${place}${key}.`)
      : ['-c', `${place}${key}=${JSON.stringify(value)}`],
  )

function makeProviders(): readonly CatalogProvider[] {
  const model: CatalogModel = { id: 'scripted-model', name: 'Scripted', efforts: [], supportsImageInput: true }
  const provider = (
    id: string,
    address: string,
    wireProtocol?: WireProtocol,
    requestPath?: string,
  ): CatalogProvider => {
    // Fields that were not given are left out altogether rather than set to undefined.
    const routing = {
      upstream: address,
      authStrategy: 'api-key-header',
      ...(wireProtocol && { wireProtocol }),
      ...(requestPath && { requestPath }),
    } as const
    return {
      id,
      name: id,
      source: 'user',
      agents: AGENTS,
      auth: { method: 'apiKey' },
      routing: { 'claude-code': routing, codex: routing, pi: routing },
      models: { 'claude-code': [model], codex: [model], pi: [model] },
    }
  }
  // "lost" reaches the running server but on a path without a model API, while "down" names a
  // local port on which the test expects nobody to listen.
  return [
    ...PROTOCOLS.map((protocol) => provider(protocol, `${upstream.url}/v1`, protocol)),
    provider('lost', upstream.url, undefined, '/nowhere'),
    provider('down', 'http://127.0.0.1:9/v1'),
  ]
}
