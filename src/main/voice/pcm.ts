const BYTES_PER_SAMPLE = 2

const samplesOf = (pcm: Uint8Array) =>
  new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength - (pcm.byteLength % BYTES_PER_SAMPLE))

/** The same sound at another rate, interpolated between its samples. */
export function resamplePcm16(pcm: Uint8Array, fromRate: number, toRate: number): Uint8Array {
  if (fromRate === toRate) return pcm
  const samples = samplesOf(pcm)
  const count = samples.byteLength / BYTES_PER_SAMPLE
  if (!count || !(fromRate > 0) || !(toRate > 0)) return new Uint8Array(0)
  const at = (index: number) => samples.getInt16(Math.min(index, count - 1) * BYTES_PER_SAMPLE, true)
  const result = new Uint8Array(Math.max(1, Math.round((count * toRate) / fromRate)) * BYTES_PER_SAMPLE)
  const written = new DataView(result.buffer)
  for (let index = 0; index * BYTES_PER_SAMPLE < result.length; index++) {
    const place = (index * fromRate) / toRate
    const left = Math.floor(place)
    const value = at(left) + (at(left + 1) - at(left)) * (place - left)
    written.setInt16(index * BYTES_PER_SAMPLE, Math.round(value), true)
  }
  return result
}

/** Nothing that is more silent counts as speech, wherever it is. */
const FAINTEST = 150
const ABOVE_NOISE = 3
/** By how much the noise of a place seems to grow with each piece, until a pause corrects it. */
const NOISE_GROWTH = 1.004
const LEAST_NOISE = 10

/** Tells speech from the noise of the place, by how loud it is. */
export function createEar(): (pcm: Uint8Array) => boolean {
  let noise = FAINTEST
  return (pcm) => {
    const samples = samplesOf(pcm)
    let sum = 0
    for (let place = 0; place < samples.byteLength; place += BYTES_PER_SAMPLE) sum += samples.getInt16(place, true) ** 2
    const loudness = Math.sqrt(sum / Math.max(1, samples.byteLength / BYTES_PER_SAMPLE))
    noise = Math.max(LEAST_NOISE, Math.min(loudness, noise * NOISE_GROWTH))
    return loudness > Math.max(FAINTEST, noise * ABOVE_NOISE)
  }
}
