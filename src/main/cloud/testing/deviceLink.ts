/*
 * Keeps a list of devices in memory and relays JSON frames between their WebSockets. `accept`
 * upgrades a connection and hands it to `open`, where the first `hello` frame binds it to a device
 * record. Later frames go through `receive`, and those meant for another device on through
 * `route`, which decides whether they may go, and `carry`, which delivers them. Records outlive
 * their sockets, so an offline device stays listed. What is returned is `relay` itself with routes
 * added, so setting `fate`, `refuses` or `isMute` on it takes effect with the next frame or
 * connection.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type JsonRecord, parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import { type WebSocket, WebSocketServer } from 'ws'
import { type CloudState, type Person, type Routes, refuse } from './state'

const PATH = '/api/device-link/ws'
const MAX_FRAME_BYTES = 1_000_000
const MAX_BACKLOG_BYTES = 32_000_000
/**
 * Other kinds are not forwarded, though their text still lands in `relay.frames`.
 */
const BETWEEN_DEVICES = ['link-open', 'link-close', 'invoke', 'invoke-result', 'push']
/**
 * Maps the field of a frame that names a scope to the key of the id inside it: `{ sharedTask: {
 * sharedTaskId: 't1' } }` is looked up in `relay.scopes` under `t1`.
 */
const SCOPES = { sharedTask: 'sharedTaskId', providerShare: 'shareId' } as const
const CAPABILITIES = ['shared-task-routing', 'provider-share-routing']

export const CLOSE = { tokenRefused: 4401, replaced: 4409, congestion: 4429 } as const

/** What happens to a frame between two devices; a number lets it arrive that many milliseconds later. */
export type Fate = 'pass' | 'drop' | 'double' | number

/**
 * `socket` is null while the device is offline. `name` is set by the PATCH route and `selfName` by
 * the device's own hello. `lastSeenAt` changes only when the current socket closes, so it is null
 * until the first disconnect.
 */
interface Device {
  readonly deviceId: string
  readonly person: Person
  name: string | null
  selfName: string | null
  platform: string
  appVersion: string | null
  remoteControlEnabled: boolean
  lastSeenAt: number | null
  socket: WebSocket | null
}

/** One thing that a host shares with devices of other accounts. */
export interface SharedScope {
  /**
   * Checked before the members, so a host that is also listed as a member still counts as the
   * host.
   */
  readonly hostDeviceId: string
  /** With the device of each, or with all of them. */
  readonly members: ReadonlyMap<string, string | readonly string[]>
}

/** The list of an account's devices, and the relay that carries frames between them. */
export function linkedDevices(state: CloudState) {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  const devices = new Map<string, Device>()
  /** Until when a device is kept out. */
  const keptOut = new Map<string, number>()
  const relay = {
    /** All that came from devices, as it came: to be searched for what may not travel. */
    frames: [] as { readonly from: string; readonly text: string }[],
    /** What phones show. */
    notices: [] as { readonly from: string; readonly notice: unknown }[],
    scopes: new Map<string, SharedScope>(),
    /** Decides about each frame between devices. */
    fate: (_frame: JsonRecord, _from: string): Fate => 'pass',
    /** Every connection is closed with this code as soon as it opens; null lets them in. */
    refuses: null as number | null,
    /** Connections open, and nothing is ever said. */
    isMute: false,
    connections: 0,
    isOnline: (deviceId: string) => devices.get(deviceId)?.socket != null,
    nameOf: (deviceId: string) => devices.get(deviceId)?.name ?? devices.get(deviceId)?.selfName,
    /** Cuts a device off, at once and for this long. */
    cut(deviceId: string, milliseconds = 0): void {
      // Measured with the real clock, not `state.now()`. With the default of 0 the device may come
      // straight back, because `accept` only turns away times later than now.
      keptOut.set(deviceId, Date.now() + milliseconds)
      devices.get(deviceId)?.socket?.terminate()
    },
    close: (deviceId: string, code: number) => devices.get(deviceId)?.socket?.close(code),
    /** All connections end, and nobody knows who was there. */
    restart(): void {
      // The close handlers run after the map has been emptied and work on the old records. Chosen
      // names are lost, but `keptOut` is not, so a ban outlasts the restart.
      for (const opened of sockets.clients) opened.terminate()
      devices.clear()
    },
    /** Tells a device anything, as a relay in wrong hands would. */
    forge: (deviceId: string, frame: JsonRecord | string) =>
      devices.get(deviceId)?.socket?.send(typeof frame === 'string' ? frame : JSON.stringify(frame)),
  }

  // Does nothing for an offline device. `v` stands before the spread, so a relayed frame that has
  // its own `v` keeps it.
  const tell = ({ socket }: Device, frame: JsonRecord) => socket?.send(JSON.stringify({ v: 1, ...frame }))
  // Persons are compared by identity, so the state has to hand out the same object for the same
  // account.
  const othersOf = ({ person, deviceId }: Device) =>
    [...devices.values()].filter((other) => other.person === person && other.deviceId !== deviceId)

  function tellPresence(device: Device): void {
    const { deviceId, name, selfName, platform, remoteControlEnabled, socket } = device
    const online = socket !== null
    const payload = {
      ...{ deviceId, platform, online, remoteControlEnabled },
      ...(name !== null && { name }),
      ...(selfName !== null && { selfName }),
    }
    for (const other of othersOf(device)) tell(other, { kind: 'presence', payload })
  }

  // When another account holds this id, its socket is closed and a fresh offline record takes the
  // place. The old socket's close handler still has the old record, so the former account hears
  // that the device went offline.
  function deviceOf(person: Person, deviceId: string): Device {
    const known = devices.get(deviceId)
    if (known?.person === person) return known
    known?.socket?.close(CLOSE.replaced)
    const unknown = { name: null, selfName: null, platform: '', appVersion: null, lastSeenAt: null, socket: null }
    const device: Device = { deviceId, person, ...unknown, remoteControlEnabled: false }
    devices.set(deviceId, device)
    return device
  }

  function welcome(device: Device, opened: WebSocket, hello: JsonRecord): void {
    const text = (value: unknown) => (typeof value === 'string' ? value : null)
    const before = device.socket
    // The new socket is stored before the old one closes. Otherwise the old one's close handler
    // would take itself for the current socket and mark the device offline.
    device.socket = opened
    before?.close(CLOSE.replaced)
    device.selfName = text(hello.deviceName)
    device.platform = text(hello.platform) ?? ''
    device.appVersion = text(hello.appVersion)
    device.remoteControlEnabled = hello.remoteControlEnabled === true
    const payload = { deviceId: device.deviceId, capabilities: CAPABILITIES, iceServers: [] }
    tell(device, { kind: 'welcome', payload })
    tellPresence(device)
  }

  /** Where a frame may go, and how it arrives there; null where it may not. */
  function route(from: Device, frame: JsonRecord): { readonly to: string; readonly frame: JsonRecord } | null {
    // The sender's claim about `src` is discarded and replaced by the id under which it connected.
    // Both scope fields are taken out too; the one that counts is rebuilt below.
    const { src: _claimed, sharedTask: _task, providerShare: _share, ...plain } = frame
    const to = String(frame.dst)
    const arriving = { ...plain, src: from.deviceId }
    const scope = (['sharedTask', 'providerShare'] as const).find((name) => frame[name] !== undefined)
    // Without a scope, frames stay within one account. An id that nobody has passes here, so that
    // `carry` answers PEER_OFFLINE rather than FORBIDDEN.
    if (!scope) return !devices.has(to) || devices.get(to)?.person === from.person ? { to, frame: arriving } : null
    const id = recordOf(frame[scope])[SCOPES[scope]]
    const shared = relay.scopes.get(String(id))
    const target = recordOf(recordOf(frame[scope]).target)
    const placeOf = (deviceId: string) => {
      if (deviceId === shared?.hostDeviceId) return { role: 'host' }
      // `[own].flat()` makes a list of both `'d1'` and `['d1', 'd2']`.
      const member = [...(shared?.members ?? [])].find(([, own]) => [own].flat().includes(deviceId))
      return member ? { role: 'guest', memberId: member[0] } : null
    }
    const [source, meant] = [placeOf(from.deviceId), placeOf(to)]
    // One side must be the host and the other a guest, so guests can't reach each other. Host to
    // guest `m1` needs `target.memberId` to be `m1`; guest to host needs it absent, as the host's
    // place has none.
    if (!source || !meant || source.role === meant.role || meant.memberId !== target.memberId) return null
    return { to, frame: { ...arriving, [scope]: { [SCOPES[scope]]: id, target, source } } }
  }

  function carry(from: Device, frame: JsonRecord): void {
    const found = route(from, frame)
    const to = found && devices.get(found.to)
    // `dst` and `id` go back with the error so that the sender can tell which frame failed.
    if (!found || !to?.socket) {
      const code = found ? 'PEER_OFFLINE' : 'FORBIDDEN'
      const { sharedTask, providerShare, dst, id } = frame
      return void tell(from, { kind: 'relay-error', sharedTask, providerShare, payload: { dst, id, code } })
    }
    // The decision sees the frame as it would arrive, with `src` and scope rewritten, not as it
    // was sent. After a `drop` the sender hears nothing.
    const fate = relay.fate(found.frame, from.deviceId)
    if (fate === 'drop') return
    // Looks up the socket on arrival, so a delayed frame reaches the connection that the device
    // has by then, or is lost if it has none.
    const arrive = () => {
      if ((to.socket?.bufferedAmount ?? 0) > MAX_BACKLOG_BYTES) to.socket?.close(CLOSE.congestion)
      else tell(to, found.frame)
    }
    // Even 0 goes through a timer, so frames sent later without a delay can overtake this one.
    if (typeof fate === 'number') return void setTimeout(arrive, fate)
    arrive()
    if (fate === 'double') arrive()
  }

  function receive(device: Device, frame: JsonRecord): void {
    const { kind, payload } = frame
    if (kind === 'ping') return void tell(device, { kind })
    if (kind === 'notify') return void relay.notices.push({ from: device.deviceId, notice: payload })
    if (kind === 'presence-set') {
      device.remoteControlEnabled = recordOf(payload).remoteControlEnabled === true
      return void tellPresence(device)
    }
    if (BETWEEN_DEVICES.includes(String(kind))) carry(device, frame)
  }

  function open(opened: WebSocket, person: Person, deviceId: string): void {
    let device: Device | undefined
    opened.on('error', () => {}) // a frame that was too large; the socket closes by itself
    opened.on('message', (data) => {
      // Muted frames are not recorded either, and a hello among them doesn't bring the device
      // online.
      if (relay.isMute) return
      const text = String(data)
      const frame = parseJsonRecord(text)
      if (!frame) return
      // Recorded before the hello check, so frames that come too early and go unanswered are found
      // here too.
      relay.frames.push({ from: deviceId, text })
      if (device) return receive(device, frame)
      if (frame.kind !== 'hello') return
      device = deviceOf(person, deviceId)
      welcome(device, opened, recordOf(frame.payload))
    })
    opened.on('close', () => {
      // Also true for a socket that never said hello, and for one whose successor has already
      // taken its place.
      if (device?.socket !== opened) return
      device.socket = null
      device.lastSeenAt = state.now()
      tellPresence(device)
    })
  }

  const routes: Routes = {
    'GET /api/device-link/devices': (request) => {
      const asks = state.whoAsks(request)
      if (!asks) return refuse(401, 'UNAUTHORIZED')
      // Asking is enough to be listed: a device that never connected appears as offline, with
      // `isSelf` true.
      if (asks.deviceId) deviceOf(asks.person, asks.deviceId)
      const own = [...devices.values()].filter(({ person }) => person === asks.person)
      return {
        body: {
          devices: own.map(({ person: _, socket, ...device }) => ({
            ...device,
            online: socket !== null,
            isSelf: device.deviceId === asks.deviceId,
          })),
        },
      }
    },
    'PATCH /api/device-link/devices/:id': (request, id) => {
      const asks = state.whoAsks(request)
      const device = devices.get(id)
      if (!asks) return refuse(401, 'UNAUTHORIZED')
      if (device?.person !== asks.person) return refuse(404, 'NOT_FOUND')
      const { name } = request.body
      // An empty or missing name clears the chosen one, and `nameOf` falls back to `selfName`.
      device.name = typeof name === 'string' && name ? name : null
      tellPresence(device)
      return { body: {} }
    },
  }

  return Object.assign(relay, {
    routes,
    /** False for a socket that is none of its own. */
    accept(request: IncomingMessage, connection: Duplex, head: Buffer): boolean {
      // Compares the whole address, so a query string makes it fail. The connection is left
      // untouched for the caller to deal with.
      if (request.url !== PATH) return false
      // Runs after the handshake, so refusals reach the client as close codes, not as HTTP
      // statuses, and `connections` counts them too.
      sockets.handleUpgrade(request, connection, head, (opened) => {
        relay.connections++
        const asks = state.whoAsks(request)
        const deviceId = asks?.deviceId
        if (relay.refuses !== null) opened.close(relay.refuses)
        else if (!asks || !deviceId) opened.close(CLOSE.tokenRefused)
        else if ((keptOut.get(deviceId) ?? 0) > Date.now()) opened.terminate()
        else open(opened, asks.person, deviceId)
      })
      return true
    },
    end(): void {
      for (const opened of sockets.clients) opened.terminate()
      sockets.close()
    },
  })
}
