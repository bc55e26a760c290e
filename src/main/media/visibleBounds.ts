import type { VisibleBounds } from '@marnu/maker-shared/themeBrand'

/** The part of the image library that is used here. */
interface Pipeline {
  ensureAlpha(): Pipeline
  extractChannel(channel: 'alpha'): Pipeline
  raw(): Pipeline
  toBuffer(options: { resolveWithObject: true }): Promise<{
    readonly data: Uint8Array
    readonly info: { readonly width: number; readonly height: number }
  }>
}
type OpenImage = (data: Uint8Array, options: { limitInputPixels: number }) => Pipeline

const LIBRARY = 'sharp'
/** Each of them is looked at. */
const MAX_PIXELS = 16_000_000
/** What is fainter, of 255, nobody sees. */
const LEAST_ALPHA = 8

/** The smallest rectangle that holds all that can be seen; nothing when that is the whole picture, or when nothing can. */
export async function findVisibleBounds(picture: Uint8Array): Promise<VisibleBounds | undefined> {
  const { default: open }: { default: OpenImage } = await import(LIBRARY)
  const alpha = open(picture, { limitInputPixels: MAX_PIXELS }).ensureAlpha().extractChannel('alpha').raw()
  const { data, info } = await alpha.toBuffer({ resolveWithObject: true })
  const { width: sourceWidth, height: sourceHeight } = info
  let [left, top, right, bottom] = [sourceWidth, sourceHeight, -1, -1]
  for (let y = 0, index = 0; y < sourceHeight; y++) {
    for (let x = 0; x < sourceWidth; x++, index++) {
      if ((data[index] ?? 0) <= LEAST_ALPHA) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  const [width, height] = [right - left + 1, bottom - top + 1]
  if (right < 0 || (width === sourceWidth && height === sourceHeight)) return undefined
  return { x: left, y: top, width, height, sourceWidth, sourceHeight }
}
