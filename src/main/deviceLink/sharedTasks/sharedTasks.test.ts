/*
 * Plays sharing through from end to end: Ada's desktop runs against a test cloud, and guests come
 * in over scripted devices with accounts of their own. Each test gets a fresh database and cloud,
 * but within a test the desktop can be ended and started again on both, which shows what outlasts
 * a restart. Cleanup is collected in ends as things are started. Two tests go without the full
 * round: one calls the guest view directly, the other runs the joined sessions over a line that is
 * only a stub.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import {
  type RequestChannel,
  sessionActivityChannels,
  sessionChannels,
  sharedTaskChannels,
} from '@marnu/maker-shared/channels'
import { parseInvitationLink } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { createHook } from '@marnu/maker-shared/hook'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ServerApiError } from '../../cloud'
import { askCloud } from '../../cloud/askCloud'
import { EVERY_PATH, type Person, startCloud, type TestCloud } from '../../cloud/testing'
import { endGuestWork } from '../../engine/send'
import { done, say } from '../../engine/testing/fakeAgent'
import { systemClock } from '../../foundation/clock'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger, typedInput } from '../../sessions/records.testing'
import type { AskDirectory } from '../controller/directory'
import { joinCloud, scriptedDevice } from '../line/line.testing'
import { peerKeyOf } from '../line/peerKeys'
import { FOLLOW_CHANNEL, refusal, sessionTopic } from '../protocol'
import { startDesktop } from '../testing/desktopApp'
import { createSharedTasks } from '.'
import { createGuestView } from './guestView'
import { createJoinedTasks } from './joinedTasks'
import { createTaskService } from './taskService'

const { maker, localDb } = sessionChannels
const shared = sharedTaskChannels.sharedTasks

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../../sessions/rows/markdownText'))

let cloud: TestCloud
let database: TestDatabase
let ada: Person
let ends: (() => unknown)[]
beforeEach(async () => {
  database = await createTestDatabase()
  // This is the session that gets shared. Its folder holds 'secret-place', for which the first
  // test searches everything that was sent to the guest.
  addSession(database.connection, 's1', {
    title: 'api',
    working_dir: '/home/ada/secret-place/api',
    model: 'fake-model',
  })
  // Stays unshared throughout. Its id and title are among the words that must not reach a guest.
  addSession(database.connection, 'elsewhere', { title: 'private', working_dir: '/else', model: 'fake-model' })
  // The stored message points to the other session and to Ada's phone, so merely reading it would
  // give both away if it were passed on whole.
  const origin = { kind: 'session', senderSessionId: 'elsewhere', senderSessionTitle: 'private' }
  const files = [{ path: '/home/ada/secret-place/plan.md' }]
  addMessage(database.connection, 's1', 'old', {
    content: JSON.stringify({ text: 'read the plan', images: [], files }),
    agent_meta: JSON.stringify({ origin, sourceDevice: { deviceId: 'adas-phone', platform: 'mobile' } }),
  })
  cloud = await startCloud()
  ada = cloud.state.addPerson('ada@example.com', { name: 'Ada' })
  ends = [() => database.close(), () => cloud.close()]
})
afterEach(async () => {
  // Runs backwards, one after the other: what a test started ends first, then the cloud, and the
  // database last.
  for (const end of ends.reverse()) await end()
})

/** Asks the cloud as the app does. */
function askAs(person: Person, deviceId: string): AskDirectory {
  const token = cloud.state.issueAccess(person, undefined, deviceId)
  return async (path, options) => {
    const { status, body } = await askCloud(fetch, { ...options, baseUrl: cloud.urls.global ?? '', path, token })
    // The cloud's answers from 400 upwards become the app's own error type, so the task service
    // can tell the cases apart by code and status as it would in the app.
    if (status >= 400) throw new ServerApiError(String((body as { code?: unknown }).code), status, 'refused')
    return body
  }
}

/** Ada's desktop, on which the app runs. */
async function startAdasDesktop(signedOutFile = '/nowhere/signed-out') {
  const { client, deviceId } = joinCloud(cloud, ada, { deviceId: 'adas-desktop' })
  // The desktop needs letGuestIn before the tasks exist, and the tasks need the desktop's link.
  // The hook breaks this circle: it refuses until the real door is set below.
  const letIn = createHook<Awaited<ReturnType<typeof createSharedTasks>>['letGuestIn']>(async () =>
    refusal('NOT_CONNECTED', ''),
  )
  // Guests get in although remote control is off here, so sharing doesn't depend on that setting.
  const desktop = startDesktop(database, { client, letGuestIn: letIn.call, settings: { remoteControlEnabled: false } })
  const { records, coordinator, router, link } = desktop
  const tasks = await createSharedTasks({
    router,
    owner: { isCurrent: () => true, db: database.client, push: (channel, payload) => router.push(channel, payload) },
    askService: askAs(ada, deviceId),
    shutOutGuests: link.shutOutGuests,
    endGuestWork: (...guest) => endGuestWork(coordinator, ...guest),
    onStatusChanged: records.onStatusChanged,
    isElsewhere: () => false,
    signedOutFile,
    onSharingChanged() {},
    file: '/nowhere/joined.json',
    server: () => cloud.urls.global ?? '',
    self: async () => ({ name: 'Ada', deviceId }),
    line: link,
  })
  letIn.set(tasks.letGuestIn)
  // Comes after letIn.set, so that no guest meets the refusing stand-by.
  await link.begin()
  await vi.waitFor(() => expect(cloud.deviceLink.isOnline(deviceId)).toBe(true))
  let isEnded = false
  const end = () => {
    // Tests end a desktop in the middle and afterEach calls this again, so the second call must do
    // nothing.
    if (!isEnded) for (const stop of [tasks.dispose, desktop.end]) stop()
    isEnded = true
  }
  ends.push(end)
  return { ...desktop, deviceId, end }
}

/** Somebody with a device of his own, who follows an invitation. */
async function joinAs(name: string, link: string, hostDeviceId: string) {
  const person = cloud.state.addPerson(`${name.toLowerCase()}@example.com`, { name })
  const device = scriptedDevice(cloud, person, {
    platform: 'linux',
    timing: { offlineMs: 100, silenceMs: 300, retryMs: 200 },
  })
  ends.push(() => device.client.stop())
  await device.whenOnline()
  const { invitation } = parseInvitationLink(link) ?? {}
  const ask = askAs(person, device.deviceId)
  const body = { invitation, displayName: name }
  const task = (await ask('/api/device-link/shared-tasks/join', { method: 'POST', body })) as { sharedTaskId: string }
  const { sharedTaskId: scopeId } = task
  // The key needs the id of the shared task, which only the answer to the join gives.
  const host = peerKeyOf({ scope: 'sharedTask', scopeId, role: 'host', deviceId: hostDeviceId })
  const open = () => device.client.openLink(host, device.hello)
  // A guest who can't get in makes joinAs reject, so a test that merely awaits joinAs has already
  // checked that he is let in.
  await open()
  return {
    ...{ device, open },
    ask: async <F extends (...args: never[]) => unknown>({ name: channel }: RequestChannel<F>, ...args: unknown[]) => {
      const answer = await device.client.invoke(host, { channel, args })
      // Puts code and message into one text, so that tests can match either, such as
      // 'PERMISSION_DENIED' or 'refused this'.
      if (!answer.ok) throw new Error(`${answer.error.code} ${answer.error.message}`)
      return answer.result as Awaited<ReturnType<F>>
    },
    // Also asks for the topic of the session that isn't shared. Whatever came of that would show
    // up in the pushes searched at the end of the first test.
    follow: () =>
      device.client.invoke(host, {
        channel: FOLLOW_CHANNEL,
        args: [['sessions', sessionTopic('s1'), sessionTopic('elsewhere')]],
      }),
  }
}

/** By the word of the other computer, or the relay leads him there no more. The line may still be telling him. */
const isOut = ({ open }: { readonly open: () => Promise<void> }) =>
  vi.waitFor(
    () => expect(open()).rejects.toMatchObject({ code: expect.stringMatching(/^(ACCESS_REVOKED|LINK_NOT_OPEN)$/) }),
    5000,
  )

// The steps build on each other: who owns the running turn and which status the session has carry
// over from one to the next.
test('a guest sees one session without its surroundings, writes, is refused what is the owner’s, and is removed in mid-turn', async () => {
  const desktop = await startAdasDesktop()
  const link = await desktop.ask(shared.invite, 's1')
  const eve = await joinAs('Eve', link, desktop.deviceId)
  expect(await desktop.ask(shared.read, 's1')).toMatchObject({ guests: [{ name: 'Eve' }] })
  await eve.follow()

  // What is there to see.
  expect(await eve.ask(localDb.sessions.list, { limit: 10, status: 'active' })).toMatchObject([
    { id: 's1', workingDir: '' },
  ])
  // The answer isn't looked at here, but it passes through the relay's frames, where the end of
  // the test expects to find 'read the plan' and none of the secrets.
  await eve.ask(localDb.messages.list, 's1', { limit: 10 })
  for (const [channel, ...args] of [
    [localDb.sessions.get, 'elsewhere'],
    [localDb.messages.list, 'elsewhere', { limit: 10 }],
    [localDb.sessions.getMany, ['s1']],
    [maker.setSessionSettings, 's1', { permissionMode: 'bypassPermissions' }],
    [shared.invite, 's1'],
  ] as const) {
    // Being the shared session doesn't help: getMany, the settings and an invitation are refused
    // for 's1' just as reads of 'elsewhere' are.
    await expect(eve.ask(channel as RequestChannel, ...args)).rejects.toThrow('refused this')
  }

  // Her own words are hers, whatever she claims, and nobody else's change.
  const claims = { files: [], agentReferences: [{ kind: 'session', sessionId: 'elsewhere', start: 0, end: 1 }] }
  // The content to be stored differs from the typed text and refers to the unshared session. The
  // agent must get 'look around' under Eve's name, and the reference must not come back to her.
  const wish = { ...typedInput('look around'), persistedContent: JSON.stringify({ text: 'hello', ...claims }) }
  expect(await eve.ask(maker.send, 's1', wish)).toMatchObject({ accepted: true })
  await vi.waitFor(() => expect(desktop.agent.handle.messages).toHaveLength(1))
  expect(JSON.stringify(desktop.agent.handle.messages)).toMatch(/Eve.*look around/)
  // 'old' is the id of a message that is already stored, so accepting this would let a guest write
  // over it.
  await expect(
    eve.ask(maker.send, 's1', {
      ...typedInput('x'),
      clientId: 'old',
      chatMessage: { ...typedInput('x').chatMessage, clientId: 'old' },
    }),
  ).rejects.toThrow('refused this')
  const request: PermissionRequest = {
    kind: 'permission',
    requestId: 'p1',
    toolName: 'Bash',
    input: { command: 'ls /home/ada/secret-place/api' },
  }
  // Stays open until somebody answers, so it is awaited only after Eve has said no. The command in
  // it names the secret folder.
  const asked = desktop.agent.handle.ask(request)
  await vi.waitFor(async () => expect(await eve.ask(maker.listPendingInteractions, 's1')).toHaveLength(1))
  // A guest may turn down what the agent asks but not allow it. The refused answer leaves the
  // request open, which the denial below relies on.
  await expect(
    eve.ask(maker.resolveInteraction, 's1', 'p1', { kind: 'permission', behavior: 'allow' }),
  ).rejects.toThrow('PERMISSION_DENIED')
  await eve.ask(maker.resolveInteraction, 's1', 'p1', { kind: 'permission', behavior: 'deny' })
  expect(await asked).toMatchObject({ behavior: 'deny' })

  // The owner's turn isn't hers to stop.
  desktop.agent.handle.emit(say('Nothing there.'))
  desktop.agent.handle.emit(done())
  // Eve's turn has to be over first, or the next message from Ada wouldn't be the turn that runs.
  await vi.waitFor(async () =>
    expect(await desktop.ask(maker.input.getProjection, 's1')).toMatchObject({ activeClientId: null }),
  )
  await desktop.ask(maker.send, 's1', typedInput('mine'))
  await desktop.ask(maker.send, 'elsewhere', typedInput('a secret of mine'))
  // From here two sessions have an agent. The one for 's1' was started first, so it is taken by
  // index 0.
  await vi.waitFor(() => expect(desktop.agent.handles).toHaveLength(2))
  await expect(eve.ask(maker.stopTurn, 's1')).rejects.toThrow('PERMISSION_DENIED')
  await expect(eve.ask(maker.input.drop, 's1', 'input:mine')).rejects.toThrow('PERMISSION_DENIED')
  // Ends Ada's turn, so that Eve's next message gets a turn of its own.
  desktop.agent.handles[0]?.emit(done())

  // What the owner has put away she doesn't wake.
  const setStatus = database.connection.prepare("UPDATE sessions SET status = ? WHERE id = 's1'")
  // Written straight into the row. It is set back to 'active' afterwards, because the following
  // steps send to the session again.
  setStatus.run('archived')
  await expect(eve.ask(maker.send, 's1', typedInput('wake up'))).rejects.toThrow('PRECONDITION_FAILED')
  setStatus.run('active')

  // Removed while her next turn runs.
  await eve.ask(maker.send, 's1', typedInput('more'))
  // Waits until the agent has the message, so that the removal meets a running turn and not a
  // waiting one.
  await vi.waitFor(() => expect(JSON.stringify(desktop.agent.handles[0]?.messages)).toContain('more'))
  const { guests } = (await desktop.ask(shared.read, 's1')) ?? { guests: [] }
  await desktop.ask(shared.removeGuest, 's1', guests[0]?.memberId ?? '')
  // Removing the guest also stops the work she began: the last thing the agent was told is to
  // abort.
  expect(desktop.agent.handles[0]?.calls.at(-1)).toMatch('abort')
  // Said after the removal, so 'among us' must not turn up in anything she got.
  await desktop.ask(maker.send, 's1', typedInput('among us'))
  await expect(eve.ask(localDb.sessions.get, 's1')).rejects.toThrow()
  await isOut(eve)

  // Covers what Eve's device was pushed and also what the desktop sent through the relay, whether
  // or not her device made anything of it.
  const told = JSON.stringify([
    eve.device.pushes,
    cloud.deviceLink.frames.filter(({ from }) => from === desktop.deviceId),
  ])
  // Proves first that the search can find text at all. If nothing had been recorded, the check for
  // secrets below would pass without meaning anything.
  expect(['Nothing there.', 'read the plan'].filter((text) => !told.includes(text))).toEqual([])
  const secrets = ['secret-place', 'elsewhere', 'private', 'a secret of mine', 'among us', 'adas-phone']
  // She has asked for that one, and hears her own words.
  const said = told.replaceAll(sessionTopic('elsewhere'), '')
  expect(secrets.filter((secret) => said.includes(secret))).toEqual([])
}, 30_000)

test('a guest neither reads what the agent would be told to go on, nor sees work where it was interrupted', () => {
  const view = createGuestView({ sessionId: 's1', memberId: 'eve', ownerName: 'Ada', folder: '/api' })
  const goesOn = { ...typedInput('go on'), autoResume: true, autoResumeInfo: { kind: 'interrupted' } }
  const pendingQueue = [goesOn, typedInput('mine')]
  // Of the two queued entries only 'mine' is left. The one with autoResume is taken out whole, not
  // just emptied of its text.
  expect(view.push(maker.input.onProjection.name, { sessionId: 's1', queuePaused: true, pendingQueue })).toMatchObject({
    pendingQueue: [{ text: 'mine' }],
  })
  // Needing an interaction without being at work is what an interrupted session looks like, and
  // the guest is shown 'idle' for it.
  const offered = { sessionId: 's1', phase: 'needs-interaction', isAtWork: false }
  expect(view.push(sessionActivityChannels.agentIsland.onSessionSnapshots.name, [offered])).toMatchObject([
    { phase: 'idle' },
  ])
})

test('who is removed while the service is away stays out, also after the next start, until he is invited anew', async () => {
  const before = await startAdasDesktop()
  const bob = await joinAs('Bob', await before.ask(shared.invite, 's1'), before.deviceId)
  const { guests = [] } = (await before.ask(shared.read, 's1')) ?? {}
  // Only the service fails; the relay goes on. The removal below must succeed all the same and
  // take effect on this computer.
  cloud.fail(EVERY_PATH, { kind: 'status', status: 503 })
  await before.ask(shared.removeGuest, 's1', guests[0]?.memberId ?? '')
  await isOut(bob)
  before.end()

  // The relay still leads him here.
  const after = await startAdasDesktop()
  await isOut(bob)
  // An empty list of guests, not null: the session is still shared, only Bob is out.
  expect(await after.ask(shared.read, 's1')).toEqual({ guests: [] })
  cloud.heal(EVERY_PATH)
  after.end()
  const last = await startAdasDesktop()
  // The removal the service missed is made up for after a start with the service back. It happens
  // in the background, hence the waiting.
  await vi.waitFor(() => expect([...cloud.sharedTasks.values()][0]?.guests.size).toBe(0))
  await joinAs('Bob', await last.ask(shared.invite, 's1'), last.deviceId)

  cloud.fail(EVERY_PATH, { kind: 'status', status: 503 })
  await last.ask(shared.end, 's1')
  // Null says that the session isn't shared any more, unlike the empty list above.
  expect(await last.ask(shared.read, 's1')).toBeNull()
  last.end()
  cloud.heal(EVERY_PATH)
  const again = await startAdasDesktop()
  const isClosed = () => [...cloud.sharedTasks.values()].map((task) => task.isClosed)
  // As with the removal, the next start closes at the service what was ended during the failure.
  await vi.waitFor(() => expect(isClosed()).toEqual([true]))

  // What was ended a moment ago doesn't come back with the next invitation.
  await again.ask(shared.invite, 's1')
  cloud.fail(EVERY_PATH, { kind: 'status', status: 503 })
  await again.ask(shared.end, 's1')
  cloud.heal(EVERY_PATH)
  await again.ask(shared.invite, 's1')
  // Three shared tasks in order of creation: the first was closed after the restart, the second
  // was ended while the service failed, the third is from the last invitation. There is no waiting
  // here, so the second must be closed by the time invite has answered.
  expect(isClosed()).toEqual([true, true, false])
}, 30_000)

test('a sign-out ends the sharing, although the service has not heard of it', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'marnu-sharing-'))
  // Registered before the desktops are started, so in the reversed cleanup the folder goes after
  // they have ended.
  ends.push(() => rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'signed-out')
  const before = await startAdasDesktop(file)
  const eve = await joinAs('Eve', await before.ask(shared.invite, 's1'), before.deviceId)
  before.end()
  // The mark is empty, as only its being there counts. It is written between two runs, so the next
  // start is the first to see it.
  writeFileSync(file, '')
  const after = await startAdasDesktop(file)
  await isOut(eve)
  // The share is gone and so is the mark. If the mark stayed, each later start would end the
  // sharing again.
  expect([await after.ask(shared.read, 's1'), existsSync(file)]).toEqual([null, false])
  // The service hears of it only now, in the background, after Eve was already kept out.
  await vi.waitFor(() => expect([...cloud.sharedTasks.values()][0]?.isClosed).toBe(true))
}, 30_000)

test('who has left the last session of others leaves nothing for which the next start would connect', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'marnu-joined-'))
  ends.push(() => rmSync(folder, { recursive: true }))
  const file = path.join(folder, 'joined.json')
  const desktop = await startAdasDesktop()
  const [eve, deviceId] = [cloud.state.addPerson('eve@example.com', { name: 'Eve' }), 'eves-laptop']
  // The line always claims to be ready, so connect never has to reach a host and no timer for
  // another try is set. Only the invitation comes from a real desktop.
  const joined = createJoinedTasks({
    ...{ file, clock: systemClock, log: silentLogger, owner: { push() {} } },
    service: createTaskService(askAs(eve, deviceId)),
    server: () => cloud.urls.global ?? '',
    self: async () => ({ name: 'Eve', deviceId }),
    line: { reach: async () => {}, isReady: () => true, onRouteChange: () => () => {} },
  })
  ends.push(joined.dispose)
  const { sharedTaskId } = await joined.join(await desktop.ask(shared.invite, 's1'))
  // Without this the last check would also pass if the file had never been written.
  expect(existsSync(file)).toBe(true)
  await joined.leave(sharedTaskId)
  // With the last entry gone the file is removed rather than written with an empty list.
  expect([joined.list(), existsSync(file)]).toEqual([[], false])
})
