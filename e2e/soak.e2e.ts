import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { WrittenInput } from '@marnu/maker-shared/inputQueue'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { openSession } from './support/conversation'
import { modelServer } from './support/modelServer'

// Everything that can happen to conversations, at once and in any order. At the end nothing is lost, doubled or stuck, and
// each agent knows all that was said to it.

const SOAK_MS = 15_000

test('nothing is lost, doubled or stuck, whatever happens in whatever order', async () => {
  const home = freshHome()
  const model = await modelServer([
    { user: /interrupted you|left off\.$/, answer: { text: 'going on' } },
    { user: /slow \w+$/, answer: ({ userText }) => ({ text: [...'a long answer ', answerTo(userText)], delayMs: 40 }) },
    {
      user: /tool \w+$/,
      answer: { toolCalls: [{ name: 'Bash', input: { command: 'true > out', description: 'x' } }] },
    },
    { user: /./, answer: ({ userText }) => ({ text: answerTo(userText) }) },
  ])
  let app = await startApp({ home })
  await openSession(app, model)
  const sessions = await Promise.all([1, 2, 3].map(() => inPage(app, copySession, null)))
  const sent: { sessionId: string; input: WrittenInput; isAccepted?: boolean }[] = []
  const underWay = new Set<Promise<unknown>>()

  async function send(sessionId: string, text: string) {
    const entry: (typeof sent)[number] = { sessionId, input: inputOf(text) }
    sent.push(entry)
    entry.isAccepted = await inPage(app, sendInput, { sessionId, input: entry.input })
  }
  const restart = async (end: () => Promise<unknown>) => {
    await end()
    await Promise.allSettled(underWay)
    app = await startApp({ home })
  }
  const actions: readonly (readonly [weight: number, act: (sessionId: string) => Promise<unknown>])[] = [
    [24, (sessionId) => send(sessionId, `${anyOf(['quick', 'slow', 'tool'])} m${sent.length}x`)],
    [8, (sessionId) => inPage(app, (bridge, id) => bridge.maker.stopTurn(id), sessionId)],
    [8, (sessionId) => inPage(app, (bridge, id) => bridge.maker.input.resume(id), sessionId)],
    [12, (sessionId) => inPage(app, allowAll, sessionId)],
    [8, (sessionId) => inPage(app, steerLast, sessionId)],
    [4, (sessionId) => inPage(app, moveLastUp, sessionId)],
    [4, (sessionId) => inPage(app, (bridge, id) => bridge.maker.setSessionSettings(id, { fastMode: true }), sessionId)],
    [4, (sessionId) => inPage(app, (bridge, id) => bridge.localDb.sessions.setStatus(id, 'archived'), sessionId)],
    [4, (sessionId) => inPage(app, (bridge, id) => bridge.maker.stopSessionBackgroundTasks(id), sessionId)],
    [4, async () => agentsOf(home).forEach((pid) => void process.kill(pid, 'SIGKILL'))],
    [1, () => restart(app.kill)],
    [1, () => restart(app.quit)],
  ]
  const bag = actions.flatMap((action) => Array.from({ length: action[0] }, () => action))
  for (const end = Date.now() + SOAK_MS; Date.now() < end; ) {
    const [weight, act] = anyOf(bag)
    const acted = act(anyOf(sessions)).catch(() => {}) // the app may end before it answers
    if (weight === 1) await acted
    else {
      underWay.add(acted)
      void acted.then(() => underWay.delete(acted))
    }
    await new Promise((resolve) => setTimeout(resolve, anyOf([0, 50, 200])))
  }
  await Promise.allSettled(underWay)

  for (const sessionId of sessions) {
    const isAtRest = () => inPage(app, bringToRest, sessionId)
    await until('the session to come to rest', isAtRest, 30_000, app.output)
    await send(sessionId, 'quick last')
    await until('the last answer', isAtRest)
    const { messages, isOpen } = await inPage(app, readSession, sessionId)
    const users = messages.filter(({ role }) => role === 'user')
    const accepted = sent.filter((entry) => entry.sessionId === sessionId && entry.isAccepted)
    const ids = users.map(({ clientId }) => clientId)
    expect(ids).toEqual([...new Set(ids)])
    expect(ids).toEqual(expect.arrayContaining(accepted.map(({ input }) => input.clientId)))
    expect(isOpen).toBe(false)
    const answers = messages.flatMap(({ role, content }) =>
      role === 'assistant' ? (content.match(/re:\w+/g) ?? []) : [],
    )
    expect(answers).toEqual([...new Set(answers)])
    const known = JSON.stringify(model.requests.findLast(({ userText }) => userText.endsWith('last'))?.body.messages)
    expect(users.map(({ content }) => content).filter((text) => !known.includes(text))).toEqual([])
  }
  await app.quit()
  expect(agentsOf(home)).toEqual([])
  await model.close()
})

const answerTo = (userText: string) => `re:${userText.trim().split(' ').at(-1)}`
const anyOf = <T>(list: readonly T[]) => list[Math.floor(Math.random() * list.length)] as T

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
  const script = `(given) => (${ask})(globalThis.hostBridge, given)`
  return app.page.evaluate(([source, value]) => new Function(`return ${source}`)()(value), [script, given] as const)
}

async function copySession(bridge: HostBridge): Promise<string> {
  const session = await bridge.localDb.sessions.get(location.hash.split('/').at(-1) ?? '')
  if (!session) throw new Error('no session is open')
  const { workingDir, model, providerId } = session
  const given = { agentKind: 'claude-code', workspaceKind: 'project', effort: null, permissionMode: 'ask' } as const
  return (await bridge.maker.createSession({ workingDir, model, providerId, ...given })).sessionId
}

async function sendInput(bridge: HostBridge, { sessionId, input }: { sessionId: string; input: WrittenInput }) {
  return (await bridge.maker.send(sessionId, input)).accepted
}

async function allowAll(bridge: HostBridge, sessionId: string): Promise<void> {
  for (const { request } of await bridge.maker.listPendingInteractions(sessionId)) {
    await bridge.maker.resolveInteraction(sessionId, request.requestId, { kind: 'permission', behavior: 'allow' })
  }
}

async function steerLast({ maker }: HostBridge, sessionId: string): Promise<void> {
  const last = (await maker.input.getProjection(sessionId)).pendingQueue.at(-1)
  if (last) await maker.input.steer(sessionId, last.clientId)
}

async function moveLastUp({ maker }: HostBridge, sessionId: string): Promise<void> {
  const last = (await maker.input.getProjection(sessionId)).pendingQueue.at(-1)
  if (last) await maker.input.move(sessionId, last.clientId, 0)
}

/** Does what a user would do next; true when there is nothing left to do. */
async function bringToRest({ maker }: HostBridge, sessionId: string): Promise<boolean> {
  for (const { request } of await maker.listPendingInteractions(sessionId)) {
    await maker.resolveInteraction(sessionId, request.requestId, { kind: 'permission', behavior: 'deny' })
  }
  const { activeClientId, recovery, pendingQueue } = await maker.input.getProjection(sessionId)
  const live = (await maker.listActive()).find((session) => session.sessionId === sessionId)
  if (activeClientId || live?.isTurnRunning) return false
  if (recovery) await maker.input.retryLastError(sessionId)
  else if (pendingQueue.length) await maker.input.resume(sessionId)
  return !recovery && !pendingQueue.length
}

async function readSession({ localDb }: HostBridge, sessionId: string) {
  const { messages } = await localDb.messages.list(sessionId, { limit: 200 })
  const session = await localDb.sessions.get(sessionId)
  return { messages, isOpen: (session?.turnStartedAt ?? '') > (session?.turnEndedAt ?? '') }
}
