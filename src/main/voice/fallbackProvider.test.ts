/*
 * Runs FallbackAsrProvider against local speech servers and checks that spoken words come out once
 * and in order though lines break, and that the right failure is named when no service is left.
 * listenTo starts one server for each service and leads the provider's connections there, say
 * feeds it tones for words, and flushAudio is awaited before the last text is compared. The tests
 * upset a server by cutting, refusing, delaying or failing, then look at the texts, the events and
 * the words heard in each run.
 */
import net from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import type { AsrEvent } from '@marnu/maker-shared/voice/recognition'
import type { VoiceService } from '@marnu/maker-shared/voice/services'
import { afterAll, expect, test } from 'vitest'
import { FallbackAsrProvider } from './fallbackProvider'
import { findService } from './services'
import { type SpeechServer, speechServer } from './testing/speechServer'
import { speakTones, TONE_WORDS } from './testing/tones'

/**
 * Each listenTo adds its provider and servers here. They are stopped after the last test, not
 * between tests, some of which run at the same time.
 */
const ends: (() => unknown)[] = []
afterAll(() => Promise.all(ends.map((end) => end())))

/** A run whose lines, wherever they are to lead, lead to stand-ins: one for each service. */
async function listenTo(...services: readonly VoiceService[]) {
  const servers = await Promise.all(services.map(() => speechServer()))
  const ports = new Map<string, number>()
  const candidates = services.map((service, index) => {
    const found = findService(service, {})
    if (!found) throw new Error('there is no such service')
    // Ports are looked up by host. A host that is not in the map gets port 0, where nothing
    // answers, so an unexpected address fails on this machine.
    ports.set(new URL(found.address).host, servers[index]?.port ?? 0)
    return { service, speak: async () => found.speak(service === 'volcengine' ? 'app:the-key' : 'the-key', 'en-GB') }
  })
  const asr = new FallbackAsrProvider({
    candidates,
    network: { connect: async (url) => net.connect(ports.get(new URL(url).host) ?? 0, '127.0.0.1') },
    log: { info: () => {} },
  })
  ends.push(() => asr.stop(), ...servers.map((server) => server.close))
  const events: AsrEvent[] = []
  asr.onEvent((event) => events.push(event))
  // Each such event carries the whole text so far, so the last one is what the tests compare.
  const texts = () => events.flatMap((event) => ('text' in event ? [event.text] : []))
  // With one service, second is undefined in spite of its type; only tests that pass two services
  // may use it.
  const [server, second] = servers as [SpeechServer, SpeechServer]
  return { server, second, asr, events, texts }
}

async function say(asr: FallbackAsrProvider, words: readonly string[], everyMs = 1) {
  const sound = speakTones(words)
  // Each piece stands for 40 ms of sound but is followed by a wait of about 1 ms, so 25 pieces, a
  // second of speech, are through in a fraction of it.
  for (let at = 0; at < sound.length; at += 1280) {
    asr.appendAudio(sound.subarray(at, at + 1280), { durationMs: 40 })
    await wait(everyMs)
  }
}

test.each(['elevenlabs', 'openai', 'qwen', 'volcengine'] as const)(
  'with %s each word stands once, though the line breaks twice and words were said before it stood',
  async (service) => {
    const { server, asr, events, texts } = await listenTo(service)
    server.cutAfter(3, 5)
    // Not awaited yet: the words go in while the line is still being set up, and the provider has
    // to hold them.
    const started = asr.start()
    await say(asr, TONE_WORDS)
    await started
    await asr.flushAudio()
    expect(texts().at(-1)).toBe(TONE_WORDS.join(' '))
    // The first line, and one more after each of the two cuts.
    expect(server.runs).toHaveLength(3)
    expect(server.runs[0]?.key).toBe('the-key')
    expect(events.filter(({ type }) => type === 'disconnected')).toHaveLength(2)
    // What somebody reads never shrinks.
    expect(texts().every((text, at, all) => text.length >= (all[at - 1]?.length ?? 0))).toBe(true)
  },
)

test('a line that ends as soon as it stands takes no words with it', async () => {
  const { server, asr, texts } = await listenTo('elevenlabs')
  server.trouble({ error: 'resource_exhausted' })
  const started = asr.start()
  await say(asr, ['one', 'two'])
  await started
  await asr.flushAudio()
  expect(texts().at(-1)).toBe('one two')
})

test('an end that found nothing to end takes no words from a part that has some', async () => {
  const { server, asr, texts } = await listenTo('openai')
  await asr.start()
  await say(asr, ['one', 'two'])
  await wait(50)
  server.fail('input_audio_buffer_commit_empty')
  await wait(50)
  await asr.flushAudio()
  expect(texts().at(-1)).toBe('one two')
})

test('a pause ends a part, whose sound is not said again', async () => {
  const { server, asr, texts } = await listenTo('openai')
  await asr.start()
  await say(asr, ['one', 'two'])
  // Three rounds without words make the pause that gives the first part its final text.
  await say(asr, [])
  await say(asr, [])
  await say(asr, [])
  await wait(50)
  server.cutAfter(9)
  server.fail('session_expired')
  await say(asr, ['three'])
  await asr.flushAudio()
  // Had the sound been said again, the second run would begin with 'one'.
  expect(server.runs.map(({ words }) => words)).toEqual([['one', 'two'], ['three']])
  expect(texts().at(-1)).toBe('one two three')
})

test.each(['qwen', 'volcengine'] as const)('%s gets a line for each part, and no word twice', async (service) => {
  const { server, asr, texts } = await listenTo(service)
  await asr.start()
  await say(asr, ['one', 'two', 'three', 'four'])
  // No cut or failure is set up here: the pause alone brings on the second run.
  for (let pause = 0; pause < 3; pause++) await say(asr, [])
  await say(asr, ['five'])
  await asr.flushAudio()
  expect(server.runs.map(({ words }) => words)).toEqual([['one', 'two', 'three', 'four'], ['five']])
  expect(texts().at(-1)).toBe('one two three four five')
})

const nothing = () => {}

// The first function upsets the first server before the start, the second after three words. The
// delay of 60 seconds is longer than the 20 seconds a test may take, so that row passes only if
// the provider stops waiting by itself.
test.concurrent.each<[string, (first: SpeechServer) => void, (first: SpeechServer) => void]>([
  ['takes no key', (first) => first.refuse(401), nothing],
  ['is overrun', (first) => first.refuse(503), nothing],
  ['is slow to begin', (first) => first.trouble({ delayMs: 60_000 }), nothing],
  ['takes the sound and says nothing', (first) => first.trouble({ isSilent: true }), nothing],
  ['ends each line before a word', (first) => first.trouble(...Array(9).fill({ cutAfter: 0 })), nothing],
  ['has no credit left in mid-speech', nothing, (first) => first.fail('quota_exceeded')],
  ['dies in mid-speech', (first) => first.cutAfter(4), (first) => first.refuse(500)],
])(
  'each word stands once when the first service %s',
  async (_, before, midway) => {
    const { server, second, asr, texts } = await listenTo('elevenlabs', 'volcengine')
    before(server)
    // A rejected start would otherwise be an unhandled rejection; here the texts decide.
    asr.start().catch(nothing)
    await say(asr, TONE_WORDS.slice(0, 3))
    await wait(100)
    midway(server)
    await say(asr, TONE_WORDS.slice(3, 6))
    await asr.flushAudio()
    expect(texts().at(-1)).toBe(TONE_WORDS.slice(0, 6).join(' '))
    expect(second.runs.length).toBeGreaterThan(0)
  },
  20_000,
)

test.concurrent('a service that hangs up while nobody speaks is called again', async () => {
  const { server, asr, texts } = await listenTo('elevenlabs')
  server.trouble(...Array(8).fill({ error: 'insufficient_audio_activity' }))
  await asr.start()
  // Eight lines are to fail, so the ninth is the first that can listen. Speaking earlier would no
  // longer test a silent line.
  while (server.runs.length < 9) await wait(20)
  await say(asr, ['one', 'two'])
  await asr.flushAudio()
  expect(texts().at(-1)).toBe('one two')
}, 20_000)

test('whoever takes over gets only what has no final text', async () => {
  const { server, second, asr, texts } = await listenTo('openai', 'qwen')
  await asr.start()
  await say(asr, ['one', 'two'])
  for (let pause = 0; pause < 3; pause++) await say(asr, [])
  await wait(50)
  server.fail('insufficient_quota')
  await say(asr, ['three'])
  await asr.flushAudio()
  expect(second.runs.map(({ words }) => words)).toEqual([['three']])
  expect(texts().at(-1)).toBe('one two three')
})

test.each([
  [401, { reason: 'key', detail: 'HTTP 401' }],
  [404, { reason: 'address', detail: 'HTTP 404' }],
])('services that answer %i are asked once, and the one that was chosen is named', async (status, reason) => {
  const { server, second, asr } = await listenTo('elevenlabs', 'qwen')
  server.refuse(status)
  // Another status than the first server's, so a failure taken from the last service asked would
  // not match.
  second.refuse(402)
  const failure = { ...reason, service: 'elevenlabs' }
  await expect(asr.start()).rejects.toMatchObject({ failure })
  await expect(asr.flushAudio()).rejects.toMatchObject({ failure })
})

test('when nobody is left, what was understood stays', async () => {
  const { server, second, asr, events, texts } = await listenTo('elevenlabs', 'volcengine')
  await asr.start()
  await say(asr, ['one', 'two'])
  await wait(50)
  // Set before the first server fails, so that the second is already spoiled when the provider
  // turns to it.
  second.trouble({ error: '45000001' })
  server.fail('quota_exceeded')
  const failure = { reason: 'quota', detail: 'quota_exceeded', service: 'elevenlabs' }
  await expect(asr.flushAudio()).rejects.toMatchObject({ failure })
  expect(texts().at(-1)).toBe('one two')
  expect(events.at(-1)).toMatchObject({ type: 'error', failure })
})
