import { recordOf } from '../records'

/** How long somebody has spoken, and to whom. */
export interface VoiceUsage {
  readonly totalAudioMs: number
  readonly asrAudioMsByProvider: Readonly<Record<string, number>>
  readonly sessionCount: number
  readonly noSpeechSessionCount: number
  readonly failedSessionCount: number
  readonly lastRecordedAt: number
  /** What the user says an hour of speech costs there, in dollars. */
  readonly pricePerHour: Readonly<Record<string, number>>
}

export type DictationOutcome = 'success' | 'no_speech' | 'failed'

export const NO_VOICE_USAGE: VoiceUsage = {
  ...{ totalAudioMs: 0, asrAudioMsByProvider: {}, pricePerHour: {}, lastRecordedAt: 0 },
  ...{ sessionCount: 0, noSpeechSessionCount: 0, failedSessionCount: 0 },
}

const amount = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0)
const amounts = (value: unknown) =>
  Object.fromEntries(Object.entries(recordOf(value)).map(([name, one]) => [name, amount(one)]))

export function readVoiceUsage(value: unknown): VoiceUsage {
  const stored = recordOf(value)
  return {
    totalAudioMs: amount(stored.totalAudioMs),
    asrAudioMsByProvider: amounts(stored.asrAudioMsByProvider),
    sessionCount: amount(stored.sessionCount),
    noSpeechSessionCount: amount(stored.noSpeechSessionCount),
    failedSessionCount: amount(stored.failedSessionCount),
    lastRecordedAt: amount(stored.lastRecordedAt),
    pricePerHour: amounts(stored.pricePerHour),
  }
}

/** What the usage is after one more recording; the same where nothing was recorded. */
export function withDictation(usage: VoiceUsage, { provider, durationMs, outcome, at }: Dictation): VoiceUsage {
  if (!amount(durationMs)) return usage
  const { asrAudioMsByProvider: by } = usage
  return {
    ...usage,
    totalAudioMs: usage.totalAudioMs + durationMs,
    asrAudioMsByProvider: { ...by, [provider]: (by[provider] ?? 0) + durationMs },
    sessionCount: usage.sessionCount + 1,
    noSpeechSessionCount: usage.noSpeechSessionCount + Number(outcome === 'no_speech'),
    failedSessionCount: usage.failedSessionCount + Number(outcome === 'failed'),
    lastRecordedAt: at,
  }
}

export interface Dictation {
  readonly provider: string
  readonly durationMs: number
  readonly outcome: DictationOutcome
  readonly at: number
}

/** In dollars, as far as the prices are known. */
export const costOfVoice = ({ asrAudioMsByProvider, pricePerHour }: VoiceUsage): number =>
  Object.entries(asrAudioMsByProvider).reduce(
    (sum, [name, ms]) => sum + (ms / 3_600_000) * (pricePerHour[name] ?? 0),
    0,
  )
