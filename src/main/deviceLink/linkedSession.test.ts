/*
 * Lets one computer work on the sessions of another over a line in memory, with a desktop app on a
 * test database at the far end. The first test takes one session from the list through a message,
 * a cut line and permission answers to its stop; the second repeats one request across two runs of
 * the app. Each test has its own database, and the endings collected in a shared list are run
 * afterwards.
 */
import {
  deviceLinkChannels,
  type RequestChannel,
  type SessionEventPush,
  sessionChannels,
} from '@marnu/maker-shared/channels'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { done, say } from '../engine/testing/fakeAgent'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { typedInput } from '../sessions/records.testing'
import { startDesktop as startDesktopApp } from './testing/desktopApp'
import { startLinkedComputer } from './testing/linkedComputer'
import { createMemoryLine, type MemoryClient } from './testing/memoryLine'

const { deviceLink } = deviceLinkChannels
const { maker, localDb } = sessionChannels

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../sessions/rows/markdownText'))

let database: TestDatabase
let ends: (() => void)[]
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 's1', { title: 'api', working_dir: '/work', model: 'fake-model' })
  ends = [() => database.close()]
})
afterEach(() => {
  // The database was put in first, so it is closed last, after the apps that use it.
  for (const end of ends.reverse()) end()
})

/**
 * Each call uses the database of the running test, so a second app finds what the first one
 * stored. The app is ended after the test even when the test has ended it already.
 */
function startDesktop(client: MemoryClient) {
  const desktop = startDesktopApp(database, { client })
  ends.push(desktop.end)
  return desktop
}

test('a session of another computer is found, followed, written to, answered and stopped, over a line that breaks', async () => {
  const line = createMemoryLine()
  const desktop = startDesktop(line.join('desktop'))
  const laptop = startLinkedComputer({ client: line.join('laptop'), settings: { remoteControlEnabled: false } })
  ends.push(laptop.end)
  // Arguments and result take their types from the channel. The cast is not checked at run time,
  // which is why the answers are matched below.
  const ask = async <F extends (...args: never[]) => unknown>({ name }: RequestChannel<F>, ...args: Parameters<F>) =>
    (await laptop.ask(deviceLink.invoke, 'desktop', name, args)) as Awaited<ReturnType<F>>
  // Reads all pushes so far at each call, so that `waitFor` can ask again until the event is
  // there.
  const told = () =>
    laptop
      .told(deviceLink.onRemotePush)
      .flatMap(({ channel, payload }) => (channel === maker.onEvent.name ? (payload as SessionEventPush).event : []))

  expect(await ask(localDb.sessions.list, { limit: 10, status: 'active' })).toMatchObject([{ id: 's1', title: 'api' }])
  // Has to come before the cut: what the agent says meanwhile then belongs to a session that the
  // laptop follows already.
  await laptop.ask(deviceLink.subscribe, 'desktop', ['sessions', 'session:s1'])
  expect(await ask(maker.send, 's1', typedInput('fix it'))).toMatchObject({ accepted: true })
  // The agent must have the message before the line is cut, or the test would depend on which of
  // the two came first.
  await vi.waitFor(() => expect(desktop.agent.handle.messages).toHaveLength(1))

  laptop.client.cut()
  desktop.agent.handle.emit(say('On it.'))
  const request: PermissionRequest = { kind: 'permission', requestId: 'p1', toolName: 'Bash', input: { command: 'ls' } }
  // Not awaited here: the promise stays open until the laptop answers the request further down.
  const allowed = desktop.agent.handle.ask(request)
  const forDesk = desktop.agent.handle.ask({ ...request, requestId: 'p2', metadata: { isForDesk: true } })
  laptop.client.mend()
  // The lengths have to agree as well, so an event that came twice after the mending would fail
  // here.
  await vi.waitFor(() => expect(told()).toMatchObject([{ data: { text: 'On it.' } }]))
  const open = await ask(maker.listPendingInteractions, 's1')
  expect(open.map(({ request: { requestId } }) => requestId)).toEqual(['p1', 'p2'])
  const allow = { kind: 'permission', behavior: 'allow' } as const
  await ask(maker.resolveInteraction, 's1', 'p1', allow)
  expect(await allowed).toMatchObject(allow)
  // The refusal must leave the request open, since the denial that follows is what settles `p2`.
  await expect(ask(maker.resolveInteraction, 's1', 'p2', allow)).rejects.toThrow('[PERMISSION_DENIED]')
  await ask(maker.resolveInteraction, 's1', 'p2', { kind: 'permission', behavior: 'deny' })
  expect(await forDesk).toMatchObject({ behavior: 'deny' })

  expect(await ask(maker.stopTurn, 's1')).toMatchObject({ sessionId: 's1' })
  desktop.agent.handle.emit(done())
  // Asked again until the rows are there. Exactly three are expected, so the allowed `p1` may not
  // show up as a row of its own.
  await vi.waitFor(async () => {
    const { messages } = await ask(localDb.messages.list, 's1', { limit: 10 })
    const sourceDevice = { deviceId: 'laptop', platform: 'desktop', name: 'Laptop' }
    expect(messages).toMatchObject([
      { role: 'user', content: 'fix it', agentMeta: { sourceDevice } },
      { role: 'assistant', content: 'On it.' },
      { role: 'tool_use', agentMeta: { permissionDecision: { behavior: 'deny' } } },
    ])
  })
})

test('a request that is sent once more to an app that has begun anew makes no second session', async () => {
  const line = createMemoryLine()
  const laptop = line.join('laptop')
  laptop.start()
  const hello = { controllerName: 'Laptop', platform: 'linux', appVersion: '1' }
  const options = { id: 'new', agentKind: 'codex', workspaceKind: 'project', workingDir: '/', permissionMode: 'ask' }
  const request = { channel: maker.createSession.name, args: [options] }
  // The laptop and its request stay the same in both rounds; only the app is new, under the same
  // name and on the same database.
  for (const _ of ['one run', 'the next one']) {
    const desktop = startDesktop(line.join('desktop'))
    await desktop.begun
    await laptop.openLink('desktop', hello)
    expect(await laptop.invoke('desktop', request)).toEqual({ ok: true, result: { sessionId: 'new' } })
    // Ended before the next round joins the line as `desktop` again.
    desktop.end()
  }
  expect(database.connection.prepare("SELECT count(*) FROM sessions WHERE id = 'new'").pluck().get()).toBe(1)
})
