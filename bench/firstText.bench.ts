/*
 * For each kind of agent, compares the time from a send to the first streamed text in the app with
 * that of the same program started directly. The loop near the end opens a session in the app,
 * then has `PROGRAMS` start the second process in the same folder and with the same model server.
 * Both sides have a first turn that isn't counted, and then take turns. The three programs all
 * read and write JSON line by line, so `speakTo` handles them alike and a `Language` says how a
 * message, a text and the end of a turn look.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { installPi, openSessionWith } from '../e2e/support/allAgents'
import { say } from '../e2e/support/conversation'
import { attachToApp, closedEnvironment, launchHost, makeHome } from '../e2e/support/host'
import { type ModelServer, modelServer } from '../e2e/support/modelServer'
import { median, printFigure } from './support/figure'

// From the send to the first streamed text, in a session that lives already: against the same program by hand.

const ROUNDS = 20
const agents = path.resolve('e2e/agents/node_modules')
const codexProgram = path.join(agents, '@openai/codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex')

interface ByHand {
  /** Answers how long the first text took, once the turn has ended. */
  send(): Promise<number>
  end(): void
}

type Line = Readonly<Record<string, unknown>>

/**
 * Each entry starts its program and does whatever must come before the first message. The `Record`
 * over `AgentKind` makes the compiler ask for an entry when a kind is added.
 */
const PROGRAMS: Record<AgentKind, (home: string, folder: string, model: ModelServer) => Promise<ByHand>> = {
  async 'claude-code'(home, folder, model) {
    const program = path.resolve('node_modules/@anthropic-ai/claude-agent-sdk-linux-x64/claude')
    const formats = ['--input-format', 'stream-json', '--output-format', 'stream-json']
    const args = ['-p', ...formats, '--include-partial-messages', '--verbose', '--model', 'scripted-model']
    const env = { ...closedEnvironment(home), ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'dummy' }
    const message = { role: 'user', content: 'go on' }
    return speakTo(spawn(program, args, { cwd: folder, env }), {
      message: () => ({ type: 'user', message, parent_tool_use_id: null, session_id: '' }),
      isText: ({ event }) => (event as Line | undefined)?.type === 'content_block_delta',
      isEnd: ({ type }) => type === 'result',
    })
  },
  async codex(home, folder, model) {
    // A directory of its own keeps the settings and sessions of this process apart from those of
    // the app in the same home.
    const ownHome = path.join(home, 'by-hand')
    fs.mkdirSync(ownHome)
    const env = { ...closedEnvironment(home), CODEX_HOME: ownHome }
    const child = spawn(codexProgram, ['app-server'], { cwd: folder, env })
    const answers = createInterface(child.stdout)[Symbol.asyncIterator]()
    // Shared by the requests below and the later turns, so no id comes twice: 1 for initialize, 2
    // for thread/start, 3 for the first turn.
    let lastId = 0
    const frame = (method: string, params: Line) => ({ jsonrpc: '2.0', id: ++lastId, method, params })
    async function ask(method: string, params: Line): Promise<Line> {
      const request = frame(method, params)
      child.stdin.write(`${JSON.stringify(request)}\n`)
      // Lines are read until one carries the id of the request. Notifications that come in between
      // have another shape and are passed over.
      for (;;) {
        const answer = JSON.parse((await answers.next()).value)
        if (answer.id === request.id) return answer.result
      }
    }
    await ask('initialize', { clientInfo: { name: 'bench', version: '1' } })
    // A notification has no id and gets no answer, so `ask` would wait for it in vain.
    child.stdin.write('{"jsonrpc":"2.0","method":"initialized"}\n')
    const provider = { name: 'Scripted', base_url: `${model.url}/v1`, wire_api: 'responses' }
    const config = { model_providers: { scripted: provider } }
    const start = { cwd: folder, model: 'scripted-model', modelProvider: 'scripted', config }
    // The thread is started once and its id goes into each turn, so all rounds continue one
    // conversation, as they do in the app.
    const { thread } = await ask('thread/start', start)
    const input = [{ type: 'text', text: 'go on' }]
    return speakTo(child, {
      message: () => frame('turn/start', { threadId: (thread as Line).id, input }),
      isText: ({ method }) => method === 'item/agentMessage/delta',
      isEnd: ({ method }) => method === 'turn/completed',
    })
  },
  async pi(home, folder, model) {
    const ownHome = path.join(home, 'by-hand')
    fs.mkdirSync(ownHome)
    const provider = {
      api: 'anthropic-messages',
      baseUrl: model.url,
      apiKey: 'dummy',
      models: [{ id: 'scripted-model' }],
    }
    // Written before the program starts, which is told by its arguments to use this directory and
    // the provider and model named in it.
    fs.writeFileSync(path.join(ownHome, 'models.json'), JSON.stringify({ providers: { scripted: provider } }))
    const env = { ...closedEnvironment(home), PI_OFFLINE: '1' }
    const args = ['--mode', 'rpc', '--agent-dir', ownHome, '--provider', 'scripted', '--model', 'scripted-model']
    return speakTo(spawn(path.join(home, '.local/bin/pi'), args, { cwd: folder, env }), {
      message: () => ({ type: 'prompt', message: 'go on' }),
      isText: ({ assistantMessageEvent: event }) => (event as Line | undefined)?.type === 'text_delta',
      isEnd: ({ type }) => type === 'agent_end',
    })
  },
}

interface Language {
  readonly message: () => Line
  readonly isText: (line: Line) => boolean
  readonly isEnd: (line: Line) => boolean
}

async function speakTo(child: ChildProcessWithoutNullStreams, { message, isText, isEnd }: Language): Promise<ByHand> {
  // One listener stays for the life of the process and calls whatever `onLine` is at the time.
  // Each `send` puts its own function there. Until the first one, lines are parsed and dropped.
  let onLine = (_line: Line) => {}
  createInterface(child.stdout).on('line', (line) => onLine(JSON.parse(line)))
  async function send(): Promise<number> {
    const started = performance.now()
    let first = 0
    // The function is in place before the message is written, since a promise runs its body at
    // once. No line of the answer can be missed.
    const ended = new Promise<void>((resolve) => {
      onLine = (line) => {
        // Only the first text sets the time, and later ones leave it alone.
        if (!first && isText(line)) first = performance.now() - started
        if (isEnd(line)) resolve()
      }
    })
    child.stdin.write(`${JSON.stringify(message())}\n`)
    // The time is known earlier, but the turn has to be over first. Otherwise the next message
    // would go out while this one is still being answered.
    await ended
    return first
  }
  // The first turn carries the start of the program, so its time is thrown away. The app has its
  // 'warm up' for the same purpose.
  await send()
  return { send, end: () => child.kill() }
}

for (const kind of AGENT_KINDS) {
  const home = makeHome()
  installPi(home)
  fs.symlinkSync(codexProgram, path.join(home, '.local/bin/codex'))
  const model = await modelServer([{ answer: { text: ['first ', 'second'] } }])
  try {
    const app = await attachToApp(await launchHost(home))
    const folder = await openSessionWith(kind, app, model, {
      wireProtocol: kind === 'codex' ? 'openai-responses' : 'anthropic-messages',
    })
    await say(app.page, 'warm up')
    await app.page.getByText('first second').waitFor({ timeout: 60_000 })
    const byHand = await PROGRAMS[kind](home, folder, model)
    const ours: number[] = []
    const theirs: number[] = []
    // The two ways alternate, so a slow spell of the machine falls on both.
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await sendInApp(app.page, kind))
      theirs.push(await byHand.send())
    }
    byHand.end()
    printFigure(`from send to the first streamed text with ${kind}, ms`, median(ours), median(theirs), { above: 60 })
    await app.quit()
  } finally {
    await model.close()
    fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
}
process.exit(0)

function sendInApp(page: Page, agentKind: AgentKind): Promise<number> {
  return page.evaluate(async (agentKind) => {
    const { maker, localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // The session is the one that is open: '#/cc-agent/abc' gives 'abc'.
    const sessionId = location.hash.split('/').at(-1) ?? ''
    // The text of an answer shows before its turn has ended, so this waits frame by frame until no
    // session has a turn running.
    while ((await maker.listActive()).some((session) => session.isTurnRunning)) await new Promise(requestAnimationFrame)
    const row = await localDb.sessions.get(sessionId)
    if (!row) throw new Error('no session')
    const clientId = crypto.randomUUID()
    const persistedContent = JSON.stringify({ text: 'go on', images: [], files: [] })
    const createdAt = new Date().toISOString()
    const { workingDir, model, providerId, effort, permissionMode } = row
    // The clock starts only after the row is read and the message is put together, so that work
    // isn't counted.
    const started = performance.now()
    // Subscribed before the send, so that a quick first text isn't missed. The time is taken in
    // the handler, which is why awaiting `send` below adds nothing to it. After the first text the
    // subscription ends, or each round would leave one behind.
    const first = new Promise<number>((resolve) => {
      const stop = maker.onEvent(({ event }) => {
        if (event.type !== 'text') return
        stop()
        resolve(performance.now() - started)
      })
    })
    await maker.send(sessionId, {
      clientId,
      text: 'go on',
      persistedContent,
      chatMessage: { clientId, role: 'user', content: 'go on', createdAt, persistedContent },
      createOpts: { agentKind, workingDir, model, providerId, effort, permissionMode },
    })
    return first
  }, agentKind)
}
