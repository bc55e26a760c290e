/*
 * Runs the provider over local sockets against a speech server that can cut, refuse or fail a line
 * on demand. Words are spoken as tones and appended in small chunks, much faster than real time.
 * Events that carry text carry the whole text so far, so the last of them is the result to
 * compare, and the runs of the server show which words went out on which line.
 */
import net from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { AsrEvent } from '@marnu/maker-shared/voice/recognition'
import { afterEach, expect, test } from 'vitest'
import { RealtimeAsrWebSocketProvider } from './realtimeProvider'
import { findService } from './services'
import { type SpeechServer, speechServer } from './testing/speechServer'
import { speakTones, TONE_WORDS } from './testing/tones'

const open: SpeechServer[] = []
// Emptying the list while closing keeps a server from being closed again after the next test.
afterEach(async () => {
  await Promise.all(open.splice(0).map((server) => server.close()))
})

/** A provider whose line, wherever it is to lead, leads to the stand-in. */
async function listenTo(service: 'elevenlabs' | 'openai') {
  const server = await speechServer()
  open.push(server)
  const protocol = findService({ service, customAsr: null })?.speak('the-key', 'en-GB')
  if (!protocol) throw new Error('there is no such service')
  const asr = new RealtimeAsrWebSocketProvider({
    protocol,
    network: { connect: async () => net.connect(server.port, '127.0.0.1') },
    log: { info: () => {} },
  })
  const events: AsrEvent[] = []
  asr.onEvent((event) => events.push(event))
  const texts = () => events.flatMap((event) => ('text' in event ? [event.text] : []))
  return { server, asr, events, texts }
}

async function say(asr: RealtimeAsrWebSocketProvider, words: readonly string[], everyMs = 1) {
  const sound = speakTones(words)
  // 1,280 bytes are 640 samples of 16 bits, which are passed as 40 ms.
  for (let at = 0; at < sound.length; at += 1280) {
    asr.appendAudio(sound.subarray(at, at + 1280), { durationMs: 40 })
    await wait(everyMs)
  }
}

test.each(['elevenlabs', 'openai'] as const)(
  'with %s each word stands once, though the line breaks twice and words were said before it stood',
  async (service) => {
    const { server, asr, events, texts } = await listenTo(service)
    server.cutAfter(3, 5)
    // Not awaited yet, so that the first words are appended while no line stands and have to wait
    // in their part.
    const started = asr.start()
    await say(asr, TONE_WORDS)
    await started
    await asr.flushAudio()
    expect(texts().at(-1)).toBe(TONE_WORDS.join(' '))
    expect(server.runs).toHaveLength(3)
    expect(server.runs[0]?.key).toBe('the-key')
    expect(events.filter(({ type }) => type === 'disconnected')).toHaveLength(2)
    // What somebody reads never shrinks.
    expect(texts().every((text, at, all) => text.length >= (all[at - 1]?.length ?? 0))).toBe(true)
    asr.stop()
  },
)

test('a line that ends as soon as it stands takes no words with it', async () => {
  const { server, asr, texts } = await listenTo('elevenlabs')
  server.failNext('resource_exhausted')
  // When the line is lost while it is still being opened, start can resolve without one;
  // flushAudio then waits for the next.
  const started = asr.start()
  await say(asr, ['one', 'two'])
  await started
  await asr.flushAudio()
  expect(texts().at(-1)).toBe('one two')
  asr.stop()
})

test('an end that found nothing to end takes no words from a part that has some', async () => {
  const { server, asr, texts } = await listenTo('openai')
  await asr.start()
  await say(asr, ['one', 'two'])
  // Gives the words time to be sent and heard, so that the failure meets a part that already has
  // text.
  await wait(50)
  server.fail('input_audio_buffer_commit_empty')
  await wait(50)
  await asr.flushAudio()
  expect(texts().at(-1)).toBe('one two')
  asr.stop()
})

test('a pause ends a part, whose sound is not said again', async () => {
  const { server, asr, texts } = await listenTo('openai')
  await asr.start()
  await say(asr, ['one', 'two'])
  // Sound without words has to add up to the pause that ends a part, which is 1,000 ms for one
  // shorter than ten seconds.
  await say(asr, [])
  await say(asr, [])
  await say(asr, [])
  await wait(50)
  server.cutAfter(9)
  server.fail('session_expired')
  await say(asr, ['three'])
  await asr.flushAudio()
  // The first part was final before the cut and had given up its sound, so the second line gets
  // only the third word.
  expect(server.runs.map(({ words }) => words)).toEqual([['one', 'two'], ['three']])
  expect(texts().at(-1)).toBe('one two three')
  asr.stop()
})

test.each([
  [401, { reason: 'key', detail: 'HTTP 401' }],
  [404, { reason: 'address', detail: 'HTTP 404' }],
])('a service that answers %i is not asked again', async (status, failure) => {
  const { server, asr } = await listenTo('elevenlabs')
  server.refuse(status)
  await expect(asr.start()).rejects.toMatchObject({ failure })
  // The failure is kept, so a later flush rejects with it at once instead of waiting for a line.
  await expect(asr.flushAudio()).rejects.toMatchObject({ failure })
})

test('a service without credit ends the run, and what it has understood stays', async () => {
  const { server, asr, events, texts } = await listenTo('elevenlabs')
  await asr.start()
  await say(asr, ['one', 'two'])
  await wait(50)
  server.fail('quota_exceeded')
  await expect(asr.flushAudio()).rejects.toMatchObject({ failure: { reason: 'quota', detail: 'quota_exceeded' } })
  // The error event has no text, so this is still what was understood before it.
  expect(texts().at(-1)).toBe('one two')
  expect(events.at(-1)).toMatchObject({ type: 'error' })
})
