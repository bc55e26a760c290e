/** The part of the image library that is used here. */
interface Pipeline {
  autoOrient(): Pipeline
  resize(options: {
    width: number
    height: number
    fit: 'contain'
    background: { r: number; g: number; b: number; alpha: number }
  }): Pipeline
  png(options: { compressionLevel: number }): Pipeline
  toBuffer(): Promise<Uint8Array>
}
type OpenImage = (data: Uint8Array, options: { limitInputPixels: number }) => Pipeline

const LIBRARY = 'sharp'
/** A small file can hold a picture that fills the memory. */
const MAX_PIXELS = 100_000_000
const EDGE = 256
const CLEAR = { r: 0, g: 0, b: 0, alpha: 0 }

/** The whole picture as a small square PNG, with a clear ground where it is none. */
export async function makeSquareIcon(picture: Uint8Array): Promise<Uint8Array> {
  const { default: open }: { default: OpenImage } = await import(LIBRARY)
  const whole = open(picture, { limitInputPixels: MAX_PIXELS }).autoOrient()
  const small = whole.resize({ width: EDGE, height: EDGE, fit: 'contain', background: CLEAR })
  return small.png({ compressionLevel: 9 }).toBuffer()
}
