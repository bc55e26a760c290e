import { decode } from 'silk-wasm'

/** Far longer than a voice message gets. */
const MAX_WAV_BYTES = 20 * 1024 * 1024
const HEADER_BYTES = 44

/** The samples of a voice message as a WAV file. */
export async function decodeSilk(clip: Uint8Array, sampleRate: number): Promise<Uint8Array<ArrayBuffer>> {
  const decoded = await decode(clip, sampleRate).catch(() => undefined) // its words help nobody
  if (!decoded?.duration) throw new Error('SILK_DECODE_FAILED')
  return encodeWav(decoded.data, sampleRate)
}

/** `pcm` holds one channel of 16 bits. */
export function encodeWav(pcm: Uint8Array, sampleRate: number): Uint8Array<ArrayBuffer> {
  if (!pcm.length || pcm.length % 2) throw new Error('SILK_DECODE_FAILED')
  if (pcm.length > MAX_WAV_BYTES - HEADER_BYTES) throw new Error('SILK_OUTPUT_LIMIT_EXCEEDED')
  const wav = new Uint8Array(HEADER_BYTES + pcm.length)
  const head = Buffer.from(wav.buffer)
  head.write('RIFF', 0)
  head.writeUInt32LE(36 + pcm.length, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(sampleRate, 24)
  head.writeUInt32LE(sampleRate * 2, 28)
  head.writeUInt16LE(2, 32)
  head.writeUInt16LE(16, 34)
  head.write('data', 36)
  head.writeUInt32LE(pcm.length, 40)
  wav.set(pcm, HEADER_BYTES)
  return wav
}
