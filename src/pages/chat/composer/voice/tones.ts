/** Times are in seconds, frequencies in Hz. */
interface Tone {
  readonly fromFrequency: number
  readonly toFrequency: number
  /**
   * This time, like the decay and the duration, counts from the start of the tone. The volume
   * steps need the order attack, decay, end: 0.01, 0.08, 0.16.
   */
  readonly rampAt: number
  readonly volume: number
  readonly bodyVolume: number
  readonly decayAt: number
  readonly duration: number
}

const shape = { rampAt: 0.07, volume: 0.09, bodyVolume: 0.04, decayAt: 0.08, duration: 0.16 }
/**
 * The same two pitches, rising when recording begins and falling when it ends.
 */
const TONES = {
  start: { ...shape, fromFrequency: 523, toFrequency: 784 },
  stop: { ...shape, fromFrequency: 784, toFrequency: 523 },
} satisfies Readonly<Record<string, Tone>>

const ATTACK_S = 0.01
/**
 * Not zero, because an exponential ramp can neither leave nor reach zero.
 */
const SILENT = 0.0001
const SLACK_MS = 200
/** Some outputs sleep, and some computers have none. */
const WAKE_MS = 1_000
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Resolves when it is over, in every case. */
export async function playTone(context: AudioContext, name: keyof typeof TONES): Promise<void> {
  const { fromFrequency, toFrequency, rampAt, volume, bodyVolume, decayAt, duration } = TONES[name]
  // A context that does not wake holds this up for a second at most.
  await Promise.race([context.resume(), pause(WAKE_MS)])
  // A small lead, so that the first values are not already in the past when they are set.
  const start = context.currentTime + 0.005
  const oscillator = new OscillatorNode(context, { frequency: fromFrequency })
  oscillator.frequency.setValueAtTime(fromFrequency, start)
  oscillator.frequency.exponentialRampToValueAtTime(toFrequency, start + rampAt)
  const gain = new GainNode(context, { gain: SILENT })
  gain.gain.setValueAtTime(SILENT, start)
  gain.gain.exponentialRampToValueAtTime(volume, start + ATTACK_S)
  gain.gain.exponentialRampToValueAtTime(bodyVolume, start + decayAt)
  gain.gain.exponentialRampToValueAtTime(SILENT, start + duration)
  oscillator.connect(gain).connect(context.destination)
  const ended = new Promise((resolve) => oscillator.addEventListener('ended', resolve))
  oscillator.start(start)
  oscillator.stop(start + duration)
  // In a context that stands still the end never comes, so the wait stops after 160 + 200 = 360
  // ms.
  await Promise.race([ended, pause(duration * 1000 + SLACK_MS)])
  // It is heard a moment after it was made.
  await pause((context.outputLatency || 0) * 1000)
  // The context belongs to the caller and stays open; only this tone is taken off it.
  gain.disconnect()
}
