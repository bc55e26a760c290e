import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { isRecord, type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'

const MAX_WINDOWS = 200

/** What a session has seen of a window since the agent has last looked at it. */
export interface WindowSnapshot {
  /** By the number that the driver gives each look. The driver knows only the last one. */
  readonly looks: Map<string, readonly JsonRecord[]>
  readonly title: string | undefined
  readonly appName: string | undefined
}

/** By them it is known what an agent is about to touch. */
export class WindowSnapshots {
  readonly #snapshots = new BoundedMap<string, WindowSnapshot>(MAX_WINDOWS)

  record(sessionId: string, pid: number, windowId: number, state: JsonRecord): WindowSnapshot {
    const snapshot = { looks: new Map(), title: textOf(state.window_title), appName: textOf(state.app_name) }
    this.#snapshots.set(keyOf(sessionId, pid, windowId), snapshot)
    return snapshot
  }

  /** A look that names the same things anew. */
  registerAlias({ looks }: WindowSnapshot, driverSnapshotId: string): void {
    looks.delete(driverSnapshotId)
    looks.set(driverSnapshotId, [])
  }

  /** What the latest look has named. */
  recordElements({ looks }: WindowSnapshot, elements: unknown): void {
    const latest = [...looks.keys()].at(-1)
    if (latest !== undefined && Array.isArray(elements)) looks.set(latest, elements.filter(isRecord))
  }

  invalidate(sessionId: string, pid: number, windowId: number): void {
    this.#snapshots.delete(keyOf(sessionId, pid, windowId))
  }

  find(sessionId: string, pid: unknown, windowId: unknown): WindowSnapshot | undefined {
    return this.#snapshots.get(keyOf(sessionId, Number(pid), Number(windowId)))
  }

  forget(sessionId: string): void {
    for (const key of this.#snapshots.keys()) if (key.startsWith(`${sessionId} `)) this.#snapshots.delete(key)
  }
}

const keyOf = (sessionId: string, pid: number, windowId: number) => `${sessionId} ${pid} ${windowId}`

/**
 * What a token names, under its latest name. Where a look of ours has come after the agent's, the same thing has another
 * token; a thing that has changed its place has none.
 */
export function elementOf(snapshot: WindowSnapshot | undefined, token: unknown): JsonRecord | undefined {
  const [look = '', row] = typeof token === 'string' ? token.split(':') : []
  const known = snapshot?.looks.get(look)?.find(({ element_index }) => String(element_index) === row)
  const latest = known && [...(snapshot?.looks.values() ?? [])].at(-1)
  return latest?.find((one) => one.element_index === known?.element_index && isSamePlace(one, known))
}

function isSamePlace(one: JsonRecord, other: JsonRecord | undefined): boolean {
  const [a, b] = [recordOf(one.frame), recordOf(other?.frame)]
  return one.role === other?.role && a.x === b.x && a.y === b.y
}
