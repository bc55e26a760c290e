import { encode } from 'silk-wasm'
import { expect, test } from 'vitest'
import { decodeSilk, encodeWav } from './silk'

const MAX_PCM_BYTES = 20 * 1024 * 1024 - 44

test('a voice message becomes a file that players know', async () => {
  const second = new Int16Array(24_000).map((_, place) => 8000 * Math.sin(place / 10))
  const wav = Buffer.from(await decodeSilk((await encode(second, 24_000)).data, 24_000))
  expect(wav.toString('latin1', 0, 4) + wav.toString('latin1', 8, 16)).toBe('RIFFWAVEfmt ')
  expect([wav.readUInt32LE(4), wav.readUInt32LE(40)]).toEqual([wav.length - 8, wav.length - 44])
  expect([wav.readUInt32LE(24), wav.readUInt32LE(28)]).toEqual([24_000, 48_000])
  // As loud as it was recorded.
  const loudest = Math.max(...new Int16Array(wav.buffer, wav.byteOffset + 44))
  expect(loudest).toBeGreaterThan(6000)
  expect(loudest).toBeLessThan(10_000)
  await expect(decodeSilk(new Uint8Array(0), 24_000)).rejects.toThrow('SILK_DECODE_FAILED')
})

test('a clip can not fill the memory', () => {
  expect(encodeWav(new Uint8Array(MAX_PCM_BYTES), 24_000)).toHaveLength(20 * 1024 * 1024)
  expect(() => encodeWav(new Uint8Array(MAX_PCM_BYTES + 2), 24_000)).toThrow('SILK_OUTPUT_LIMIT_EXCEEDED')
  expect(() => encodeWav(new Uint8Array(3), 24_000)).toThrow('SILK_DECODE_FAILED')
})
