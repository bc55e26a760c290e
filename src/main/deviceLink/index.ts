import path from 'node:path'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import { type DeviceEntry, type DeviceLinkState, isComputer } from '@marnu/maker-shared/deviceLink/devices'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireBoolean, requireString } from '../foundation/arguments'
import { Listeners } from '../foundation/listeners'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import { assertTrustedAppRendererEvent, type Router } from '../foundation/router'
import { type Connection, type ConnectionOptions, connectDevices } from './connection'
import { createBeginnings } from './controller/beginnings'
import { type AskDirectory, listDevices, renameDevice } from './controller/directory'
import { createWindowWishes } from './controller/windowWishes'
import type { GuestPeer } from './guests'
import { createMirror, type Mirror } from './mirror'
import { MIRROR_FOLDER } from './mirror/mirrorFiles'
import { tellPhones } from './phoneNotices'
import { type LinkSettings, type LinkSettingsFile, parseTopics } from './protocol'
import type { DeviceLinkClient, PeerKey, SessionNews } from './types'

export type { DirectLines, DirectLinesOptions } from './files/directLines'
export { isClosedByHost } from './protocol'

/** The way to the account's other devices. */
export interface DeviceLine {
  /** Read without opening the line. */
  readonly settings: LinkSettingsFile
  readonly open: () => Promise<DeviceLinkClient>
}

export interface DeviceLinkOptions extends ConnectionOptions {
  readonly router: ConnectionOptions['router'] & Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Null where there is none. */
  readonly line: DeviceLine | null
  readonly askDirectory: AskDirectory
  /** Copies of what other computers have lie there. */
  readonly ownerDir: () => string
  /** Where it is noted what this computer begins on others. */
  readonly beginningsFile: string
  /** A device may not work here any more, or none (null). What works for it without a line of its own ends here. */
  readonly onShutOut: (deviceId: string | null) => Promise<unknown>
}

const NO_LINE = 'no other device is linked'
const NOTHING_SET: LinkSettings = {
  ...{ remoteControlEnabled: false, keepAwake: false },
  ...{ disabledControlDeviceIds: [], revokedControllers: [] },
}

/** The other devices of the account. The line to them opens with the first use. */
export function createDeviceLink(options: DeviceLinkOptions) {
  const { router, captureOwner, line, askDirectory } = options
  const owner = captureOwner()
  const log = createLogger('device-link')
  const channels = deviceLinkChannels.deviceLink
  const mirror = line && createMirror({ folder: path.join(options.ownerDir(), MIRROR_FOLDER), log })
  let opening: Promise<Connection> | undefined
  let connection: Connection | undefined
  let isOver = false
  const presenceListeners = new Listeners<[deviceId: string, isOnline: boolean]>('device presence', log)
  const routeListeners = new Listeners<[peer: PeerKey]>('device route', log)

  async function open({ open, settings }: DeviceLine, mirror: Mirror): Promise<Connection> {
    const opened = await open()
    if (isOver) throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'the data owner has left')
    connection = connectDevices(opened, settings, owner, {
      ...options,
      onStatusChange: tellState,
      shutOut,
      mirror,
      log,
    })
    // They end with the line.
    opened.onPresence((deviceId, isOnline) => {
      if (isOnline) beginnings.settle(deviceId)
      presenceListeners.call(deviceId, isOnline)
    })
    opened.onStatusChange((status) => status === 'online' && beginnings.settle())
    opened.onRouteChange((peer) => routeListeners.call(peer))
    return connection
  }

  function connect(): Promise<Connection> {
    if (!line || !mirror) return throwIpcError('DEVICE_LINK_NOT_CONNECTED', NO_LINE)
    opening ??= open(line, mirror).catch((error) => {
      opening = undefined
      throw error
    })
    return opening
  }

  function state(): DeviceLinkState {
    const client = connection?.client
    const { remoteControlEnabled, keepAwake, disabledControlDeviceIds, revokedControllers } = readSettings()
    return {
      hasAccount: line !== null,
      linkStatus: client?.getStatus() ?? 'stopped',
      issue: client?.getConnectionIssue()?.kind ?? null,
      selfDeviceId: client?.getSelfDeviceId() ?? null,
      ...{ remoteControlEnabled, keepAwake, disabledControlDeviceIds, revokedControllers },
    }
  }

  function tellState(): DeviceLinkState {
    const now = state()
    owner.push(channels.onStateChanged, now)
    return now
  }

  const readSettings = () => line?.settings.read() ?? NOTHING_SET

  /** What the user has set counts once it is kept, whether or not the line is open. */
  const settingsFile = () => line?.settings ?? throwIpcError('DEVICE_LINK_NOT_CONNECTED', NO_LINE)
  const change: LinkSettingsFile['change'] = async (patch) => settingsFile().change(patch)

  const endWorkOf = (deviceId: string | null) =>
    options.onShutOut(deviceId).catch((error) => log.warn('what a device has begun goes on', { deviceId, error }))

  async function shutOut(deviceId: string): Promise<DeviceLinkState> {
    await change((now) => ({ revokedControllers: added(now.revokedControllers, deviceId) }))
    connection?.computers.noteShutOut(deviceId)
    await Promise.all([connection?.host.shutOut(deviceId, 'revoked'), endWorkOf(deviceId)])
    log.info('a device was shut out', { deviceId })
    return tellState()
  }

  const invoke = async (deviceId: string, channel: string, args: readonly unknown[]): Promise<unknown> =>
    (await connect()).computers.invoke(deviceId, channel, args)
  const beginnings = createBeginnings({ file: options.beginningsFile, invoke, log })

  const wishes = createWindowWishes((deviceId, topics) => connection?.computers.release(deviceId, topics))

  const stopServing = router.serve(deviceLinkChannels, {
    deviceLink: {
      async getState() {
        const seen = (await mirror?.getSessionList()) ?? []
        return { ...state(), seen }
      },
      async listDevices() {
        // From now on the page hears what comes of them.
        const devices = await readDevices()
        const open = devices.filter((device) => device.remoteControlEnabled && device.controlEnabled)
        void mirror?.allowOnly(new Map(open.map(({ deviceId, name }) => [deviceId, name])))
        return { devices }
      },
      async renameDevice(_, id, name) {
        const given = name === null ? null : requireString(name, 'name', { maxLength: 200 }).trim() || null
        const deviceId = requireDevice(id)
        await renameDevice(askDirectory, deviceId, given)
        owner.push(channels.onDevicesChanged, undefined)
      },
      async setControlEnabled(_, id, value) {
        const [deviceId, isEnabled] = [requireDevice(id), requireBoolean(value, 'enabled')]
        await change(({ disabledControlDeviceIds: disabled }) => ({
          disabledControlDeviceIds: isEnabled ? without(disabled, deviceId) : added(disabled, deviceId),
        }))
        connection?.computers.noteControl(deviceId, isEnabled)
        if (isEnabled) owner.push(channels.onDevicesChanged, undefined)
        else await mirror?.forget(deviceId)
        return tellState()
      },
      async setRemoteControlEnabled(_, value) {
        const remoteControlEnabled = requireBoolean(value, 'enabled')
        await change(() => ({ remoteControlEnabled }))
        if (remoteControlEnabled) await connect()
        connection?.tellPresence()
        if (!remoteControlEnabled) await Promise.all([connection?.host.shutOutAll('toggle-off'), endWorkOf(null)])
        return tellState()
      },
      async setKeepAwake(_, value) {
        const keepAwake = requireBoolean(value, 'enabled')
        await settingsFile().setKeepAwake(keepAwake)
        return tellState()
      },
      revokeController: (_, id) => shutOut(requireDevice(id)),
      async restoreController(_, id) {
        const deviceId = requireDevice(id)
        await change((now) => ({ revokedControllers: without(now.revokedControllers, deviceId) }))
        // The device hears that it may try again.
        connection?.tellPresence()
        return tellState()
      },
      async invoke(caller, id, channel, args) {
        assertTrustedAppRendererEvent(caller)
        const [deviceId, name] = [requireDevice(id), requireString(channel, 'channel')]
        if (!Array.isArray(args)) throwIpcError('INVALID_PARAMS', 'args must be a list')
        return beginnings.pass(caller.window, deviceId, name, args, () => invoke(deviceId, name, args))
      },
      giveUpSession: (_, id, sessionId) =>
        beginnings.giveUp(requireDevice(id), requireString(sessionId, 'sessionId', { maxLength: 200 })),
      async subscribe(caller, id, value) {
        assertTrustedAppRendererEvent(caller)
        const [deviceId, topics] = [requireDevice(id), requireTopics(value)]
        const { computers } = await connect()
        if (!caller.window.isAlive()) return
        // Nothing is wished of a device on which the user works no more: this fails at once.
        const told = computers.want(deviceId, topics)
        wishes.add(caller.window, deviceId, topics)
        await told
      },
      async unsubscribe(caller, id, value) {
        assertTrustedAppRendererEvent(caller)
        const [deviceId, topics] = [requireDevice(id), requireTopics(value)]
        // What was asked for before is noted by then.
        await opening?.catch(() => {})
        wishes.remove(caller.window, deviceId, topics)
      },
      mirror: {
        getMessages: (_, deviceId, sessionId) =>
          mirror?.getMessages(requireDevice(deviceId), requireString(sessionId, 'sessionId', { maxLength: 200 })) ??
          null,
      },
    },
  })

  async function readDevices(): Promise<readonly DeviceEntry[]> {
    if (!line) return []
    const { isRefusedBy } = await connect()
    const listed = await listDevices(askDirectory, readSettings().disabledControlDeviceIds)
    return listed.map((device) => (isRefusedBy(device.deviceId) ? closed(device) : device))
  }

  /** Those that are there now and let this one ask. */
  const openComputers = async (): Promise<readonly DeviceEntry[]> =>
    (await readDevices()).filter((device) => {
      const { isSelf, online, remoteControlEnabled, controlEnabled } = device
      return online && remoteControlEnabled && controlEnabled && !isSelf && isComputer(device)
    })

  /** The relay tells all phones of the account, whomever this computer has shut out. */
  async function isHeardByShutOut(): Promise<boolean> {
    const { revokedControllers } = readSettings()
    if (!revokedControllers.length) return false
    const devices = await readDevices().catch(() => null) // it could be one
    return devices?.some((one) => revokedControllers.includes(one.deviceId) && !isComputer(one)) ?? true
  }

  return {
    /** Others work on this computer without any page that asks for them. */
    async begin(): Promise<void> {
      await connect()
    },
    /** Asks another computer in the name of this one's windows. */
    invoke,
    reach: async (deviceId: string) => (await connect()).computers.reach(deviceId),
    /** Calls the listener with each device that comes, changes or goes. */
    onPresence: (listener: (deviceId: string, isOnline: boolean) => void) => presenceListeners.add(listener),
    /** Calls the listener with each device that can be reached again. */
    onOnline: (listener: (deviceId: string) => void) =>
      presenceListeners.add((deviceId, isOnline) => isOnline && listener(deviceId)),
    /** The account's devices, this one as well. */
    devices: readDevices,
    /** Calls the listener with each device to which the way is cut, or stands again. */
    onRouteChange: (listener: (peer: PeerKey) => void) => routeListeners.add(listener),
    isReady: (peer: PeerKey): boolean => connection?.client.isLinkReady(peer) ?? false,
    /** Holds at once: they hear nothing more, and nothing of what they have asked for begins any more. */
    shutOutGuests: async (isMeant: (guest: GuestPeer) => boolean): Promise<void> =>
      connection?.host.shutOutGuests(isMeant),
    openComputers,
    /** Those that may work on this computer: others could do nothing about it. */
    async tellPhones(news: readonly SessionNews[]): Promise<void> {
      if (!readSettings().remoteControlEnabled) return
      const [{ client }, isOverheard] = await Promise.all([connect(), isHeardByShutOut()])
      // A session's title can be the beginning of what the user wrote.
      tellPhones(client, isOverheard ? news.map((one) => ({ ...one, title: BRAND_NAME })) : news)
    },
    iceServers: () => connection?.client.getIceServers() ?? [],
    /** Resolves when nothing more is written for the owner. */
    dispose(): Promise<void> | undefined {
      isOver = true
      stopServing()
      beginnings.dispose()
      connection?.dispose()
      return mirror?.dispose()
    },
  }
}

const closed = (device: DeviceEntry): DeviceEntry => ({ ...device, remoteControlEnabled: false })
/** That of somebody who has let this user into one thing is longer than others. */
const requireDevice = (value: unknown): string => requireString(value, 'deviceId', { maxLength: 500 }).trim()
const requireTopics = (value: unknown): readonly string[] =>
  parseTopics(value) ?? throwIpcError('INVALID_PARAMS', 'topics must be a list of topics')

const without = (list: readonly string[], one: string): readonly string[] => list.filter((other) => other !== one)
const added = (list: readonly string[], one: string): readonly string[] => [...without(list, one), one]
