/** Enough for every size in which it shows, and little to keep. */
const LARGEST_DECODED = 2048
const LARGEST_OUTPUT = 512

export interface Crop {
  readonly left: number
  readonly top: number
  readonly side: number
}

export interface RenderedAvatar {
  readonly blob: Blob
  readonly buffer: Uint8Array
  readonly mimeType: 'image/png' | 'image/jpeg'
}

/** The picture as one sees it, in the way it was held, and no larger than it has to be. */
export async function decodeAvatarImage(image: HTMLImageElement): Promise<ImageBitmap> {
  const { naturalWidth: width, naturalHeight: height } = image
  if (!width || !height) throw new Error('avatar image has no pixels')
  const scale = Math.min(1, LARGEST_DECODED / Math.max(width, height))
  return createImageBitmap(image, {
    imageOrientation: 'from-image',
    ...(scale < 1 && {
      resizeWidth: Math.max(1, Math.round(width * scale)),
      resizeHeight: Math.max(1, Math.round(height * scale)),
      resizeQuality: 'high',
    }),
  })
}

export async function renderAvatarCrop(bitmap: ImageBitmap, { left, top, side }: Crop): Promise<RenderedAvatar> {
  const canvas = document.createElement('canvas')
  const output = Math.max(1, Math.min(LARGEST_OUTPUT, Math.round(side)))
  canvas.width = output
  canvas.height = output
  const context = canvas.getContext('2d', { colorSpace: 'srgb' })
  if (!context) throw new Error('avatar canvas unavailable')
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, left, top, side, side, 0, 0, output, output)
  // JPEG is smaller, and has no transparency.
  const mimeType = isOpaque(context.getImageData(0, 0, output, output)) ? 'image/jpeg' : 'image/png'
  const blob = await new Promise<Blob>((resolve, reject) => {
    canvas.toBlob((made) => (made ? resolve(made) : reject(new Error('avatar canvas unavailable'))), mimeType, 0.92)
  })
  return { blob, buffer: new Uint8Array(await blob.arrayBuffer()), mimeType }
}

function isOpaque({ data }: ImageData): boolean {
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return false
  return true
}

/** The square around a point, moved to where it lies within the picture. */
export function cropAround(
  { width, height }: Pick<ImageBitmap, 'width' | 'height'>,
  { x, y, zoom }: { readonly x: number; readonly y: number; readonly zoom: number },
): Crop {
  const side = Math.min(width, height) / zoom
  const within = (center: number, length: number) => Math.min(Math.max(center - side / 2, 0), length - side)
  return { left: within(x, width), top: within(y, height), side }
}
