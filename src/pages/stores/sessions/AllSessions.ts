import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { Store } from '../../ui/Store'
import type { Readable } from '../../ui/useStore'
import type { LinkedComputer } from '../devices/LinkedDevices'
import { newestFirst, type SessionListState, type SessionListStore } from './SessionListStore'

interface AllSessionsOptions {
  readonly own: SessionListStore
  readonly listOf: (deviceId: string) => SessionListStore
  readonly computers: Readable<{ readonly computers: readonly LinkedComputer[] }>
  /** Has a device tell of its sessions, and calls `read` when its list has to be read, again, too. */
  readonly follow: (deviceId: string, read: () => void) => () => void
  readonly deviceOf: (sessionId: string) => string | undefined
  /** False for a session that the device can't have. */
  readonly claim: (deviceId: string, sessionId: string) => boolean
}

const AGAIN_MS = 20_000

interface Other {
  list: SessionListStore | undefined
  readonly stops: (() => void)[]
}

class Rows extends Store<readonly SessionRow[]> {
  readonly set = (rows: readonly SessionRow[]): void => this.replace(rows)
}

/** The sessions of this computer and of those that are linked with it, in one list. */
export class AllSessions extends Store<SessionListState> {
  readonly #options: AllSessionsOptions
  readonly #others = new Map<string, Other>()
  /** Those of other computers. */
  readonly elsewhere = new Rows([])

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
    const { computers } = this.#options.computers.getSnapshot()
    for (const { deviceId, isOnline } of computers) if (isOnline && !this.#others.has(deviceId)) this.#enter(deviceId)
    for (const deviceId of this.#others.keys()) {
      // What is known of one that is off stays to be seen.
      if (!computers.some((computer) => computer.deviceId === deviceId)) this.#leave(deviceId)
    }
  }

  #enter(deviceId: string): void {
    const other: Other = { list: undefined, stops: [] }
    this.#others.set(deviceId, other)
    const read = async () => {
      const next = this.#options.listOf(deviceId)
      const stop = next.start()
      const isFirst = other.list === undefined
      // The old one shows until the new one is whole.
      if (!isFirst) await next.load()
      if (this.#others.get(deviceId) !== other || next.getSnapshot().failure !== undefined) return stop()
      for (const end of other.stops.splice(1)) end()
      other.list = next
      let timer: ReturnType<typeof setTimeout> | undefined
      other.stops.push(stop, next.subscribe(this.#join), () => clearTimeout(timer))
      this.#join()
      // An answer can get lost although the computer is there.
      const readRest = async () => {
        await next.load()
        const isMissing = other.list === next && next.getSnapshot().failure !== undefined
        if (isMissing && this.#others.get(deviceId) === other) timer = setTimeout(readRest, AGAIN_MS)
      }
      if (isFirst) await readRest()
    }
    other.stops.push(this.#options.follow(deviceId, () => void read()))
  }

  #leave(deviceId: string): void {
    const other = this.#others.get(deviceId)
    this.#others.delete(deviceId)
    for (const stop of other?.stops ?? []) stop()
    this.#join()
  }

  readonly #join = (): void => {
    const own = this.#options.own.getSnapshot()
    const others = [...this.#others].flatMap(([deviceId, { list }]) =>
      (list?.getSnapshot().rows ?? []).filter(({ id }) => this.#options.claim(deviceId, id)),
    )
    if (others.length || this.elsewhere.getSnapshot().length) this.elsewhere.set(others)
    this.replace(others.length ? { ...own, rows: [...own.rows, ...others].sort(newestFirst) } : own)
  }
}
