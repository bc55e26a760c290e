/*
 * Listens on a socket for apps, and keeps one agent running between their visits. A connection
 * starts with a greeting, which decides whether it continues the current Streams, replaces them or
 * only gets an answer; after that, messages start, resume, signal or settle the agent. The
 * functions share `agent`, `client` and `streams`, and compare `streams` with their own `mine` to
 * notice that another app has taken over. A timer ends the process when no app has been connected
 * for too long.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import net, { type Socket } from 'node:net'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import { readFirstLine } from '../firstLine'
import { Streams } from '../line/streams'
import { AGENT_STREAM, type Greeting, type Welcome } from '../protocol'
import { type AgentCommand, HeldAgent } from './heldAgent'
import { openRelay } from './relay'

/** What the app asks about the host and its folders. */
export type AnswerQuestion = (method: string, args: unknown) => Promise<unknown>

/** So long nobody has to come for an agent that has nothing to tell, and for one that has. */
const RESTING_MS = 30 * 60_000
const WAITING_MS = 14 * 24 * 60 * 60_000
const LOOK_MS = 60_000

/**
 * Holds the agent of one conversation while its app comes and goes. Only the user's own programs reach its socket, since
 * its folder is closed to others.
 */
export async function keep(socketPath: string, answer: AnswerQuestion): Promise<void> {
  const relay = await openRelay()
  const ticket = randomBytes(32).toString('base64url')
  let agent: HeldAgent | undefined
  let client = ''
  let streams: Streams | undefined
  let lastSeen = Date.now()

  function connect(held: HeldAgent, mine: Streams): void {
    // This goes first on the same line, so the app knows the run and the stored turns before the
    // kept lines reach it.
    mine.tell({ t: 'connected', run: held.run, turns: held.storedTurns })
    held.connect(mine.stream(AGENT_STREAM))
  }

  async function start(command: AgentCommand, mine: Streams): Promise<void> {
    const before = agent
    // Cleared before the wait, so that the old agent's `onEnd` finds another value and reports no
    // end to the app that is starting a new one.
    agent = undefined
    await before?.end()
    // Another app may have come while the old agent was ending; then nothing is started.
    if (streams !== mine) return
    const started: HeldAgent = new HeldAgent(command, {
      // `streams` is looked up at each call, not `mine`: the agent may outlive the app that
      // started it.
      onErrorOutput: (text) => streams?.tell({ t: 'error-output', text }),
      onEnd(end) {
        if (agent !== started) return
        agent = undefined
        streams?.tell({ t: 'end', ...end })
      },
    })
    agent = started
    connect(started, mine)
  }

  async function reply({ id, method, args }: JsonRecord, mine: Streams): Promise<void> {
    try {
      // JSON leaves out undefined, so an empty answer is sent as null.
      mine.tell({ t: 'answer', id, value: (await answer(String(method), args)) ?? null })
    } catch (error) {
      mine.tell({ t: 'answer', id, error: errorText(error) })
    }
  }

  function onMessage(message: JsonRecord, mine: Streams): void {
    if (streams !== mine) return
    const { t } = message
    const command = t === 'start' ? readCommand(message.command) : undefined
    if (command) void start(command, mine)
    else if (t === 'go-on') {
      // An agent that ended while the app was away is reported now, without its code.
      if (agent) connect(agent, mine)
      else mine.tell({ t: 'end', code: null, signal: null })
    } else if (t === 'stored' && typeof message.turns === 'number') agent?.settle(message.turns)
    else if (t === 'ask') void reply(message, mine)
    else if (t === 'signal') agent?.signal(message.signal === 'SIGKILL' ? 'SIGKILL' : 'SIGTERM')
    else if (t === 'leave') void leave()
  }

  // A client that is known goes on with its line: with `heard` 12, frames up to the twelfth are
  // dropped and the later ones sent again. An unknown one with `heard` 0 takes over from the app
  // before.
  function welcome(socket: Socket, { client: name, heard, isLook }: Greeting): void {
    const isKnown = streams !== undefined && name === client
    const answer: Welcome = {
      heard: isKnown ? (streams?.line.received ?? 0) : 0,
      isKnown,
      port: relay.port,
      ticket,
      isOpen: agent?.isOpen ?? false,
    }
    const line = `${JSON.stringify(answer)}\n`
    // Who has spoken to a keeper before and is not known has been replaced: the app of now stays.
    if (isLook || (heard > 0 && !isKnown)) return void socket.end(line).resume()
    // The answer must precede the frames that `open` writes to the same socket.
    socket.write(line)
    if (!isKnown) {
      streams?.end()
      client = name
      const made: Streams = new Streams({ onMessage: (message) => onMessage(message, made) })
      streams = made
      // What the app says to its agent right after the start comes before that has begun.
      made.stream(AGENT_STREAM)
      // Relay streams count from 2, as 1 is the agent's. `follow` may begin some at once for
      // waiting sockets; their frames stay in the line until it opens below.
      let last = AGENT_STREAM
      relay.follow(() => made.begin(++last))
    }
    streams?.line.open(socket, isKnown ? heard : 0)
  }

  const server = net.createServer((socket) => {
    socket.on('error', () => undefined)
    readFirstLine(socket, (line) => {
      const greeting = readGreeting(line)
      if (greeting) welcome(socket, greeting)
      else socket.destroy()
    })
  })

  // New apps and relay connections are shut out first, since ending the agent can take seconds.
  // Without the exit the timer would keep the process alive.
  async function leave(): Promise<void> {
    server.close()
    relay.close()
    fs.rmSync(socketPath, { force: true })
    await agent?.end()
    process.exit()
  }

  // An open line renews `lastSeen`, so time counts only while no app is connected. After 31
  // minutes a resting agent is ended, but one with an unstored turn is kept for up to 14 days.
  setInterval(() => {
    if (streams?.line.isOpen) lastSeen = Date.now()
    const limit = agent?.isOpen ? WAITING_MS : RESTING_MS
    if (Date.now() - lastSeen > limit) void leave()
  }, LOOK_MS)
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, () => void leave())
  // The session that has begun it ends long before.
  process.on('SIGHUP', () => undefined)

  // A socket file left by an earlier process would make `listen` fail.
  fs.rmSync(socketPath, { force: true })
  // Set before `listen`, so the socket file is created for its owner alone. Agents started later
  // inherit it.
  process.umask(0o077)
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(socketPath, resolve))
}

function readGreeting(text: string): Greeting | undefined {
  const { client, heard, isLook } = parseJsonRecord(text) ?? {}
  if (typeof client !== 'string' || typeof heard !== 'number') return undefined
  return { client, heard, isLook: isLook === true }
}

/**
 * Gives undefined unless the kind is a listed one and each part has the right shape; arguments
 * become strings, so 1 turns into '1'.
 */
function readCommand(value: unknown): AgentCommand | undefined {
  const { agentKind, command, args, cwd, env } = isRecord(value) ? value : {}
  const kind = AGENT_KINDS.find((one) => one === agentKind)
  if (!kind || typeof command !== 'string' || typeof cwd !== 'string') return undefined
  if (!Array.isArray(args) || !isRecord(env)) return undefined
  return { agentKind: kind, command, args: args.map(String), cwd, env: env as AgentCommand['env'] }
}
