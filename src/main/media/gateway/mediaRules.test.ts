import { expect, test } from 'vitest'
import { buildParameters } from './clients/happyhorse'
import { buildSeedanceBody, buildSeedanceContent } from './clients/seedance'
import { pollUntilDone, VideoProviderRegistry } from './clients/videoRegistry'
import type { VideoPoll, VideoProvider, VideoRequest } from './clients/videoTypes'
import { mediaErrorStackForLog, urlForLog } from './logText'
import { normalizeBase64Payload, parseDataUrl } from './mediaText'
import { deriveMarnuMediaConfig } from './models/mediaConfig'
import { bodyOfWish, describeOptions } from './wishBody'

const capabilities: VideoProvider['capabilities'] = {
  ...{ durations: [5], resolutions: ['480p', '720p'], ratios: ['16:9'], fps: [], supportsAudio: true },
  maxImagesByRefMode: { reference_image: 4, frames: 2 },
}

function openRegistry(...answers: VideoPoll[]) {
  const provider: VideoProvider = {
    ...{ id: 'maker', aliases: ['film'], capabilities, isOfFamily: (id) => id.includes('film') },
    submit: async () => 'task',
    poll: async () => answers.shift() ?? { state: 'running' },
  }
  const registry = new VideoProviderRegistry([provider])
  const pauses: number[] = []
  let time = 0
  const wait = (timeoutMs: number, signal = new AbortController().signal) =>
    pollUntilDone(registry, { providerId: 'maker', taskId: 'task' }, 'film', {
      ...{ timeoutMs, signal, now: () => time },
      pause: async (ms) => {
        pauses.push(ms / 1000)
        time += ms
      },
    })
  return { registry, pauses, wait }
}

test('a film is asked for often at first, then less, and not for ever', async () => {
  const { pauses, wait } = openRegistry()
  await expect(wait(50_000)).rejects.toThrow('art: video task timeout after 60s (provider=maker task=task)')
  expect(pauses).toEqual([5, 5, 5, 5, 5, 5, 10, 10, 10])
  await expect(wait(5_000, AbortSignal.abort())).rejects.toThrow('art: video poll aborted')
  const made = { state: 'succeeded', url: 'u' } as const
  expect(await openRegistry({ state: 'running' }, made).wait(9_000)).toEqual(made)
  await expect(openRegistry({ state: 'failed', error: 'no' }).wait(1)).rejects.toThrow('art: video task failed: no')
})

test('whoever serves a film model goes on with it', () => {
  const { registry } = openRegistry()
  registry.include('studio/film-2')
  registry.registerOrExtend({ ...registry.resolve('film'), id: 'other', aliases: ['film', 'new'] })
  expect([registry.hasAlias('studio/film-2', 'maker'), registry.hasAlias('film', 'other')]).toEqual([true, false])
  expect([registry.hasAlias('new', 'other'), registry.hasAlias('unknown')]).toEqual([true, false])
  expect(new VideoProviderRegistry().hasAny()).toBe(false)
})

const film: VideoRequest = { model: 'm', prompt: 'p', images: ['a', 'b', 'c'], refMode: 'frames' }
test('what film services are told', () => {
  const roles = (refMode: VideoRequest['refMode']) =>
    buildSeedanceContent({ ...film, refMode }).map((part) => ('role' in part ? part.role : part.type))
  expect(roles('frames')).toEqual(['text', 'first_frame', 'last_frame'])
  expect(roles('reference_image')).toEqual(['text', ...Array(3).fill('reference_image')])
  const usual = { duration: 5, resolution: '720p', ratio: '16:9' }
  expect(buildSeedanceBody(film, capabilities)).toMatchObject(usual)
  expect(buildSeedanceBody({ ...film, ratio: 'adaptive' }, capabilities)).not.toHaveProperty('ratio')
  expect(buildParameters({ ...film, resolution: '720p', ratio: '9:16' })).toEqual({ resolution: '720P', ratio: '9:16' })
  expect(buildParameters(film)).toBeUndefined()
})

test.each([
  ['DATA:Image/PNG; x=y ;BASE64,AA,A', { mimeType: 'image/png', base64: true, payload: 'AA,A' }],
  ['data:text/plain,a', { mimeType: 'text/plain', base64: false, payload: 'a' }],
  ['data:,a', null],
  ['data:;base64,a', null],
  ['data', null],
])('%s as a data address', (text, parsed) => expect(parseDataUrl(text)).toEqual(parsed))

test('base64 may have line breaks, and nothing else between', () => {
  expect([normalizeBase64Payload('AA\r\nB='), normalizeBase64Payload('AA B')]).toEqual(['AAB=', null])
})

test('logs name no secret of an address', () => {
  expect(urlForLog('https://me:word@files.example/a?X-Signature=abc&size=1#part')).toBe(
    'https://[REDACTED]:[REDACTED]@files.example/a?X-Signature=[REDACTED]&size=1#part',
  )
  const error = new Error('sk-secret')
  error.stack = 'Error: sk-secret\n    at load (https://files.example/a?sig=1)\n    at run (file.ts:1:2)'
  expect(mediaErrorStackForLog(error)).toBe('Error: at load ([REDACTED_URL]) | at run (file.ts:1:2)')
  expect(mediaErrorStackForLog('text')).toBeNull()
})

test('the models of a kind, and which is taken for what', () => {
  const model = (id: string, defaultEnabled?: boolean) => ({
    id,
    name: id.toUpperCase(),
    ...(defaultEnabled === false && { defaultEnabled }),
  })
  const providers = [
    { id: 'a', models: { image: [model('x'), model('off')], embed: [model('e')] } },
    {
      id: 'b',
      models: { image: [model('x'), model('y'), model('z', false)] },
      defaults: { image: { standard: 'off', best: 'y' } },
    },
  ]
  const rules = {
    isDisabled: (_: string, id: string) => id === 'off',
    isShown: (_: string, { defaultEnabled }: { readonly defaultEnabled?: boolean }) => defaultEnabled !== false,
    supportsEdit: (providerId: string) => providerId === 'a',
  }
  expect(deriveMarnuMediaConfig(providers, 'image', rules)).toEqual({
    models: [
      { id: 'x', label: 'X', providerId: 'a', supportsEdit: true },
      { id: 'y', label: 'Y', providerId: 'b', supportsEdit: false },
    ],
    defaults: { standard: 'x', draft: 'x', best: 'y' },
  })
  expect(deriveMarnuMediaConfig(providers, 'embed', rules)).toEqual({ models: [], defaults: null })
})

const operation = {
  request: { path: '/', bodyModelPath: ['model'], maxRequestBytes: 1 },
  instructions: 'Name the style.',
  exampleBody: { style: 'ink' },
  inputSchema: {
    properties: {
      text: { type: 'string' },
      seconds: { type: 'string', enum: ['5', '10'] },
      image: { type: 'object', properties: { url: {} } },
      style: {},
    },
    required: ['model', 'text', 'style'],
  },
}

test('a wish becomes the body that a guide asks for, or says what it lacks', () => {
  const wish = { prompt: 'a boat', pictures: [], durationSeconds: 5, more: { style: 'oil' } }
  const body = { text: 'a boat', seconds: '5', style: 'oil', image: { url: 'marnu-media://a' } }
  expect(bodyOfWish(operation, wish, ['marnu-media://a'])).toEqual(body)
  for (const [change, pictures, message] of [
    [{ more: {} }, [], 'also needs style, given as "more". An example: {"style":"ink"} Name the style.'],
    [{ durationSeconds: 7 }, [], 'seconds must be one of 5, 10'],
    [{}, ['a', 'b'], 'takes one picture'],
  ] as const) {
    expect(() => bodyOfWish(operation, { ...wish, ...change }, pictures)).toThrow(message)
  }
  expect(describeOptions(operation)).toBe(
    'duration_seconds (5, 10), more.style. An example: {"style":"ink"} Name the style.',
  )
})
