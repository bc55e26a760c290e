import { expect, test } from 'vitest'
import { liteLlmRealtimeUrl, validateVoiceInputCustomAsrConfig } from './services'

test.each([
  ['wss://speech.example/v1/realtime?Intent=transcription', undefined],
  ['ws://127.0.0.1:4000/v1/realtime', undefined],
  ['ws://[::1]/', undefined],
  ['ws://speech.example/', 'must use wss'],
  ['ws://127.0.0.1.example/', 'must use wss'],
  ['https://speech.example/', 'must use wss'],
  ['speech.example', 'must be a valid URL'],
  ['wss://me:secret@speech.example/', 'must not contain credentials'],
  ['wss://speech.example/?api_key=secret', 'unsupported query'],
  ['wss://speech.example/#', 'fragment'],
  [`wss://speech.example/${'a'.repeat(2048)}`, 'at most 2048'],
])('of %s it is said: %s', (websocketUrl, problem) => {
  const result = validateVoiceInputCustomAsrConfig({ protocol: 'qwen-realtime', websocketUrl, model: ' tones ' })
  if (problem) expect(result).toMatchObject({ ok: false, error: expect.stringContaining(problem) })
  else expect(result).toEqual({ ok: true, value: { protocol: 'qwen-realtime', websocketUrl, model: 'tones' } })
})

test.each(['', 'a\tb', 'a'.repeat(201)])('%j is no model', (model) => {
  const asr = { protocol: 'openai-realtime', websocketUrl: 'wss://speech.example/', model }
  expect(validateVoiceInputCustomAsrConfig(asr).ok).toBe(false)
})

test.each([
  ['https://litellm.example', 'wss://litellm.example/v1/realtime?intent=transcription'],
  ['http://127.0.0.1:4000/proxy/v1/', 'ws://127.0.0.1:4000/proxy/v1/realtime?intent=transcription'],
  ['wss://litellm.example/v1/realtime?model=whisper', 'wss://litellm.example/v1/realtime?model=whisper'],
  ['litellm', 'litellm'],
])('a proxy at %s takes speech at %s', (base, address) => {
  expect(liteLlmRealtimeUrl(base)).toBe(address)
})
