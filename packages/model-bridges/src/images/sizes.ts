/**
 * Tells the type and the size of an image from its first bytes, without decoding it. The type is
 * settled by magic numbers, and imageDimensions uses it to pick the reader for that format. PNG,
 * GIF and WebP keep the size at fixed offsets, while a JPEG has to be walked segment by segment.
 * Data that is cut short or malformed where a reader looks gives undefined instead of a read past
 * the end.
 */
export interface ImageSize {
  readonly width: number
  readonly height: number
}

/** How a file begins, in hexadecimal. */
const MAGIC: readonly (readonly [mediaType: string, start: RegExp])[] = [
  ['image/png', /^89504e470d0a1a0a/],
  ['image/jpeg', /^ffd8ff/],
  ['image/gif', /^474946383[79]61/],
  ['image/webp', /^52494646.{8}57454250/],
]

/** What the bytes really are, of the kinds that models take. */
export function imageMediaType(data: Buffer): string | undefined {
  // Twelve bytes, or 24 hex digits, reach just to the end of WEBP, the longest pattern.
  const start = data.toString('hex', 0, 12)
  return MAGIC.find(([, pattern]) => pattern.test(start))?.[0]
}

/** From the header alone; nothing when it says none. */
export function imageDimensions(data: Buffer): ImageSize | undefined {
  switch (imageMediaType(data)) {
    case 'image/png':
      return data.length >= 24 ? { width: data.readUInt32BE(16), height: data.readUInt32BE(20) } : undefined
    case 'image/gif':
      return data.length >= 10 ? { width: data.readUInt16LE(6), height: data.readUInt16LE(8) } : undefined
    case 'image/jpeg':
      return jpegDimensions(data)
    case 'image/webp':
      return webpDimensions(data)
    default:
      return undefined
  }
}

/**
 * Walks from marker to marker until a frame header gives the size. A scan or the end of the image
 * before that means there is none to be found.
 */
function jpegDimensions(data: Buffer): ImageSize | undefined {
  if (data.length < 2 || data.readUInt16BE(0) !== 0xffd8) return undefined
  let at = 2
  while (at + 4 <= data.length) {
    const marker = data.readUInt8(at + 1)
    // Moves by one byte over fill bytes, and over stray ones until the next ff.
    if (data.readUInt8(at) !== 0xff || marker === 0xff) at += 1
    else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) at += 2
    else if (marker === 0xd9 || marker === 0xda) return undefined
    else if (marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc) {
      if (at + 9 > data.length) return undefined
      return { height: data.readUInt16BE(at + 5), width: data.readUInt16BE(at + 7) }
    } else {
      // The length counts its own two bytes but not the marker. With a length of 4 at offset 2,
      // the next marker is at 2 + 2 + 4 = 8. Below 2 it can't be valid.
      const length = data.readUInt16BE(at + 2)
      if (length < 2) return undefined
      at += 2 + length
    }
  }
  return undefined
}

function webpDimensions(data: Buffer): ImageSize | undefined {
  // 30 bytes cover the furthest read below, so the cases need no checks of their own.
  if (data.length < 30 || data.toString('latin1', 0, 4) !== 'RIFF' || data.toString('latin1', 8, 12) !== 'WEBP') {
    return undefined
  }
  switch (data.toString('latin1', 12, 16)) {
    case 'VP8X':
      // Stored as one less than the real size, in three bytes each: 02 01 00 is 0x102 and means
      // 0x103.
      return { width: data.readUIntLE(24, 3) + 1, height: data.readUIntLE(27, 3) + 1 }
    case 'VP8 ':
      if (data.readUIntBE(23, 3) !== 0x9d012a) return undefined
      // The upper two bits hold a scaling hint, not a part of the size.
      return { width: data.readUInt16LE(26) & 0x3fff, height: data.readUInt16LE(28) & 0x3fff }
    case 'VP8L': {
      if (data.readUInt8(20) !== 0x2f) return undefined
      const bits = data.readUInt32LE(21)
      // Two fields of 14 bits, both one less than the size: 0x4001 gives 1 and 1, so 2 by 2.
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    default:
      return undefined
  }
}
