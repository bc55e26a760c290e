import type { AppWindow, Rectangle } from '../../../shell/types'

// A session dragged out of the app's windows opens in a window of its own, where it was dropped.

/** Where the pointer holds the new window. */
const DROP_POINTER_OFFSET = { x: 120, y: 20 }
const RESULT_LIFETIME_MS = 5000

export interface Point {
  readonly x: number
  readonly y: number
}

/** The place of a new window under the pointer, whole within the work area. */
export function resolveWindowBoundsNearPoint(
  point: Point,
  size: { readonly width: number; readonly height: number },
  workArea: Rectangle,
): Rectangle {
  const width = Math.min(Math.max(Math.round(size.width), 1), workArea.width)
  const height = Math.min(Math.max(Math.round(size.height), 1), workArea.height)
  const within = (wanted: number, start: number, room: number) => Math.max(Math.min(wanted, start + room), start)
  return {
    x: within(Math.round(point.x - DROP_POINTER_OFFSET.x), workArea.x, workArea.width - width),
    y: within(Math.round(point.y - DROP_POINTER_OFFSET.y), workArea.y, workArea.height - height),
    width,
    height,
  }
}

/** True when the point lies in none of the app's windows that can be seen. */
export function isOutsideAppWindows(point: Point, windows: readonly AppWindow[]): boolean {
  return !windows.some((window) => {
    const bounds = window.isMinimized() ? null : window.bounds()
    if (!bounds) return false
    const { x, y, width, height } = bounds
    return point.x >= x && point.x < x + width && point.y >= y && point.y < y + height
  })
}

interface DragIntent {
  readonly owner: object
  readonly sessionId: string
  readonly deviceId: string | undefined
}

interface DragResult<Opened> extends Omit<DragIntent, 'owner'> {
  readonly opened: Opened
  readonly expiresAt: number
}

/** A native helper sees the release outside the window before the page does: the session still opens only once. */
export class SessionDragNativeOpenCoordinator<Opened> {
  readonly #intents = new Map<string, DragIntent>()
  /** By the page that started the drag, which takes its result along when it goes. */
  readonly #results = new WeakMap<object, DragResult<Opened>>()

  constructor(
    private readonly now: () => number = Date.now,
    private readonly resultLifetimeMs = RESULT_LIFETIME_MS,
  ) {}

  begin(dragId: string, owner: object, sessionId: string, deviceId?: string): void {
    this.#results.delete(owner)
    this.#intents.set(dragId, { owner, sessionId, deviceId })
  }

  stop(dragId: string): void {
    this.#intents.delete(dragId)
  }

  handleNativeRelease(dragId: string, cleanUp: () => void, open: (intent: DragIntent) => Opened): Opened | undefined {
    const intent = this.#intents.get(dragId)
    if (!intent) return undefined
    this.#intents.delete(dragId)
    cleanUp()
    const opened = open(intent)
    const { owner, sessionId, deviceId } = intent
    this.#results.set(owner, { sessionId, deviceId, opened, expiresAt: this.now() + this.resultLifetimeMs })
    return opened
  }

  /** What the release opened, told once, and only for the session that was dragged. */
  consumeNativeResult(owner: object, sessionId: string, deviceId?: string): Opened | undefined {
    const result = this.#results.get(owner)
    this.#results.delete(owner)
    if (!result || result.expiresAt < this.now()) return undefined
    return result.sessionId === sessionId && result.deviceId === deviceId ? result.opened : undefined
  }
}
