import type { Point, Rectangle, ScreenPlace } from '../../../shell/types'

interface Size {
  readonly width: number
  readonly height: number
}

/** Where the user has put it: how much of the free way lies to its left and above it. It holds on screens of all sizes. */
export interface SavedPlace {
  readonly ratioX: number
  readonly ratioY: number
}

const EDGE_PADDING = 12
const SNAP_DISTANCE = 24
/** In the middle, near the lower edge: nobody writes there. */
const DEFAULT_PLACE: SavedPlace = { ratioX: 0.5, ratioY: 0.92 }

/** The ways that it has on a screen. None where the screen is too small for it: then it stands in the middle. */
function waysOn({ workArea }: ScreenPlace, { width, height }: Size) {
  const way = (start: number, length: number, size: number) => {
    const free = length - size - 2 * EDGE_PADDING
    return free > 0
      ? { start: start + EDGE_PADDING, free }
      : { start: Math.round(start + (length - size) / 2), free: 0 }
  }
  return { x: way(workArea.x, workArea.width, width), y: way(workArea.y, workArea.height, height) }
}

export function openingPlace(screen: ScreenPlace, size: Size, saved: SavedPlace = DEFAULT_PLACE): Rectangle {
  const { x, y } = waysOn(screen, size)
  return {
    x: Math.round(x.start + x.free * saved.ratioX),
    y: Math.round(y.start + y.free * saved.ratioY),
    ...size,
  }
}

export function savedPlaceOf(screen: ScreenPlace, bounds: Rectangle): SavedPlace {
  const { x, y } = waysOn(screen, bounds)
  const ratio = (at: number, { start, free }: { start: number; free: number }) =>
    free ? Math.min(1, Math.max(0, (at - start) / free)) : 0.5
  return { ratioX: ratio(bounds.x, x), ratioY: ratio(bounds.y, y) }
}

/** It follows the pointer to there, stays on a screen, and is drawn into the middle when it comes near. */
export function draggedPlace(wanted: Rectangle, screens: readonly ScreenPlace[]): Rectangle {
  const screen = screenOf(screens, middleOf(wanted))
  if (!screen) return wanted
  const { x, y } = waysOn(screen, wanted)
  const within = (at: number, { start, free }: { start: number; free: number }) =>
    Math.min(start + free, Math.max(start, at))
  const middle = Math.round(x.start + x.free / 2)
  const left = within(wanted.x, x)
  return { ...wanted, x: Math.abs(left - middle) <= SNAP_DISTANCE ? middle : left, y: within(wanted.y, y) }
}

export const middleOf = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 })

/** The screen on which a point lies, or the nearest one. */
export function screenOf(screens: readonly ScreenPlace[], { x, y }: Point): ScreenPlace | undefined {
  const distance = ({ bounds }: ScreenPlace) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - bounds.x - bounds.width),
      Math.max(bounds.y - y, 0, y - bounds.y - bounds.height),
    )
  return screens.toSorted((one, other) => distance(one) - distance(other))[0]
}
