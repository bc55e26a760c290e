import { expect, test } from 'vitest'
import { createRemoteTranscription } from './fileTranscription'

const LIMIT = 25 * 1024 * 1024

function open(length: number, answer: Response) {
  const asked: { address: string; key: string | null; model: unknown; language: unknown; length: number }[] = []
  const removed: string[] = []
  const transcribe = createRemoteTranscription({
    async fetch(address, { headers, body } = {}) {
      const form = body as FormData
      const [model, language, file] = ['model', 'language', 'file'].map((name) => form.get(name))
      const key = new Headers(headers).get('authorization')
      asked.push({ address: String(address), key, model, language, length: (file as File).size })
      return answer
    },
    transcriber: () => ({ baseUrl: 'https://speech.test/v1', apiKey: 'the-key', model: 'tones' }),
    recordings: {
      // Keeps to the store's contract: exactly the limit is handed over, one byte more is null.
      download: async (_, most) => (length > most ? null : new Uint8Array(length)),
      remove: async (key) => void removed.push(key),
    },
    log: { warn: () => {} },
  })
  return { transcribe, asked, removed }
}

test('the recording of a phone becomes text, and is removed in every case', async () => {
  const good = open(LIMIT, Response.json({ text: 'one two' }))
  expect(await good.transcribe({ ossKey: 'voice/1', sourceLanguage: 'en-US' })).toEqual({
    ...{ text: 'one two', provider: 'litellm-batch', model: 'tones', audioBytes: LIMIT },
  })
  expect(good.asked).toEqual([
    {
      address: 'https://speech.test/v1/audio/transcriptions',
      ...{ key: 'Bearer the-key', model: 'tones', language: 'en', length: LIMIT },
    },
  ])
  const long = open(LIMIT + 1, Response.json({ text: '' }))
  await expect(long.transcribe({ ossKey: 'voice/2' })).rejects.toThrow('语音录音超过上限 25MB')
  // The pattern is anchored at its end, so the message has to close with the status and nothing of
  // the service's answer can follow it.
  const refused = open(10, Response.json({ error: 'one two' }, { status: 400 }))
  await expect(refused.transcribe({ ossKey: 'voice/3' })).rejects.toThrow(/HTTP 400\)$/)
  expect([good.removed, long.removed, refused.removed]).toEqual([['voice/1'], ['voice/2'], ['voice/3']])
  // A missing key is refused before the download, so there is nothing to remove.
  await expect(good.transcribe({})).rejects.toThrow('voice:transcribe 缺少 ossKey')
})
