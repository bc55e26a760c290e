import type { AppWindow, Rectangle } from '../../../shell/types'

// A session dragged out of the app's windows opens in a window of its own, where it was dropped.

/** Where the pointer holds the new window. */
const DROP_POINTER_OFFSET = { x: 120, y: 20 }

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
