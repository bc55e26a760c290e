/*
 * Runs the real stores for other computers against a made-up host, so that only the link itself is
 * faked. openPage wires them as a page would: LinkedDevices says which computers count,
 * DeviceLines asks and hears them, SessionPlaces decides whose session an id is, and AllSessions
 * merges the lists. The tests then change devices or send pushes and compare the merged rows with
 * the requests that reached a device. The last test needs no page and drives LinkedDevices alone.
 */
import type { DeviceEntry, DeviceLinkState, RemotePush, SeenComputer } from '@marnu/maker-shared/deviceLink/devices'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { AllSessions } from '../sessions/AllSessions'
import { SessionListStore } from '../sessions/SessionListStore'
import { DeviceLines } from './DeviceLines'
import { LinkedDevices } from './LinkedDevices'
import { SessionPlaces } from './SessionPlaces'

/**
 * Online from the start: going from no state to this one makes LinkedDevices read the device list.
 */
const link: DeviceLinkState = {
  ...({ hasAccount: true, linkStatus: 'online', issue: null, selfDeviceId: 'self' } as const),
  ...{ remoteControlEnabled: false, keepAwake: false, disabledControlDeviceIds: [], revokedControllers: [] },
}
/**
 * What is passed in more comes last and so wins over these defaults, which describe a computer
 * that may be worked on.
 */
const device = (deviceId: string, more: Partial<DeviceEntry> = {}): DeviceEntry => ({
  ...{ deviceId, name: deviceId, platform: 'linux', appVersion: '1', online: true, lastSeenAt: null },
  ...{ remoteControlEnabled: true, isSelf: false, controlEnabled: true, ...more },
})
const row = (id: string, updatedAt: string) =>
  ({
    id,
    updatedAt,
    status: 'active',
    source: 'desktop',
    title: id,
    turnStartedAt: null,
    turnEndedAt: null,
  }) as SessionRow

/** A page, its own sessions, and a host that knows other devices. */
async function openPage(
  devices: DeviceEntry[],
  there: Record<string, SessionRow[]>,
  here: SessionRow[] = [],
  seen: readonly SeenComputer[] = [],
) {
  // Subscriptions by event name. The names are shared only between on and tell, so both have to
  // spell them alike.
  const listeners = new Map<string, Set<(payload: never) => void>>()
  const on = (name: string) => (listener: (payload: never) => void) => {
    const all = listeners.get(name) ?? new Set()
    listeners.set(name, all.add(listener))
    return () => all.delete(listener)
  }
  const tell = (name: string, payload?: unknown) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(payload as never)
  }
  // Holds what was asked of single devices, in order. Reading the state or the device list leaves
  // no trace here.
  const asked: string[] = []
  const deviceLink = {
    getState: async () => ({ ...link, seen }),
    listDevices: async () => ({ devices: [...devices] }),
    onStateChanged: on('state'),
    onDevicesChanged: on('devices'),
    onRemotePush: on('push'),
    onReadAnew: on('lost'),
    // The request is noted before it can fail. An offline or unknown device rejects, which
    // DeviceLines.follow turns into "not told" before it still calls read.
    async subscribe(deviceId: string, topics: readonly string[]) {
      asked.push(`${deviceId} tells ${topics}`)
      if (!devices.find((one) => one.deviceId === deviceId)?.online) throw new Error('offline')
    },
    unsubscribe: async (deviceId: string, topics: readonly string[]) => void asked.push(`${deviceId} ends ${topics}`),
    // Looks into there with each call, so a test can swap a device's rows midway and have them
    // found by the next read.
    async invoke(deviceId: string, channel: string) {
      asked.push(`${deviceId} ${channel}`)
      return there[deviceId] ?? []
    },
  }
  type Line = { request: (channel: string, args: unknown[]) => unknown; on: (channel: string, l: unknown) => unknown }
  const host = {
    deviceLink,
    bridgeOver: ({ request, on }: Line) => ({
      localDb: {
        sessions: { list: (options: unknown) => request('list', [options]) },
        sessionsPush: {
          onCreated: (listener: unknown) => on('created', listener),
          onPatched: (listener: unknown) => on('patched', listener),
        },
      },
    }),
  } as never
  const linked = new LinkedDevices(() => deviceLink as never)
  // Nothing was opened before, so a place is known only once a device has claimed the session.
  const places = new SessionPlaces(() => ({ getSnapshot: () => [], set: () => {} }))
  const claim = (deviceId: string, sessionId: string) => places.claim(deviceId, sessionId)
  const lines = new DeviceLines({ host: () => host, claim, onReturn: linked.onReturn })
  const common = {
    sessionsOf: (id: string) => lines.bridgeOf(places.deviceOf(id) ?? '').localDb.sessions,
    status: 'active' as const,
    // Neither waits, so a push shows in the titles at once, without settle.
    untilAtRest: async () => {},
    soon: (show: () => void) => show(),
  }
  const own = new SessionListStore({
    ...common,
    list: async () => here,
    pushes: { onCreated: () => () => {}, onPatched: () => () => {} },
  })
  // Asks the rows as they are at that moment. An id found among them can't be claimed by another
  // computer.
  places.knowOwn((id) => own.getSnapshot().rows.some((one) => one.id === id))
  const all = new AllSessions({
    own,
    listOf(deviceId, known) {
      const { sessions, sessionsPush } = lines.bridgeOf(deviceId).localDb
      // Rows that are known already stand in for the answer, and the device isn't asked.
      const list = known ? async () => known : sessions.list
      return new SessionListStore({ ...common, list, pushes: sessionsPush })
    },
    seenOn: linked.seenOn,
    computers: linked,
    follow: (deviceId, read) => lines.follow(deviceId, 'sessions', read),
    deviceOf: places.deviceOf,
    claim,
  })
  // A timer fires after the promise chains that are already under way, so the faked answers have
  // all come through by then.
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  // A warning from LinkedDevices counts as a failure of the test.
  const stops = [all.start(), linked.start((text) => expect.unreachable(text))]
  await settle()
  const push = (payload: Omit<RemotePush, 'payload'> & { payload: object }) => tell('push', payload)
  return {
    ...{ asked, places, tell, push, settle, stops },
    // Builds the device anew from the defaults, so changes don't add up: an empty object brings it
    // back online with control allowed.
    change(deviceId: string, more: Partial<DeviceEntry>) {
      const at = devices.findIndex((one) => one.deviceId === deviceId)
      devices[at] = device(deviceId, more)
      tell('devices')
      return settle()
    },
    titles: () => all.getSnapshot().rows.map(({ id }) => `${id} ${places.deviceOf(id) ?? 'here'}`),
  }
}

test('the sessions of other computers stand in the list as long as they may', async () => {
  // The rows of phone and closed are the latest, so they would stand on top if either device were
  // let in.
  const there = { laptop: [row('b', '2')], phone: [row('x', '9')], closed: [row('y', '9')] }
  const devices = [
    ...[device('self', { isSelf: true }), device('laptop'), device('phone', { platform: 'ios' })],
    device('closed', { remoteControlEnabled: false }),
  ]
  const page = await openPage(devices, there, [row('a', '3'), row('c', '1')])
  expect(page.titles()).toEqual(['a here', 'b laptop', 'c here'])

  page.push({ deviceId: 'laptop', channel: 'created', payload: { sessionId: 'd', session: row('d', '4') } })
  expect(page.titles()).toEqual(['d laptop', 'a here', 'b laptop', 'c here'])

  // What was last known stays, and all of it is read again when the computer is back.
  await page.change('laptop', { online: false })
  expect(page.titles()).toHaveLength(4)
  // The new answer replaces the old rows: d is no longer in it and goes, while b moves from 2 to 5
  // and so above a with 3.
  there.laptop = [row('b', '5')]
  await page.change('laptop', {})
  expect(page.titles()).toEqual(['b laptop', 'a here', 'c here'])
  there.laptop = [row('b', '0')]
  // The device never went away here. The notice alone has to cause another read.
  page.tell('lost', { deviceId: 'laptop', topics: ['sessions'] })
  await page.settle()
  expect(page.titles()).toEqual(['a here', 'c here', 'b laptop'])

  await page.change('laptop', { controlEnabled: false })
  expect(page.titles()).toEqual(['a here', 'c here'])
  // The unsubscribe waits for the promise of the subscription, which settle inside change has let
  // finish.
  expect(page.asked.at(-1)).toBe('laptop ends sessions')
})

test('what was last seen of a computer that is off stands in the list, until it is back or is gone', async () => {
  const seen = ['laptop', 'former'].map((id) => ({ deviceId: id, name: id, sessions: [row(`on ${id}`, '2')] }))
  const there: Record<string, SessionRow[]> = {}
  const page = await openPage([device('laptop', { online: false })], there, [row('a', '3')], seen)
  // The id is "on laptop" and the place is "laptop". The row of former is gone, since the device
  // list doesn't name it.
  expect(page.titles()).toEqual(['a here', 'on laptop laptop'])
  expect(page.asked).toEqual([])
  there.laptop = [row('new', '4')]
  await page.change('laptop', {})
  expect(page.titles()).toEqual(['new laptop', 'a here'])
  // Shutting this computer out drops what was last seen there. When laptop is then allowed again
  // but offline, nothing is left to show for it.
  await page.change('laptop', { remoteControlEnabled: false })
  await page.change('laptop', { online: false })
  expect(page.titles()).toEqual(['a here'])
})

test('a computer can tell nothing of sessions that are not its own', async () => {
  // Both computers list b, and laptop claims it first. Had the row of studio counted, b with 8
  // would stand above a with 3.
  const there = { laptop: [row('a', '9'), row('b', '2')], studio: [row('b', '8')] }
  const page = await openPage([device('laptop'), device('studio')], there, [row('a', '3')])
  expect(page.titles()).toEqual(['a here', 'b laptop'])
  page.push({ deviceId: 'laptop', channel: 'patched', payload: { sessionId: 'a', patch: { title: 'taken' } } })
  page.push({ deviceId: 'studio', channel: 'created', payload: { sessionId: 'b', session: row('b', '7') } })
  expect(page.titles()).toEqual(['a here', 'b laptop'])
})

test('who has no other device pays one question', async () => {
  // The only device is this computer itself, which is left out, so no device gets a request.
  const page = await openPage([device('self', { isSelf: true })], {}, [row('a', '1')])
  expect([page.titles(), page.asked]).toEqual([['a here'], []])
})

test('somebody else’s computer has just the session into which the user was let, for as long as that lasts', () => {
  // The host must not be touched: what is asked below follows from takeJoined alone.
  const linked = new LinkedDevices(() => expect.unreachable())
  // isOfSomebodyElse has to recognise this form, or mayHave would allow s2 as well.
  const deviceId = '["task","host",null,"desktop"]'.padEnd(129, '~')
  const joined = { sharedTaskId: 'task', sessionId: 's1', title: 'api', ownerName: 'Ada', deviceId, isOnline: true }
  linked.takeJoined([joined])
  expect(['s1', 's2'].map((id) => linked.mayHave(deviceId, id))).toEqual([true, false])
  expect([linked.find(deviceId)?.name, linked.getSnapshot().computers, linked.isClosed(deviceId)]).toEqual([
    'Ada',
    [],
    false,
  ])
  // An empty list is an answer, unlike none at all: the computer now counts as closed, which it
  // wouldn't before the first takeJoined.
  linked.takeJoined([])
  expect([linked.mayHave(deviceId, 's1'), linked.isClosed(deviceId)]).toEqual([false, true])
})
