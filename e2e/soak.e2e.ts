/*
 * Throws random actions at three sessions for fifteen seconds, restarts of the app included, then
 * brings each session to rest and compares what it holds with what was sent. The test keeps its
 * own record in `sent`, while helpers carried into the page by inPage act through the bridge.
 * Choices come from one seeded generator, so a seed repeats the same draws. A session is judged
 * only after one last message, because the request for it shows what the agent still knows.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { expect, onTestFailed, test } from 'vitest'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

// Everything that can happen to conversations, at once and in any order. At the end nothing is lost, doubled or stuck, and
// each agent knows all that was said to it.

const SOAK_MS = 15_000
/** A failure names it; with `MARNU_SOAK_SEED` the same is done again, as far as the time that everything takes allows. */
const SEED = Number(process.env.MARNU_SOAK_SEED) || Math.ceil(Math.random() * 1e9)

test('nothing is lost, doubled or stuck, whatever happens in whatever order', async () => {
  const home = freshHome()
  // The rule for any text stands last, so the special ones get their turn first. 'slow m3x' is
  // answered in 15 pieces, the 14 characters of 'a long answer ' and then 're:m3x', 40 ms apart,
  // which leaves time to interrupt it. A 'tool' message leads to a command that has to be allowed.
  const model = await modelServer([
    { user: /interrupted you|left off\.$/, answer: { text: 'going on' } },
    { user: /slow \w+$/, answer: ({ userText }) => ({ text: [...'a long answer ', answerTo(userText)], delayMs: 40 }) },
    {
      user: /tool \w+$/,
      answer: { toolCalls: [{ name: 'Bash', input: { command: 'true > out', description: 'x' } }] },
    },
    { user: /./, answer: ({ userText }) => ({ text: answerTo(userText) }) },
  ])
  // Replaced at each restart, so the helpers read this variable when they are called and do not
  // keep an app of their own.
  let app = await startApp({ home })
  await openSession(app, model)
  const sessions = await Promise.all([1, 2, 3].map(() => inPage(app, copySession, null)))
  // isAccepted stays undefined when the app ended before it answered. Such a message may or may
  // not have arrived, and the checks allow both.
  const sent: { sessionId: string; input: WrittenInput; isAccepted?: boolean }[] = []
  const underWay = new Set<Promise<unknown>>()
  const journal: string[] = []
  const startedAt = Date.now()
  const note = (sessionId: string, what: string) =>
    journal.push(`${Date.now() - startedAt} ms, session ${sessions.indexOf(sessionId) + 1}: ${what}`)
  onTestFailed(() => console.error([`MARNU_SOAK_SEED=${SEED}`, ...journal].join('\n')))

  async function send(sessionId: string, text: string) {
    // Recorded before the call, so that a call that fails still leaves its trace.
    const entry: (typeof sent)[number] = { sessionId, input: inputOf(text) }
    sent.push(entry)
    note(sessionId, `"${text}"`)
    entry.isAccepted = await inPage(app, sendInput, { sessionId, input: entry.input })
    if (!entry.isAccepted) note(sessionId, `"${text}" was refused`)
  }
  // Calls that were under way can settle only once the app has ended, and they have to before a
  // new one starts; otherwise some might still act on the new app. The same home is used, so the
  // sessions are there again.
  const restart = async (end: () => Promise<unknown>) => {
    await end()
    await Promise.allSettled(underWay)
    app = await startApp({ home })
  }
  /** However long all of it takes, something has to move. */
  const rest = async (sessionId: string) => {
    // Not null at the start, so the session is asked at least once.
    let left: string | null = ''
    const explain = () => `session ${sessions.indexOf(sessionId) + 1} has ${left}\n${app.output()}`
    // Counts as progress when the description differs from the one before. Each change gives the
    // session another 30 seconds, so only a standstill fails.
    const goOn = async () => {
      const before = left
      left = await inPage(app, bringToRest, sessionId)
      return left !== before
    }
    while (left !== null) await until('the session to go on', goOn, 30_000, explain)
  }
  // The weights add up to 82, so about 29 percent of the draws send something. The number in a
  // message is the count sent so far, and the closing x keeps 'm1x' from being found inside
  // 'm12x'.
  const actions: readonly (readonly [weight: number, name: string, act: (sessionId: string) => Promise<unknown>])[] = [
    [24, 'send', (sessionId) => send(sessionId, `${anyOf(['quick', 'slow', 'tool'])} m${sent.length}x`)],
    [8, 'stop', (sessionId) => inPage(app, (bridge, id) => bridge.maker.stopTurn(id), sessionId)],
    [8, 'resume', (sessionId) => inPage(app, (bridge, id) => bridge.maker.input.resume(id), sessionId)],
    [12, 'allow', (sessionId) => inPage(app, allowAll, sessionId)],
    [8, 'steer', (sessionId) => inPage(app, steerLast, sessionId)],
    [4, 'move up', (sessionId) => inPage(app, moveLastUp, sessionId)],
    [4, 'faster', (id) => inPage(app, (bridge, id) => bridge.maker.setSessionSettings(id, { fastMode: true }), id)],
    [4, 'archive', (id) => inPage(app, (bridge, id) => bridge.localDb.sessions.setStatus(id, 'archived'), id)],
    [4, 'stop tasks', (id) => inPage(app, (bridge, id) => bridge.maker.stopSessionBackgroundTasks(id), id)],
    [4, 'kill all agents', async () => agentsOf(home).forEach((pid) => void process.kill(pid, 'SIGKILL'))],
    [1, 'kill the app', () => restart(app.kill)],
    [1, 'quit the app', () => restart(app.quit)],
  ]
  // Holds each action as often as its weight says, so that an even draw from it follows the
  // weights.
  const bag = actions.flatMap((action) => Array.from({ length: action[0] }, () => action))
  for (const end = Date.now() + SOAK_MS; Date.now() < end; ) {
    const [weight, name, act] = anyOf(bag)
    const sessionId = anyOf(sessions)
    note(sessionId, name)
    const acted = act(sessionId).catch(() => {}) // the app may end before it answers
    // Weight 1 marks the two restarts. They are waited for, since they replace the app; everything
    // else runs on beside the next actions, which is how they come to overlap.
    if (weight === 1) await acted
    else {
      underWay.add(acted)
      void acted.then(() => underWay.delete(acted))
    }
    // With no pause, actions fall on top of each other; with 200 ms, a turn gets time to begin.
    await new Promise((resolve) => setTimeout(resolve, anyOf([0, 50, 200])))
  }
  await Promise.allSettled(underWay)

  // One session after another. The first rest clears what the actions left behind, so the last
  // message is answered in a quiet session, and the second waits for that answer.
  for (const sessionId of sessions) {
    await rest(sessionId)
    await send(sessionId, 'quick last')
    await rest(sessionId)
    const { messages, isOpen } = await inPage(app, readSession, sessionId)
    const users = messages.filter(({ role }) => role === 'user')
    const accepted = sent.filter((entry) => entry.sessionId === sessionId && entry.isAccepted)
    const ids = users.map(({ clientId }) => clientId)
    // A message stored twice would show here as a repeated id.
    expect(ids).toEqual([...new Set(ids)])
    // Stored messages may outnumber the accepted ones, because an answer to the sender can be lost
    // when the app is killed. None of the accepted ones may be missing.
    expect(ids).toEqual(expect.arrayContaining(accepted.map(({ input }) => input.clientId)))
    expect(isOpen).toBe(false)
    const answers = messages.flatMap(({ role, content }) =>
      role === 'assistant' ? (content.match(/re:\w+/g) ?? []) : [],
    )
    // An interrupted message may lack its answer, but none may be answered twice.
    expect(answers).toEqual([...new Set(answers)])
    // The latest request that ends in 'last' belongs to this session, since the next one has not
    // sent its own yet. Its messages have to contain every user text that the session stores.
    const known = JSON.stringify(model.requests.findLast(({ userText }) => userText.endsWith('last'))?.body.messages)
    expect(users.map(({ content }) => content).filter((text) => !known.includes(text))).toEqual([])
  }
  await app.quit()
  // Quitting must take the agents along; a process left over would be listed here.
  expect(agentsOf(home)).toEqual([])
  await model.close()
})

/**
 * Takes the last word as the mark of a message: 'tool m7x' gives 're:m7x'. The checks find answers
 * by this form.
 */
const answerTo = (userText: string) => `re:${userText.trim().split(' ').at(-1)}`

/**
 * State shared by all draws, which is why the order of the calls decides what each of them gets.
 */
let dice = SEED
/**
 * Multiplies, takes the remainder and uses it to pick an entry; the list must not be empty. With
 * seed 1 the first draw makes 48271, and 48271 % 82 is 55, which falls on 'steer' at places 52 to
 * 59 of the bag. The products stay far below the limit for exact integers.
 */
function anyOf<T>(list: readonly T[]): T {
  dice = (dice * 48_271) % 2_147_483_647
  return list[dice % list.length] as T
}

/**
 * The same clientId goes into the input and its chat message. That id is how the test later finds
 * the stored message.
 */
function inputOf(text: string): WrittenInput {
  const clientId = crypto.randomUUID()
  const persistedContent = JSON.stringify({ text })
  return {
    clientId,
    text,
    persistedContent,
    chatMessage: { clientId, role: 'user', content: text, createdAt: new Date().toISOString(), persistedContent },
    createOpts: { agentKind: 'claude-code', workingDir: '/', model: '', effort: null, permissionMode: 'ask' },
  }
}

/**
 * Finds agent processes by their argument, then keeps those whose environment names this test's
 * home, so agents of other apps on the machine are neither killed nor counted. parseInt reads the
 * pid at the start of a line and stops at the space after it.
 */
function agentsOf(home: string): number[] {
  const lines = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n')
  const agents = lines
    .filter((line) => line.includes('--marnu-agent-session='))
    .map((line) => Number.parseInt(line, 10))
  return agents.filter((pid) => {
    try {
      return fs.readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${home}`)
    } catch {
      return false // It has ended meanwhile.
    }
  })
}

// These run in the page.

function inPage<A, T>(app: RunningApp, ask: (bridge: HostBridge, given: A) => Promise<T>, given: A): Promise<T> {
  // The function travels as source text and is built anew in the page. It can use only its two
  // arguments and what the page itself has; a variable of this file would be undefined there.
  const script = `(given) => (${ask})(globalThis.hostBridge, given)`
  return app.page.evaluate(([source, value]) => new Function(`return ${source}`)()(value), [script, given] as const)
}

/**
 * Reads the id of the open session from the end of the address, so it has to run while
 * openSession's conversation is showing. The new session shares its folder, model and provider.
 */
async function copySession(bridge: HostBridge): Promise<string> {
  const session = await bridge.localDb.sessions.get(location.hash.split('/').at(-1) ?? '')
  if (!session) throw new Error('no session is open')
  const { workingDir, model, providerId } = session
  const given = { agentKind: 'claude-code', workspaceKind: 'project', effort: null, permissionMode: 'ask' } as const
  return (await bridge.maker.createSession({ workingDir, model, providerId, ...given })).sessionId
}

/**
 * Gives false for a refusal, while an app that ends before answering makes the call fail instead.
 */
async function sendInput(bridge: HostBridge, { sessionId, input }: { sessionId: string; input: WrittenInput }) {
  return (await bridge.maker.send(sessionId, input)).accepted
}

/**
 * Answers the open questions one by one; with none open it does nothing.
 */
async function allowAll(bridge: HostBridge, sessionId: string): Promise<void> {
  for (const { request } of await bridge.maker.listPendingInteractions(sessionId)) {
    await bridge.maker.resolveInteraction(sessionId, request.requestId, { kind: 'permission', behavior: 'allow' })
  }
}

/**
 * The queue may be empty or may have moved on since it was read, so this can turn out to do
 * nothing.
 */
async function steerLast({ maker }: HostBridge, sessionId: string): Promise<void> {
  const last = (await maker.input.getProjection(sessionId)).pendingQueue.at(-1)
  if (last) await maker.input.steer(sessionId, last.clientId)
}

/**
 * Position 0 is the front of the queue, ahead of messages sent earlier.
 */
async function moveLastUp({ maker }: HostBridge, sessionId: string): Promise<void> {
  const last = (await maker.input.getProjection(sessionId)).pendingQueue.at(-1)
  if (last) await maker.input.move(sessionId, last.clientId, 0)
}

/** Does what a user would do next, and tells what is left to do; null when that is nothing. */
async function bringToRest({ maker }: HostBridge, sessionId: string): Promise<string | null> {
  // Left-over questions are denied, not allowed: the turn only has to end, and the command need
  // not run.
  for (const { request } of await maker.listPendingInteractions(sessionId)) {
    await maker.resolveInteraction(sessionId, request.requestId, { kind: 'permission', behavior: 'deny' })
  }
  const queue = await maker.input.getProjection(sessionId)
  const { activeClientId, recovery, pendingQueue } = queue
  const live = (await maker.listActive()).find((session) => session.sessionId === sessionId)
  // Steps in only when nothing is running. With neither an error nor a queue the session is at
  // rest; otherwise held messages are released first, and then either the failed turn is tried
  // again or the queue goes on.
  if (!activeClientId && !live?.isTurnRunning) {
    if (!recovery && !pendingQueue.length) return null
    for (const { clientId, isHeld } of pendingQueue) if (isHeld) await maker.input.setHeld(sessionId, clientId, false)
    if (recovery) await maker.input.retryLastError(sessionId)
    else await maker.input.resume(sessionId)
  }
  // Describes the state as it was read before acting. The effect shows at the next call, which is
  // also the earliest that can return null.
  return JSON.stringify({ isTurnRunning: live?.isTurnRunning, ...queue })
}

/**
 * The two times are compared as strings. A turn counts as open when its start is later than its
 * end or when it has no end yet, and a session that never had a turn counts as closed.
 */
async function readSession({ localDb }: HostBridge, sessionId: string) {
  const { messages } = await localDb.messages.list(sessionId, { limit: 200 })
  const session = await localDb.sessions.get(sessionId)
  return { messages, isOpen: (session?.turnStartedAt ?? '') > (session?.turnEndedAt ?? '') }
}
