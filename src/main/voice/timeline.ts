import { steadyNow } from '../foundation/clock'

const EVENTS = [
  'first_audio_chunk',
  'asr_connected',
  'first_partial',
  'stable_received',
  'asr_stall_warning',
  'submitted',
] as const
type VoiceTimelineEvent = (typeof EVENTS)[number]

/** When things happened first in a run. */
export class VoiceTimeline {
  readonly #startedAt = steadyNow()
  readonly #elapsedMs = new Map<VoiceTimelineEvent, number>()

  /** False when it has happened before. */
  record(event: VoiceTimelineEvent): boolean {
    if (this.#elapsedMs.has(event)) return false
    this.#elapsedMs.set(event, steadyNow() - this.#startedAt)
    return true
  }

  elapsedMs(event: VoiceTimelineEvent): number | undefined {
    return this.#elapsedMs.get(event)
  }
}

/** How long a run took to get where, in milliseconds since its start. */
export function summarizeVoiceLatency(timeline: VoiceTimeline) {
  return {
    firstAudioChunkMs: timeline.elapsedMs('first_audio_chunk'),
    asrConnectedMs: timeline.elapsedMs('asr_connected'),
    firstPartialMs: timeline.elapsedMs('first_partial'),
    stableReceivedMs: timeline.elapsedMs('stable_received'),
    submittedMs: timeline.elapsedMs('submitted'),
  }
}
