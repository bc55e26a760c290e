import { isRecord } from '../records'
import { isPng } from './clipboard'

/** The pointer of a screen, which its picture doesn't show. */
export interface RemoteDesktopCursor {
  readonly visible: boolean
  /** Parts of the shown screen. */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** The point of the picture that points. */
  readonly hotX: number
  readonly hotY: number
  /** Base64. */
  readonly png: string
}

export const MAX_CURSOR_SIDE = 256
export const MAX_CURSOR_CHARS = 65_536

export function isRemoteDesktopCursor(value: unknown): value is RemoteDesktopCursor {
  if (!isRecord(value)) return false
  const { visible, x, y, width, height, hotX, hotY, png } = value
  const isWithin = (number: unknown, most: unknown): number is number =>
    typeof number === 'number' && number >= 0 && number <= Number(most)
  const isSide = (side: unknown) => isWithin(side, MAX_CURSOR_SIDE) && side > 0
  return (
    typeof visible === 'boolean' &&
    [x, y].every((part) => isWithin(part, 1)) &&
    [width, height].every(isSide) &&
    isWithin(hotX, width) &&
    isWithin(hotY, height) &&
    typeof png === 'string' &&
    png.length <= MAX_CURSOR_CHARS &&
    isPng(png)
  )
}
