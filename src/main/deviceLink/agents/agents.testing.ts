/*
 * Builds the surroundings in which an agent on one computer works for a session on another, all in
 * one process. linkComputers starts a cloud and two computers, each with its own session host,
 * device and runs, and opens the line from desk to tower. beginFarSession puts a scripted model, a
 * prepared home for tower and a listening session on top of that. What has to be shut down is
 * handed to closeAfterTest as it is made. The helpers at the end judge by a growing file whether a
 * command still runs.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isTerminalTurnEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import { deviceAgentChannels } from '@marnu/maker-shared/channels'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { freshHome, until } from '../../../../e2e/support/app'
import { type ModelServer, modelServer, type Rule } from '../../../../e2e/support/modelServer'
import { codexProgram } from '../../agents/codex/testing'
import { createFolderTrust } from '../../agents/shared/folderTrust'
import { openLocalAccess } from '../../agents/shared/localAccess'
import { leaveToUser } from '../../agents/shared/reviewedQuestions'
import { closeAfterTest } from '../../agents/testing/conversation'
import { startCloud } from '../../cloud/testing'
import { createSessionHost, type SessionHostCreateOptions, type SessionMetaStore } from '../../engine'
import type { AgentAdapter, AgentUserMessage } from '../../engine/types'
import type { ToolServer } from '../../tools/framework'
import { scriptedDevice } from '../line/line.testing'
import { createDeviceAgents, type DeviceAgentsOptions, runsOver, tellRunAnswer } from '.'
import type { RunMethod } from './line/types'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
/**
 * Short waits, so that a cut is noticed and the line is built again well within the time of a
 * test.
 */
const LINE = {
  ...{ retryMs: 40, offlineMs: 200, silenceMs: 300, openMs: 3000, reconnectBaseMs: 10, reconnectMaxMs: 40 },
  ...{ pingMs: 200, handshakeMs: 500, congestionBaseMs: 20, congestionMaxMs: 40 },
}

/**
 * Remembers nothing: get gives null whatever was stored before. A conversation that goes on in
 * these tests does so by what the live session knows.
 */
const storage = (): SessionMetaStore => ({
  get: async () => null,
  update: async () => {},
  compareAndClearSdkSessionId: async () => true,
})

/**
 * Finds the method whose channel has this name. For other channels it gives undefined, and the
 * device then answers null.
 */
const runMethodOf = (channel: string) =>
  (Object.keys(deviceAgentChannels.deviceAgents) as RunMethod[]).find(
    (method) => deviceAgentChannels.deviceAgents[method].name === channel,
  )

interface Options {
  readonly timing?: DeviceAgentsOptions['timing']
  readonly tools?: readonly ToolServer[]
}

/** Two computers of one account on one line: a session on "desk", whose agent works on "tower". */
export async function linkComputers(adapter: AgentAdapter, { timing = {}, tools = [] }: Options = {}) {
  const cloud = await startCloud()
  const person = cloud.state.addPerson('ada@example.com')
  const home = freshHome()
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)

  const environment = async () => ({ PATH: process.env.PATH ?? '', HOME: home })
  const deps = {
    ...{ environment, networkEnvironment: async () => ({}) },
    folderTrust: createFolderTrust(path.join(home, 'data')),
    ...{ reviewPermission: leaveToUser, noteReviewed: () => {} },
  }
  function addComputer(name: string, adapters: readonly AgentAdapter[]) {
    // Each computer has its own session host and storage, so nothing passes between them except
    // over the line.
    const sessionHost = createSessionHost({ adapters, storage: storage(), logger: silent })
    const device = scriptedDevice(cloud, person, {
      ...{ platform: 'linux', timing: LINE },
      answer({ channel, args }, from) {
        const method = runMethodOf(channel)
        // The constant computer is set further down. That works because this body runs when a
        // request comes in, and the line is opened after both computers are complete.
        return method ? tellRunAnswer(computer.answer(from, method, args[0])) : null
      },
    })
    const computer = createDeviceAgents({
      askDevice: (id) => runsOver(device.client, id),
      sessionHost,
      agents: {
        openLocalAccess: (options) => openLocalAccess(deps, options),
        // Gives the Codex program of the tests, whichever program is asked for.
        ensureProgram: async () => codexProgram,
        findCustomizations: async () => ({ items: [], errors: [] }),
      },
      findTools: async (caller) => ({ caller, servers: tools }),
      folder: path.join(home, `${name}-runs`),
      ...{ log: silent, timing },
    })
    // Through this the session host begins a session whose agentDeviceId names another computer.
    sessionHost.startElsewhere.set(computer.start)
    // The runs are ended first, while the client can still carry what they have to say.
    closeAfterTest(async () => {
      await computer.dispose()
      device.client.stop()
    })
    return { sessionHost, device, computer }
  }
  closeAfterTest(() => cloud.close())
  const tower = addComputer('tower', [adapter])
  const desk = addComputer('desk', [adapter])
  // The link can be opened only when both are online.
  await Promise.all([tower.device.whenOnline(), desk.device.whenOnline()])
  await desk.device.client.openLink(tower.device.deviceId, desk.device.hello)
  return { cloud, home, workingDir, tower, desk }
}

/**
 * A model's answer that consists of one tool call, for use in a rule or spread beside a text.
 */
export const tool = (name: string, input: Record<string, unknown>) => ({ toolCalls: [{ name, input }] })

/** Tells what lies in the folder of its caller. One that isn't trusted doesn't ask the user by itself. */
const counter = (name: string, isTrusted: boolean): ToolServer => ({
  name,
  isTrusted,
  create({ workingDir }) {
    const server = new McpServer({ name, version: '1' })
    // The rules of the tests wait for "42 things". The folder in the answer shows for which
    // computer's files the tool was made.
    const answer = () => ({ content: [{ type: 'text' as const, text: `42 things in ${workingDir}` }] })
    server.registerTool('count', { description: 'Counts things.' }, answer)
    return server
  },
})

/** A session on "desk" with an agent's real program on "tower". All is allowed but what has REFUSED in it. */
export async function beginFarSession(
  start: (towerHome: string, model: ModelServer) => AgentAdapter | Promise<AgentAdapter>,
  rules: readonly Rule[],
  options: Partial<SessionHostCreateOptions>,
) {
  const towerHome = freshHome()
  // The same telltale words go into the instruction files of each place. If they turn up in a
  // request to the model, the agent has read tower's instructions instead of those of desk.
  for (const folder of ['', '.claude', '.codex', '.pi/agent']) {
    fs.mkdirSync(path.join(towerHome, folder), { recursive: true })
    for (const name of ['CLAUDE.md', 'AGENTS.md']) fs.writeFileSync(path.join(towerHome, folder, name), 'TOWER-WORDS')
  }
  const model = await modelServer(rules)
  closeAfterTest(model.close)
  // The adapter is started after the files are written, so that it finds them from the beginning.
  const adapter = await start(towerHome, model)
  closeAfterTest(async () => adapter.dispose?.())
  // One trusted server and one that is not, so a test can see that only calls to the second are
  // asked about.
  const linked = await linkComputers(adapter, { tools: [counter('marnu_helper', true), counter('mine', false)] })
  const { desk, tower, workingDir } = linked
  const asked: InteractionRequest[] = []
  const events: SessionEvent[] = []
  desk.sessionHost.onSession((session) => {
    session.onEvent((event) => events.push(event))
    session.setInteractionListener(async (request) => {
      asked.push(request)
      // Searches the whole request, so the word counts in a path, a command or a content alike:
      // writing REFUSED.txt is denied, notes.txt is allowed.
      const isRefused = JSON.stringify(request).includes('REFUSED')
      return { kind: request.kind, behavior: isRefused ? 'deny' : 'allow' } as never
    })
  })
  // The tests call this again during a turn to get at the same session, which is why the id is
  // fixed. The options come last and can replace the model or the permission mode.
  const open = () =>
    desk.sessionHost.createSession({
      ...{
        id: 's1',
        agentKind: adapter.kind,
        workingDir,
        effort: null,
        permissionMode: 'ask',
        model: 'scripted-model',
      },
      ...{ agentDeviceId: tower.device.deviceId, ...options },
    })
  /** Answers once the agent has the message. What that gives waits for the end of the turn. */
  async function send(content: AgentUserMessage['content']): Promise<() => Promise<SessionEvent[]>> {
    // Taken before the message is sent. With 12 events so far the search begins at index 12, so
    // the end of an earlier turn is not taken for the end of this one.
    const from = events.length
    await (await open()).send({ type: 'user', content })
    const findEnd = () => events.findIndex((event, index) => index >= from && isTerminalTurnEvent(event))
    // A function and not a promise: an async function would wait for a returned promise, and the
    // caller could not cut the line or stop the turn in the middle.
    return () =>
      until(
        'the end of the turn',
        async () => findEnd() >= 0 && events.slice(from, findEnd() + 1),
        20_000,
        () => JSON.stringify(events.slice(from)),
      )
  }
  // For tests that have nothing to do while the turn runs.
  const turn = async (content: AgentUserMessage['content']) => (await send(content))()
  return { ...linked, towerHome, model, asked, open, send, turn }
}

/** Leaves signs of its life in the folder until it ends. */
export const LASTING = 'while :; do echo >> signs; sleep 0.05; done'
/**
 * Each round of LASTING adds one line break, so the size in bytes is the number of rounds. Without
 * the file it is 0.
 */
export const signsIn = (folder: string) => fs.statSync(path.join(folder, 'signs'), { throwIfNoEntry: false })?.size ?? 0

/**
 * A living command writes about every 50 ms, so some four signs would come in 200 ms. It is also
 * true where nothing has begun (0 equals 0), so wait for signsIn to be above 0 first.
 */
export async function hasStopped(folder: string): Promise<boolean> {
  const before = signsIn(folder)
  await wait(200)
  return signsIn(folder) === before
}
