/*
 * Checks the cutter's joins between blocks and pieces, and its limits for loud samples, by reading
 * the bytes back as 16-bit numbers.
 */
import { expect, test } from 'vitest'
import { type PcmChunk, PcmCutter } from './pcmCutter'

test('sound in blocks becomes pieces without a gap or a doubled sample', () => {
  const cutter = new PcmCutter(44_100, () => 5)
  // A ramp shows each sample that is missing or out of place.
  const total = 44_032
  const chunks: PcmChunk[] = []
  for (let start = 0; start < total; start += 128) {
    chunks.push(...cutter.take(Float32Array.from({ length: 128 }, (_, index) => (start + index) / total)))
  }
  const last = cutter.flush()
  if (last) chunks.push(last)
  // Lengths are in bytes, two for each sample: 160 samples first, then 640.
  expect(chunks.slice(0, 3).map(({ pcm16k }) => pcm16k.length)).toEqual([320, 1280, 1280])
  const samples = chunks.flatMap(({ pcm16k }) => [...new Int16Array(pcm16k.buffer)])
  expect(samples.length).toBe(Math.floor((total - 2) / (44_100 / 16_000)) + 1)
  // Each output sample rises by about 2.05, so one lost or doubled sample shifts the rest beyond
  // what dropped fractions explain.
  const step = (32_767 / total) * (44_100 / 16_000)
  expect(samples.every((sample, index) => Math.abs(sample - index * step) <= 1.5)).toBe(true)
})

test('sound that is too loud is cut off and not turned over', () => {
  const cutter = new PcmCutter(16_000, () => 5)
  cutter.take(Float32Array.from([1, 1.5, -1, -1.5, 0]))
  const samples = cutter.flush()?.pcm16k.buffer ?? new ArrayBuffer(0)
  // Five samples give four: the last waits for a right neighbour to interpolate with.
  expect([...new Int16Array(samples)]).toEqual([32767, 32767, -32768, -32768])
})
