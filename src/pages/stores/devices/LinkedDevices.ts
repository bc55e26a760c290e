import type { HostBridge } from '@marnu/maker-shared/channels'
import {
  type DeviceEntry,
  type DeviceLinkState,
  isComputer,
  type SeenComputer,
} from '@marnu/maker-shared/deviceLink/devices'
import { isOfSomebodyElse, type JoinedSession } from '@marnu/maker-shared/deviceLink/sharedTasks'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { visibleText } from '@marnu/maker-shared/visibleText'
import { Store } from '../../ui/Store'

/** Another computer on which this one may work. */
export interface LinkedComputer {
  readonly deviceId: string
  readonly name: string
  readonly isOnline: boolean
  /** Nobody has said yet whether it is there. */
  readonly isUnsure?: boolean
}

export interface LinkedDevicesState {
  /** Undefined until the host has told it. */
  readonly link: DeviceLinkState | undefined
  /** All of the account, this computer and phones too. */
  readonly devices: readonly DeviceEntry[]
  /** By name. */
  readonly computers: readonly LinkedComputer[]
  /** Besides those, computers of others who have let the user into one session. */
  readonly withSessions: readonly LinkedComputer[]
}

const AGAIN_MS = 2_000
const SHORT_CUT_MS = 4_000
const LIST_AGAIN_MS = 15_000
const nothing: LinkedDevicesState = { link: undefined, devices: [], computers: [], withSessions: [] }

/** The account's devices. Whoever has none costs one question. */
export class LinkedDevices extends Store<LinkedDevicesState> {
  readonly #host: () => HostBridge['deviceLink']
  readonly #returns = new Map<string, Set<() => void>>()
  #question = 0
  /** A line that breaks off and stands again at once is no news. */
  #isLineUp = false
  #lineTimer: ReturnType<typeof setTimeout> | undefined
  #listTimer: ReturnType<typeof setTimeout> | undefined
  #warn: (text: string, failure: unknown) => void = () => {}
  /** What was last seen of them: it stands for them until the account's list is there. */
  #seen: readonly SeenComputer[] = []
  #isListed = false
  /** Nobody has to hear at each start that a computer is away, and then that it isn't. */
  #hasWaited = false
  #startTimer: ReturnType<typeof setTimeout> | undefined
  /** Undefined until the host has told them. */
  #ofOthers: readonly (LinkedComputer & Pick<JoinedSession, 'sessionId'>)[] | undefined

  constructor(host: () => HostBridge['deviceLink']) {
    super(nothing)
    this.#host = host
  }

  /** Keeps in step with the host until the answer is called. */
  start(warn: (text: string, failure: unknown) => void): () => void {
    const host = this.#host()
    this.#warn = warn
    let isOver = false
    const stops = [host.onStateChanged(this.take), host.onDevicesChanged(() => void this.#readDevices())]
    host.getState().then(
      ({ seen, ...link }) => {
        if (isOver) return
        this.#seen = seen
        if (this.getSnapshot().link) this.#showAnew()
        else this.take(link)
        // The line opens with the first question.
        if (link.hasAccount && link.linkStatus === 'stopped') void this.#readDevices()
      },
      (failure) => warn('whether other devices are linked is not known', failure),
    )
    this.#startTimer = setTimeout(() => {
      this.#hasWaited = true
      this.#showAnew()
    }, SHORT_CUT_MS)
    return () => {
      for (const stop of stops) stop()
      isOver = true
      this.#question++
      this.#seen = []
      this.#isListed = false
      this.#hasWaited = false
      this.#ofOthers = undefined
      clearTimeout(this.#startTimer)
      clearTimeout(this.#lineTimer)
      clearTimeout(this.#listTimer)
      this.replace(nothing)
    }
  }

  readonly take = (link: DeviceLinkState): void => {
    const { link: before, devices } = this.getSnapshot()
    clearTimeout(this.#lineTimer)
    this.#isLineUp = link.linkStatus === 'online' || (this.#isLineUp && link.linkStatus === 'connecting')
    if (link.linkStatus === 'connecting' && this.#isLineUp) this.#lineTimer = setTimeout(this.#loseLine, SHORT_CUT_MS)
    this.#show(link, devices)
    // Without a line nothing new is known of the others.
    if (link.linkStatus === 'online' && before?.linkStatus !== 'online') void this.#readDevices()
  }

  /** Those who have let the user into a session of theirs. */
  readonly takeJoined = (joined: readonly JoinedSession[]): void => {
    this.#ofOthers = joined.map(({ deviceId, sessionId, ownerName, title, isOnline }) => ({
      ...{ deviceId, sessionId, isOnline },
      name: visibleText(ownerName.trim()) || visibleText(title),
    }))
    this.#showAnew()
  }

  /** Somebody else's computer has just the session into which the user was let, whatever it tells. */
  readonly mayHave = (deviceId: string, sessionId: string): boolean =>
    !isOfSomebodyElse(deviceId) ||
    this.#ofOthers?.some((one) => one.deviceId === deviceId && one.sessionId === sessionId) === true

  readonly find = (deviceId: string | undefined): LinkedComputer | undefined =>
    this.getSnapshot().withSessions.find((computer) => computer.deviceId === deviceId)

  readonly isOnline = (deviceId: string): boolean => this.find(deviceId)?.isOnline === true

  /** It has shut this computer out, or the user works on it no more: nothing of it may be read. */
  readonly isClosed = (deviceId: string | undefined): boolean => {
    const { link, devices } = this.getSnapshot()
    if (isOfSomebodyElse(deviceId)) return this.#ofOthers !== undefined && !this.find(deviceId)
    const isListed = link?.linkStatus !== 'stopped' && devices.some((device) => device.deviceId === deviceId)
    return isListed && !this.find(deviceId)
  }

  /** The sessions that were last seen on a computer, for as long as it hasn't listed them. */
  readonly seenOn = (deviceId: string): readonly SessionRow[] =>
    this.#seen.find((computer) => computer.deviceId === deviceId)?.sessions ?? []

  /** Calls the listener each time that this device can be reached again. */
  readonly onReturn = (deviceId: string, listener: () => void): (() => void) => {
    const listeners = this.#returns.get(deviceId) ?? new Set()
    this.#returns.set(deviceId, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  /** Resolves when it may be there again, or when the wait is given up. */
  readonly untilBack = (deviceId: string, givenUp?: AbortSignal): Promise<void> =>
    new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer)
        stop()
        resolve()
      }
      const stop = this.onReturn(deviceId, end)
      // It has failed to answer although it seems to be there.
      const timer = this.isOnline(deviceId) ? setTimeout(end, AGAIN_MS) : undefined
      if (givenUp?.aborted) end()
      else givenUp?.addEventListener('abort', end, { once: true })
    })

  readonly #loseLine = (): void => {
    this.#isLineUp = false
    this.#showAnew()
  }

  async #readDevices(): Promise<void> {
    const question = ++this.#question
    try {
      const answer = await this.#host().listDevices()
      const devices = answer.devices.map((device) => ({ ...device, name: nameOf(device) }))
      const { link } = this.getSnapshot()
      if (question !== this.#question || !link) return
      this.#isListed = true
      this.#show(link, devices)
    } catch (failure) {
      this.#warn('the linked devices are not known', failure)
      // With the next line it is read anyway.
      if (question !== this.#question || this.getSnapshot().link?.linkStatus !== 'online') return
      clearTimeout(this.#listTimer)
      this.#listTimer = setTimeout(() => question === this.#question && void this.#readDevices(), LIST_AGAIN_MS)
    }
  }

  #showAnew(): void {
    const { link, devices } = this.getSnapshot()
    this.#show(link, devices)
  }

  #computers(link: DeviceLinkState | undefined, devices: readonly DeviceEntry[]): readonly LinkedComputer[] {
    if (link && this.#isListed) return link.linkStatus === 'stopped' ? [] : computersOf(link, devices, this.#isLineUp)
    return this.#seen.map(({ deviceId, name }) => ({ deviceId, name, isOnline: false }))
  }

  #show(link: DeviceLinkState | undefined, devices: readonly DeviceEntry[]): void {
    const { computers: before, withSessions } = this.getSnapshot()
    const isUnsure = !this.#hasWaited && !(this.#isListed && this.#isLineUp)
    const known = this.#computers(link, devices)
    const computers = isUnsure ? known.map((one) => (one.isOnline ? one : { ...one, isUnsure })) : known
    if (this.#isListed) this.#seen = this.#seen.filter(({ deviceId }) => known.some((one) => one.deviceId === deviceId))
    const isSame = JSON.stringify(computers) === JSON.stringify(before)
    const shown = isSame ? before : computers
    const all = this.#ofOthers?.length ? [...shown, ...this.#ofOthers] : shown
    const wereOnline = new Set(withSessions.filter(({ isOnline }) => isOnline).map(({ deviceId }) => deviceId))
    const areSame = JSON.stringify(all) === JSON.stringify(withSessions)
    this.replace({ link, devices, computers: shown, withSessions: areSame ? withSessions : all })
    for (const { deviceId, isOnline } of all) {
      if (!isOnline || wereOnline.has(deviceId)) continue
      for (const listener of [...(this.#returns.get(deviceId) ?? [])]) listener()
    }
  }
}

/** As the user or the device calls it, in characters that can be seen. */
const nameOf = ({ name, deviceId }: DeviceEntry) => visibleText(name.trim()) || deviceId

function computersOf(
  link: DeviceLinkState,
  devices: readonly DeviceEntry[],
  isLineUp: boolean,
): readonly LinkedComputer[] {
  const disabled = new Set(link.disabledControlDeviceIds)
  const others = devices.filter(
    ({ deviceId, isSelf, remoteControlEnabled, controlEnabled, ...device }) =>
      !isSelf && isComputer(device) && remoteControlEnabled && controlEnabled && !disabled.has(deviceId),
  )
  return others
    .map((device) => {
      const { deviceId, online } = device
      const isShared = others.some((other) => other !== device && other.name === device.name)
      const name = isShared ? `${device.name} (${deviceId.slice(0, 4)})` : device.name
      return { deviceId, name, isOnline: online && isLineUp }
    })
    .sort((a, b) => a.name.localeCompare(b.name) || (a.deviceId < b.deviceId ? -1 : 1))
}
