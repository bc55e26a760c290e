import { expect, test } from 'vitest'
import { costOfVoice, type Dictation, NO_VOICE_USAGE, readVoiceUsage, type VoiceUsage, withDictation } from './usage'

test('counts by service, costs what has a price, and a damaged file costs nothing else', () => {
  const hour = 3_600_000
  const priced: VoiceUsage = { ...NO_VOICE_USAGE, pricePerHour: { openai: 0.4 } }
  const said: readonly Dictation[] = [
    { provider: 'openai', durationMs: hour / 2, outcome: 'success', at: 1 },
    { provider: 'openai', durationMs: hour, outcome: 'no_speech', at: 2 },
    { provider: 'elevenlabs', durationMs: hour, outcome: 'failed', at: 3 },
    { provider: 'openai', durationMs: Number.NaN, outcome: 'success', at: 4 },
    { provider: 'openai', durationMs: 0, outcome: 'success', at: 5 },
  ]
  const usage = said.reduce(withDictation, priced)
  expect(usage).toMatchObject({ sessionCount: 3, noSpeechSessionCount: 1, failedSessionCount: 1, lastRecordedAt: 3 })
  expect(costOfVoice(usage)).toBeCloseTo(0.6)
  expect(readVoiceUsage({ ...usage, totalAudioMs: -1, asrAudioMsByProvider: 'x' })).toEqual({
    ...usage,
    ...{ totalAudioMs: 0, asrAudioMsByProvider: {} },
  })
})
