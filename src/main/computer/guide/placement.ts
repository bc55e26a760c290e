import type { Rectangle } from '../../../shell/types'

const GUIDE = { width: 420, height: 460 }
const RIGHT_INSET = 48
const TOP_INSET = 24

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))

/** Over the right part of the system's settings, and a little beyond them. */
export function computeComputerPermissionGuideBounds(settings: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(GUIDE.width, area.width)
  const height = Math.min(GUIDE.height, area.height)
  const right = Math.min(RIGHT_INSET, width / 8)
  const top = Math.min(TOP_INSET, height / 5)
  const x = settings.x + settings.width - (width - right)
  const y = settings.y + settings.height / 2 - (height - top) / 2 - top
  return {
    x: Math.round(clamp(x, area.x, area.x + area.width - width)),
    y: Math.round(clamp(y, area.y, area.y + area.height - height)),
    width,
    height,
  }
}
