/**
 * What the bytes are, of the kinds that the store takes; null for all else. A name or a claimed type alone proves
 * nothing.
 */
export function sniffMediaMime(bytes: Uint8Array, declaredType = ''): string | null {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const begins = (text: string, offset = 0) => data.toString('latin1', offset, offset + text.length) === text
  if (begins('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (begins('\xff\xd8\xff')) return 'image/jpeg'
  if (begins('GIF87a') || begins('GIF89a')) return 'image/gif'
  if (begins('RIFF') && begins('WEBP', 8)) return 'image/webp'
  if (looksLikeWav(data, begins)) return 'audio/wav'
  if (begins('OggS')) return 'audio/ogg'
  if (begins('ID3') || isMpegAudioFrame(data)) return 'audio/mpeg'
  const boxed = sniffIsoBmffMime(data, begins)
  if (boxed) return boxed
  if (declaredType === 'video/quicktime' && looksLikeDeclaredQuickTime(data)) return declaredType
  if (begins('\x1a\x45\xdf\xa3')) return 'video/webm'
  if (begins('glTF')) return 'model/gltf-binary'
  return null
}

type Begins = (text: string, offset?: number) => boolean

/** The chunk that says how the sound is coded must be there and sound; others may come before it. */
function looksLikeWav(data: Buffer, begins: Begins): boolean {
  if (data.length < 20 || !begins('RIFF') || !begins('WAVE', 8)) return false
  const size = data.readUInt32LE(4)
  if (size < 12 || size % 2) return false
  const end = Math.min(data.length, size + 8)
  for (let at = 12; at + 8 <= end; ) {
    const length = data.readUInt32LE(at + 4)
    if (begins('fmt ', at)) return length >= 16 && length <= 40
    at += 8 + length + (length % 2)
  }
  return false
}

/** Eleven set bits, then a version, a layer, a bit rate and a sample rate that exist. */
function isMpegAudioFrame(data: Buffer): boolean {
  if (data.length < 4) return false
  const head = data.readUInt32BE(0)
  const [version, layer, bitRate, sampleRate] = [
    (head >>> 19) & 3,
    (head >>> 17) & 3,
    (head >>> 12) & 15,
    (head >>> 10) & 3,
  ]
  return head >>> 21 === 0x7ff && version !== 1 && layer !== 0 && bitRate !== 0 && bitRate !== 15 && sampleRate !== 3
}

const AUDIO_BRANDS = ['M4A ', 'M4B ', 'M4P ', 'F4A ', 'F4B ']
const VIDEO_BRANDS = /^(?:3gp[4-9]|avc1|av01|dash|iso[2-689]|isom|M4V |mmp4|MP4 |mp4[12]|MSNV)$/

/** MP4 and its relatives say in their first box with which readers they are compatible. */
function sniffIsoBmffMime(data: Buffer, begins: Begins): string | null {
  if (data.length < 16 || !begins('ftyp', 4)) return null
  const size = data.readUInt32BE(0)
  if (size < 16 || size > data.length || size % 4) return null
  const brands = [data.toString('latin1', 8, 12)]
  for (let at = 16; at < size; at += 4) brands.push(data.toString('latin1', at, at + 4))
  if (brands.includes('qt  ')) return 'video/quicktime'
  if (brands.some((brand) => AUDIO_BRANDS.includes(brand))) return 'audio/mp4'
  return brands.some((brand) => VIDEO_BRANDS.test(brand)) ? 'video/mp4' : null
}

/** Older files begin without that box, with an atom that others could begin with, too. */
function looksLikeDeclaredQuickTime(data: Buffer): boolean {
  if (data.length < 8 || !['moov', 'mdat', 'free', 'skip', 'wide'].includes(data.toString('latin1', 4, 8))) return false
  const size = data.readUInt32BE(0)
  if (size === 1) return data.length >= 16 && (data.readUInt32BE(8) > 0 || data.readUInt32BE(12) >= 16)
  return size === 0 || size >= 8
}
