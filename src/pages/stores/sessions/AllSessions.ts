import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Store } from '../../ui/Store'
import type { Readable } from '../../ui/useStore'
import type { LinkedDevicesState } from '../devices/LinkedDevices'
import { newestFirst, type SessionListState, type SessionListStore } from './SessionListStore'

interface AllSessionsOptions {
  readonly own: SessionListStore
  /** With the rows that were last seen there: a list that asks nobody. */
  readonly listOf: (deviceId: string, seen?: readonly SessionRow[]) => SessionListStore
  readonly seenOn: (deviceId: string) => readonly SessionRow[]
  readonly computers: Readable<Pick<LinkedDevicesState, 'withSessions'>>
  /** Has a device tell of its sessions, and calls `read` when its list has to be read, again, too. */
  readonly follow: (deviceId: string, read: () => void) => () => void
  readonly deviceOf: (sessionId: string) => string | undefined
  /** False for a session that the device can't have. */
  readonly claim: (deviceId: string, sessionId: string) => boolean
}

const AGAIN_MS = 20_000

interface Other {
  list: SessionListStore | undefined
  /** That device hasn't answered yet, and the list says what was last seen there. */
  isSeen: boolean
  endList: () => void
  unfollow: (() => void) | undefined
  again: ReturnType<typeof setTimeout> | undefined
}

/** The sessions of this computer and of those that are linked with it, in one list. */
export class AllSessions extends Store<SessionListState> {
  readonly #options: AllSessionsOptions
  readonly #others = new Map<string, Other>()

  constructor(options: AllSessionsOptions) {
    super(options.own.getSnapshot())
    this.#options = options
  }

  start(): () => void {
    const { own, computers } = this.#options
    const stops = [own.subscribe(this.#join), own.start(), computers.subscribe(this.#look)]
    this.#look()
    return () => {
      for (const stop of stops) stop()
      for (const deviceId of [...this.#others.keys()]) this.#leave(deviceId)
      this.#join()
    }
  }

  readonly load = (): Promise<void> => this.#options.own.load()

  readonly rename: SessionListStore['rename'] = (sessionId, title) => this.#listWith(sessionId).rename(sessionId, title)

  readonly setPinned: SessionListStore['setPinned'] = (row, isPinned) => this.#listWith(row.id).setPinned(row, isPinned)

  readonly setStatus: SessionListStore['setStatus'] = (row, status) => this.#listWith(row.id).setStatus(row, status)

  #listWith(sessionId: string): SessionListStore {
    const { own, deviceOf } = this.#options
    return this.#others.get(deviceOf(sessionId) ?? '')?.list ?? own
  }

  readonly #look = (): void => {
    const { withSessions: computers } = this.#options.computers.getSnapshot()
    for (const { deviceId, isOnline } of computers) {
      const other = this.#others.get(deviceId) ?? this.#enter(deviceId)
      if (isOnline) other.unfollow ??= this.#options.follow(deviceId, () => void this.#read(deviceId, other))
      else if (!other.list) this.#showSeen(deviceId, other)
    }
    for (const deviceId of this.#others.keys()) {
      // What is known of one that is off stays to be seen.
      if (!computers.some((computer) => computer.deviceId === deviceId)) this.#leave(deviceId)
    }
  }

  #enter(deviceId: string): Other {
    const other: Other = { list: undefined, isSeen: false, endList() {}, unfollow: undefined, again: undefined }
    this.#others.set(deviceId, other)
    return other
  }

  #showSeen(deviceId: string, other: Other): void {
    const seen = this.#options.seenOn(deviceId)
    if (!seen.length) return
    const list = this.#options.listOf(deviceId, seen)
    this.#showList(other, list, list.start())
    other.isSeen = true
  }

  async #read(deviceId: string, other: Other): Promise<void> {
    clearTimeout(other.again)
    const next = this.#options.listOf(deviceId)
    const stop = next.start()
    const isFirst = other.list === undefined
    // The old one shows until the new one is whole.
    if (!isFirst) await next.load()
    const isGone = this.#others.get(deviceId) !== other
    const isMissing = next.getSnapshot().failure !== undefined
    if (isGone || isMissing) stop()
    if (isGone) return
    if (!isMissing) {
      this.#showList(other, next, stop)
      if (isFirst) await next.load()
    }
    // An answer can get lost although the computer is there.
    const isRestMissing = other.list === next && next.getSnapshot().failure !== undefined
    const isStillHere = this.#others.get(deviceId) === other
    if (isStillHere && ((isMissing && other.isSeen) || isRestMissing)) {
      other.again = setTimeout(() => void this.#read(deviceId, other), AGAIN_MS)
    }
  }

  #showList(other: Other, list: SessionListStore, stop: () => void): void {
    other.endList()
    const stopJoining = list.subscribe(this.#join)
    other.list = list
    other.isSeen = false
    other.endList = () => {
      stopJoining()
      stop()
    }
    this.#join()
  }

  #leave(deviceId: string): void {
    const other = this.#others.get(deviceId)
    this.#others.delete(deviceId)
    clearTimeout(other?.again)
    other?.unfollow?.()
    other?.endList()
    this.#join()
  }

  readonly #join = (): void => {
    const own = this.#options.own.getSnapshot()
    const others = [...this.#others].flatMap(([deviceId, { list }]) =>
      (list?.getSnapshot().rows ?? []).filter(({ id }) => this.#options.claim(deviceId, id)),
    )
    this.replace(others.length ? { ...own, rows: [...own.rows, ...others].sort(newestFirst) } : own)
  }
}
