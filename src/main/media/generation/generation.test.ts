/*
 * Runs whole orders against services on loopback and checks what was asked of them, what the order
 * returned and what the session shows. `open` sets up one home and one database; each `start` puts
 * a new generation on top of them, so a dispose followed by a second start plays a restart of the
 * app. `answerWith` changes how the services answer, and a function that returns undefined gives
 * the usual answers back. `say` adds a message of the user, which is what lets a finished or lost
 * order be made anew.
 */
import fs from 'node:fs'
import path from 'node:path'
import { mediaGenerationChannels } from '@marnu/maker-shared/channels'
import { providerChannels } from '@marnu/maker-shared/channels/providers'
import type { MediaCapability } from '@marnu/maker-shared/mediaPreferences'
import { readOrderedMedia } from '@marnu/maker-shared/mediaResults'
import { expect, onTestFinished, test } from 'vitest'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import type { OwnerWork } from '../../foundation/ownerWork'
import { createSmallSettings } from '../../foundation/settings'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { openProvidersOn } from '../../providers/testing/openProviders'
import { storeMessage } from '../../sessions/persister/storeMessage'
import { createMediaFiles } from '../mediaStore'
import { MediaFailure } from './answers'
import { isOwnAddress, pathPart } from './connection'
import { aspectSize, validateSize } from './imageSizes'
import { createMediaGeneration, createOwnAccess, type MediaGenerationOptions } from './index'
import { type Asked, mediaServices, PICTURE } from './mediaServices.testing'
import type { MediaGeneration, MediaModel, MediaSource, MediaWish } from './types'

const KEY = 'sk-a-very-secret-key'
const channels = providerChannels.maker

/** The user's providers, a session, and services on loopback. */
async function open() {
  const services = await mediaServices()
  const home = makeUserData()
  const database = await createTestDatabase()
  const app = await openProvidersOn({ home, encryption: makeEncryption(), database, fetch: services.fetch })
  onTestFinished(services.close)
  // The orders and messages below all belong to this session 's'.
  database.connection.prepare("INSERT INTO sessions (id, title, created_at, updated_at) VALUES ('s', '', 0, 0)").run()
  const logged: unknown[] = []
  // Each line is kept whole, so that a test can search everything logged for the key.
  const note = (...line: unknown[]) => void logged.push(line)
  const files = createMediaFiles(home)
  const owner: OwnerWork = { isCurrent: () => true, db: database.client, push: () => {} }
  const { accounts, providers, router } = app
  const options: MediaGenerationOptions = {
    sources: [],
    accounts,
    captureOwner: () => owner,
    router,
    settings: createSmallSettings({ userDataDir: home, ownerDir: () => null }).mediaModels,
    files,
    // The media goes into the content of the message as JSON, and `shown` reads it back from
    // there. The other fields of the row pass through as they are.
    show: (_, { media, ...row }) => storeMessage(owner, { ...row, role: 'image', content: JSON.stringify(media) }),
    log: { debug: note, info: note, warn: note, error: note, fatal: note },
    polling: { firstPauseMs: 5, firstForMs: 1000, laterPauseMs: 5 },
  }
  // The sources are set here and not in `options`, so that a test can add its own behind the
  // user's providers.
  const start = (...others: readonly MediaSource[]) => {
    const own = createOwnAccess({ providers, secrets: accounts.secrets, fetch: services.fetch })
    const generation = createMediaGeneration({ ...options, sources: [own, ...others] })
    // This also runs for a generation that the test has disposed of itself, so `dispose` has to
    // bear a second call.
    onTestFinished(generation.dispose)
    return generation
  }
  return {
    ...{ app, services, files, logged, start },
    /** A provider that the user has added, at the address of the service. */
    async addProvider(baseUrl: string, models: readonly object[] = []) {
      // The id is 'mine' at each call, so a second call moves the same provider to another
      // address. The tests on changed connections depend on that.
      const runtime = { baseUrl, models: [{ id: 'talker', name: 'Talker' }, ...models] as never }
      const provider = { id: 'mine', name: 'Mine', runtimes: { codex: runtime } }
      await app.ask(channels.saveCustomProvider, { provider, apiKeys: { codex: KEY } })
    },
    // The text serves as id and client id too, so a test should say each text once. The time lies
    // a millisecond ahead, which puts the message after whatever was stored in the same
    // millisecond.
    say: (text: string, meta: string | null = null) =>
      database.connection
        .prepare(
          `INSERT INTO messages (id, session_id, client_id, role, content, agent_meta, created_at)
           VALUES (?, 's', ?, 'user', ?, ?, ?)`,
        )
        .run(text, text, text, meta, Date.now() + 1),
    shown: () =>
      database.connection
        .prepare<[], string>("SELECT content FROM messages WHERE role = 'image' ORDER BY created_at")
        .pluck()
        .all()
        .map(readOrderedMedia),
  }
}

/**
 * Takes the first match, so where a provider offers several models of a kind, the order of the
 * list decides. It throws when nothing is offered, so a missing model doesn't show up later as a
 * strange order.
 */
const modelOf = (generation: MediaGeneration, providerId: string, kind: MediaModel['kind'] = 'image'): MediaModel => {
  const model = generation.listModels(kind).find((one) => one.providerId === providerId)
  if (!model) throw new Error(`no model of ${providerId}`)
  return model
}
/**
 * Agrees to an order at once. Tests that care about the question bring their own function: one
 * counts the calls, another rejects.
 */
const allow = async () => {}
/**
 * The wish is laid over a plain one, so a test names what differs. The variant tells apart orders
 * that are otherwise the same: 1 and 2 with the same prompt are two pictures.
 */
const order = (model: MediaModel, wish: Partial<MediaWish> = {}, variant = 1) => ({
  sessionId: 's',
  model,
  wish: { prompt: 'a boat', pictures: [], ...wish },
  variant,
})
const boat = [{ bytes: PICTURE, mimeType: 'image/png' }]
const dataUrl = `data:image/png;base64,${PICTURE.toString('base64')}`

// A row names the fields of the request that it cares about, but a plain `body` is compared as a
// whole. The last row therefore also shows that no size is sent when no ratio was asked for. The
// ratio 3:2 becomes '1536x1024' for OpenAI, while xAI gets the ratio itself and '2K' as '2k'.
test.each<[name: string, address: string, wish: Partial<MediaWish>, asked: Partial<Asked>]>([
  [
    'OpenAI',
    'https://api.openai.com/v1',
    { aspectRatio: '3:2' },
    {
      address: 'api.openai.com/v1/images/generations',
      body: { model: 'gpt-image-2', prompt: 'a boat', size: '1536x1024' },
    },
  ],
  [
    'OpenAI, with a picture',
    'https://api.openai.com/v1',
    { pictures: boat },
    {
      address: 'api.openai.com/v1/images/edits',
      body: expect.stringMatching(/name="model"\r\n\r\ngpt-image-2[\s\S]*name="image\[\]"; filename="picture-1.png"/),
    },
  ],
  [
    'xAI',
    'https://api.x.ai/v1',
    { aspectRatio: '16:9', resolution: '2K' },
    {
      address: 'api.x.ai/v1/images/generations',
      body: {
        ...{ model: 'grok-imagine-image', prompt: 'a boat', n: 1, response_format: 'b64_json' },
        ...{ aspect_ratio: '16:9', resolution: '2k' },
      },
    },
  ],
  [
    'xAI, with a picture',
    'https://api.x.ai/v1',
    { pictures: boat },
    { address: 'api.x.ai/v1/images/edits', body: expect.objectContaining({ image: { url: dataUrl } }) },
  ],
  [
    'another server that speaks like OpenAI',
    'http://127.0.0.1:7000/v1',
    {},
    { address: '127.0.0.1:7000/v1/images/generations', body: { model: 'painter', prompt: 'a boat' } },
  ],
])('a key of the user makes a picture: %s', async (_, address, wish, asked) => {
  const { addProvider, services, start, shown, files } = await open()
  const own = [{ id: 'painter', name: 'Painter', mode: 'image_generation' }]
  // The server on loopback has to list its picture model. For the two known addresses the models
  // are offered without a list.
  await addProvider(address, address.startsWith('http:') ? own : [])
  const generation = start()
  const outcome = await generation.order(order(modelOf(generation, 'mine'), wish), allow)
  expect(outcome).toMatchObject({ ok: true, result: { kind: 'image', mimeType: 'image/png', name: 'a boat' } })
  // Comparing the whole list also proves that a single order was sent.
  expect(services.ordered()).toEqual([expect.objectContaining(asked)])
  expect(services.ordered()[0]?.headers.authorization).toBe(`Bearer ${KEY}`)
  expect(outcome.ok && fs.readFileSync(outcome.file)).toEqual(PICTURE)
  // Keeping the same bytes again has to give the url that is shown, so the url stands for the
  // picture without being spelled out.
  expect(shown()).toMatchObject([{ state: 'done', url: (await files.keep(PICTURE, '')).url }])
})

test('offered are models that make pictures on request, the best first', async () => {
  const { addProvider, start } = await open()
  const generation = start()
  // The mode stands in `discoveredMetadata` here, not on the model itself as with the painter
  // above. The weaker model is listed first, so the expected order can't simply be that of the
  // list.
  const listed = (id: string) => ({ id, name: id, discoveredMetadata: { mode: 'image_generation' } })
  // The same generation is asked after each save, so the list has to follow a changed provider
  // without a new start.
  const offer = async (address: string) => {
    await addProvider(address, [listed('dall-e-2'), listed('gpt-image-2')])
    return generation.listModels().map(({ modelId }) => modelId)
  }
  expect(await offer('https://api.openai.com/v1')).toEqual(['gpt-image-2', 'dall-e-2'])
  // It may make them only while it talks.
  expect(await offer('https://models.example/v1')).toEqual([])
})

test('a ChatGPT login and a key for Gemini make pictures', async () => {
  const { app, services, start } = await open()
  // Only the middle part is real JSON. Its `exp` counts in seconds and lies ten minutes ahead, so
  // the login has not run out when the order is made.
  const token = `h.${Buffer.from(JSON.stringify({ exp: Date.now() / 1000 + 600 })).toString('base64url')}.s`
  const login = path.join(app.home, 'home/.codex/auth.json')
  fs.mkdirSync(path.dirname(login), { recursive: true })
  fs.writeFileSync(login, JSON.stringify({ tokens: { access_token: token, account_id: 'mine' } }))
  await app.ask(channels.storeBuiltinApiKey, 'google', KEY)
  const generation = start()
  const wish = { pictures: boat, aspectRatio: '3:2', resolution: '2k' }
  // One after the other, because the requests are compared in this order below. The same wish has
  // to come out as a size for one service and as ratio and image size for the other.
  for (const provider of ['openai', 'google']) {
    expect(await generation.order(order(modelOf(generation, provider), wish), allow)).toMatchObject({ ok: true })
  }
  expect(services.ordered()).toMatchObject([
    {
      address: 'chatgpt.com/backend-api/codex/images/edits',
      headers: { authorization: `Bearer ${token}`, 'chatgpt-account-id': 'mine' },
      body: { model: 'gpt-image-2', prompt: 'a boat', size: '1536x1024', images: [{ image_url: dataUrl }] },
    },
    {
      address: expect.stringMatching(
        /^generativelanguage\.googleapis\.com\/v1beta\/models\/gemini-.*:generateContent$/,
      ),
      headers: { 'x-goog-api-key': KEY },
      body: {
        contents: [{ parts: [{ text: 'a boat' }, { inlineData: { mimeType: 'image/png' } }] }],
        generationConfig: { responseModalities: ['IMAGE'], imageConfig: { aspectRatio: '3:2', imageSize: '2K' } },
      },
    },
  ])
})

// A refusal may come with an error status or with 200, and it has to reach the user either way.
// The 503 counts as a refusal too, unlike the 504, 502 and 524 in a later test, which leave it
// open whether something was made.
test.each<[address: string, status: number, body: unknown, told: RegExp]>([
  ['https://api.openai.com/v1', 400, { error: { message: 'Your request was rejected.' } }, /Your request was rejected/],
  ['https://api.openai.com/v1', 200, { error: { message: 'Too much blood.' } }, /Too much blood/],
  ['https://api.openai.com/v1', 401, { error: { message: `Incorrect API key: ${KEY}` } }, /Incorrect API key/],
  ['https://api.openai.com/v1', 503, '<html>Overloaded', /Overloaded/],
  ['https://api.x.ai/v1', 200, { data: [{ respect_moderation: false, url: 'https://x.ai/a' }] }, /moderation/],
  ['google', 200, { promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } }, /PROHIBITED_CONTENT/],
  ['google', 200, { candidates: [{ finishReason: 'NO_IMAGE' }] }, /NO_IMAGE/],
  ['google', 400, { error: { message: 'API key not valid. Please pass a valid API key.' } }, /Gemini API key 无效/],
])('a refusal is told in the words of the service: %s %i', async (address, status, body, told) => {
  const { app, addProvider, services, start, logged, shown } = await open()
  const id = address === 'google' ? 'google' : 'mine'
  // Google is built in and needs just a key, while the other services are added as the provider
  // 'mine'.
  if (id === 'google') await app.ask(channels.storeBuiltinApiKey, id, KEY)
  else await addProvider(address)
  services.answerWith(() => ({ status, body }))
  const generation = start()
  const outcome = await generation.order(order(modelOf(generation, id)), allow)
  expect(outcome).toMatchObject({ ok: false, message: expect.stringMatching(told) })
  const isRefused = app.providers.listProviders().find((provider) => provider.id === id)?.loginRefused === true
  // The two rows whose body speaks of a key, one with 401 and one with 400, have to mark the login
  // as refused. A rejected prompt or an overloaded server must not, or the user would be sent to
  // change a good key.
  expect(isRefused).toBe(/key/i.test(JSON.stringify(body)))
  // One row has the service repeat the key in its own words. It must be gone from the outcome,
  // from the log and from the stored orders, though the rest of the sentence is still told.
  expect(JSON.stringify([outcome, logged, await generation.listOrders('s')])).not.toContain(KEY)
  expect(shown()).toEqual([])
  // It cost nothing, so nothing keeps the agent from trying again.
  services.answerWith(() => undefined)
  expect(await generation.order(order(modelOf(generation, id)), allow)).toMatchObject({ ok: true })
})

test('what is ordered twice is made once, until the user has said something else', async () => {
  const { addProvider, services, start, say } = await open()
  await addProvider('https://api.openai.com/v1')
  const generation = start()
  const model = modelOf(generation, 'mine')
  let questions = 0
  // Without an argument the variant falls back to 1, the default of `order`.
  const again = async (variant?: number) =>
    generation.order(order(model, {}, variant), async () => {
      questions++
    })
  // Both calls start before either has an answer, so the second has to join the first instead of
  // finding it finished.
  const [first, second] = await Promise.all([again(), again()])
  expect(second).toEqual(first)
  // From here on the first order counts as told. The message that follows is marked `autoResume`
  // and doesn't come from the user, so it still frees nothing.
  await generation.noteTold(first.id)
  say('go on', '{"autoResume":true}')
  expect(await again()).toEqual(first)
  expect([services.ordered().length, questions]).toEqual([1, 1])
  const other = await again(2)
  say('one more, please')
  // The agent that ordered this one was gone when it was ready.
  expect(await again(2)).toEqual(other)
  // Variant 1 was told before the user spoke, so it is made anew, while the untold variant 2 was
  // handed out again. That makes three pictures and three questions: variant 1, variant 2, and
  // variant 1 once more.
  expect((await again()).id).not.toBe(first.id)
  expect([services.ordered().length, questions]).toEqual([3, 3])
})

test('a film that is being made when the app is killed appears after its next start', async () => {
  const { addProvider, services, start, shown } = await open()
  await addProvider('https://api.x.ai/v1')
  const killed = start()
  const film = order(modelOf(killed, 'mine', 'video'), { durationSeconds: 5, resolution: '720p', pictures: boat })
  // Not awaited here, since the order doesn't settle before the film is done or the generation is
  // disposed of.
  const cutOff = killed.order(film, allow)
  await expect.poll(shown).toMatchObject([{ state: 'running', kind: 'video', name: 'a boat' }])
  killed.dispose()
  // Disposing settles the open order with a failure. It neither rejects nor hangs.
  expect(await cutOff).toMatchObject({ ok: false })

  // The new generation knows of the film only through the database, as after a real restart.
  const generation = start()
  // Nobody knows for a while how it goes.
  services.answerWith(({ address }) => (address.endsWith('film-1') ? { status: 503, body: {} } : undefined))
  await generation.resume()
  // Rejects if it is called, so the repeated order can succeed only by joining the film already
  // under way, without a new question.
  const repeated = generation.order(film, () => Promise.reject(new Error('asked again')))
  services.finishFilms()
  services.answerWith(() => undefined)
  expect(await repeated).toMatchObject({ ok: true, result: { kind: 'video', mimeType: 'video/mp4' } })
  expect(shown()).toMatchObject([{ state: 'done', url: expect.stringMatching(/\.mp4$/) }])
  // One request in the whole test, although the film was ordered twice and the app started twice.
  expect(services.ordered().map(({ body }) => body)).toEqual([
    { model: 'grok-imagine-video', prompt: 'a boat', duration: 5, resolution: '720p', image: { url: dataUrl } },
  ])
  // The key is for the service alone, not for where the file lies.
  const file = services.asked.find(({ address }) => address === 'vidgen.x.ai/film.mp4')
  expect(file?.headers.authorization).toBeUndefined()
})

test('a picture whose answer is lost is not ordered again unasked', async () => {
  const { addProvider, services, start, shown, say } = await open()
  await addProvider('https://api.openai.com/v1')
  const killed = start()
  const picture = order(modelOf(killed, 'mine'))
  services.answerWith(() => 'hang')
  const cutOff = killed.order(picture, allow)
  // Waits until the request has arrived. Disposing earlier could end the order before anything was
  // sent, and then its outcome would not be unknown.
  await expect.poll(() => services.ordered().length).toBe(1)
  expect(killed.isBusy()).toBe(true)
  killed.dispose()
  await cutOff

  services.answerWith(() => undefined)
  const generation = start()
  await generation.resume()
  // Unlike a film, the picture has no task that could be asked about after the restart, so it is
  // shown as failed.
  await expect.poll(shown).toEqual([{ state: 'failed', kind: 'image', name: 'a boat' }])
  // The services answer normally by now, so this failure comes from the remembered order. It holds
  // until the user speaks.
  expect(await generation.order(picture, allow)).toMatchObject({ ok: false, code: 'OUTCOME_UNKNOWN' })
  say('yes, try again')
  expect(await generation.order(picture, allow)).toMatchObject({ ok: true })
})

// `as const` keeps the last column as 'image' or 'video', which `modelOf` needs for its type.
test.each([
  ['https://api.openai.com/v1', 504, 'image'],
  ['https://api.x.ai/v1', 502, 'video'],
  ['google', 524, 'image'],
] as const)(
  'somebody between gives up on %s with %i: it may have been made, and is not paid for twice',
  async (address, status, kind) => {
    const { app, addProvider, services, start, say } = await open()
    const id = address === 'google' ? 'google' : 'mine'
    if (id === 'google') await app.ask(channels.storeBuiltinApiKey, id, KEY)
    else await addProvider(address)
    services.answerWith(() => ({ status, body: '<html>Gave up' }))
    const generation = start()
    const wanted = order(modelOf(generation, id, kind))
    const lost = { ok: false, code: 'OUTCOME_UNKNOWN', message: expect.stringContaining('Gave up') }
    expect(await generation.order(wanted, allow)).toMatchObject(lost)
    services.answerWith(() => undefined)
    // The service would succeed now, so the same answer shows that the order was not sent again;
    // the count below confirms it.
    expect(await generation.order(wanted, allow)).toMatchObject({ ok: false, code: 'OUTCOME_UNKNOWN' })
    expect(services.ordered()).toHaveLength(1)
    say('try again')
    // Needed for the row with a film, which would otherwise stay unfinished. The rows with
    // pictures don't wait for it.
    services.finishFilms()
    expect(await generation.order(wanted, allow)).toMatchObject({ ok: true })
  },
)

test('a film outlives a login that has ended, and is told when the service gives it up', async () => {
  const { addProvider, services, start, shown } = await open()
  await addProvider('https://api.x.ai/v1')
  const generation = start()
  // Touches only questions about the film itself. The order that starts it still gets its usual
  // answer.
  const refuse = (status: number, body: unknown) =>
    services.answerWith(({ address }) => (address.endsWith('film-1') ? { status, body } : undefined))
  refuse(401, { error: 'Token expired' })
  const film = order(modelOf(generation, 'mine', 'video'))
  // A 401 while asking about the film doesn't fail it. The order returns as postponed and the film
  // stays shown as running, because the service may still be making it.
  expect(await generation.order(film, allow)).toMatchObject({ ok: false, isPostponed: true })
  expect(shown()).toMatchObject([{ state: 'running' }])
  // Another server hears of neither the film nor the key that opens this one.
  const { length } = services.asked
  await addProvider('https://elsewhere.example/v1')
  await generation.resume()
  expect(await generation.order(film, allow)).toMatchObject({ ok: false, code: 'CONNECTION_CHANGED' })
  expect(services.asked).toHaveLength(length)
  // Set before the old address is back, so that the first question after that already hears of the
  // failure.
  refuse(200, { status: 'failed', error: { code: 'x', message: 'The prompt shows a person.' } })
  // Saving the old address is enough to have the film asked about again; no `resume` is called
  // here.
  await addProvider('https://api.x.ai/v1', [{ id: 'other', name: 'Other' }])
  await expect.poll(shown).toMatchObject([{ state: 'failed', reason: 'The prompt shows a person.' }])
})

// For api.x.ai the files may lie anywhere under x.ai, so vidgen.x.ai passes and x.ai.example,
// which merely begins alike, does not. A user name in the address or a missing secure connection
// rules it out as well. A service on loopback is held to its exact origin, so port 7001 is foreign
// to one on port 7000.
test.each([
  ['https://vidgen.x.ai/a.mp4', 'https://api.x.ai/v1', true],
  ['http://vidgen.x.ai/a.mp4', 'https://api.x.ai/v1', false],
  ['https://x.ai.example/a.mp4', 'https://api.x.ai/v1', false],
  ['https://me@vidgen.x.ai/a.mp4', 'https://api.x.ai/v1', false],
  ['http://127.0.0.1:80/a.mp4', 'https://api.x.ai/v1', false],
  ['https://files.mine.example/a.png', 'https://mine.example/v1', true],
  ['http://127.0.0.1:7000/a.png', 'http://127.0.0.1:7000/v1', true],
  ['http://127.0.0.1:7001/a.png', 'http://127.0.0.1:7000/v1', false],
])('a file at %s of %s is fetched: %s', (address, baseUrl, isFetched) => {
  expect(isOwnAddress(address, baseUrl)).toBe(isFetched)
})

// Encoding turns the slashes and the question mark into harmless text but leaves dots alone. That
// is enough inside a longer name, while a bare '..' would still climb, so it is refused.
test('the name of a task leads nowhere else', () => {
  expect(pathPart('a/../b?c')).toBe('a%2F..%2Fb%3Fc')
  expect(() => pathPart('..')).toThrow('no task')
})

test('another source makes what the user has chosen it for, and finds an order whose answer was lost', async () => {
  const { app, addProvider, start, shown } = await open()
  await addProvider('https://api.openai.com/v1')
  const film = {
    ...{ kind: 'video', name: 'Director', providerName: 'Gateway' },
    ...{ source: 'gateway', options: '' },
  }
  // Can't edit, which is what later separates the standard for making pictures from the one for
  // changing them.
  const painter = { ...film, kind: 'image', name: 'Painter', supportsEdit: false }
  const models = ([film, painter] as const).map(
    (model) =>
      ({
        supportsEdit: true,
        ...model,
        providerId: 'pelim',
        modelId: model.name,
        id: `media:pelim:${model.name}`,
      }) as MediaModel,
  )
  let isMade = false
  // Does nothing until the generation subscribes and puts its own listener here.
  let tellChanged = () => {}
  const gateway: MediaSource = {
    id: 'gateway',
    listModels: () => models,
    onModelsChanged(listener) {
      tellChanged = listener
      return () => {}
    },
    requireMakeable: () => {},
    // The task is noted before the failure, so the order has a name to ask for later. That is why
    // a lost connection leaves it postponed and not failed.
    async make(_order, _wish, noteTask) {
      await noteTask('named before it is sent')
      throw new TypeError('fetch failed')
    },
    async fetchMade({ model }, taskId) {
      // Runs inside the source, so it checks that the noted task comes back together with the
      // model that it was noted for.
      expect([model.source, taskId]).toEqual(['gateway', 'named before it is sent'])
      // A missing login keeps the order waiting, and the row then names whom it waits for.
      if (!isMade) throw new MediaFailure('signed out', { code: 'NOT_CONNECTED' })
      return PICTURE
    },
    dispose: () => {},
  }
  const generation = start(gateway)
  const standard = (capability: MediaCapability) => generation.getMediaPreferenceConfig(capability).standard?.providerId
  const { mediaModels } = mediaGenerationChannels
  // Before the user chooses, their own provider is the standard, although the gateway offers a
  // picture model too.
  expect(standard('image.generate')).toBe('mine')
  const { image, video } = await app.ask(mediaModels.set, 'image', 'media:pelim:Painter')
  expect([image.chosen, video.options.map(({ name }) => name)]).toEqual(['media:pelim:Painter', ['Director']])
  // It can't change pictures.
  expect([standard('image.generate'), standard('image.edit')]).toEqual(['pelim', 'mine'])
  await expect(app.ask(mediaModels.set, 'image', 'media:pelim:gone')).rejects.toThrow('no such model')

  expect(await generation.order(order(modelOf(generation, 'pelim')), allow)).toMatchObject({ isPostponed: true })
  await generation.resume()
  await expect.poll(shown).toMatchObject([{ state: 'running', waitsFor: 'Gateway' }])
  isMade = true
  // The news from the source alone has to bring the waiting picture in, without `resume` and
  // without a new order.
  tellChanged()
  await expect.poll(shown).toMatchObject([{ state: 'done', providerId: 'pelim' }])

  // Who names an order before it is sent may hear later that nobody knows what came of it.
  let sent = 0
  // Replaces the method on the same object, so the running generation uses it from the next order
  // on.
  gateway.make = async (_order, _wish, noteTask) => {
    await noteTask('another')
    sent++
    throw new MediaFailure('the answer was lost', { code: 'OUTCOME_UNKNOWN' })
  }
  const lost = order(modelOf(generation, 'pelim', 'video'))
  // The second round gets the same answer from the remembered order, so `sent` stays at 1 although
  // the order was given twice.
  for (const _ of [1, 2]) expect(await generation.order(lost, allow)).toMatchObject({ code: 'OUTCOME_UNKNOWN' })
  expect([sent, shown().at(-1)?.state]).toEqual([1, 'failed'])
})

test('no redirect leads away from the service, and no file is endless', async () => {
  const { addProvider, services, start } = await open()
  await addProvider('https://api.x.ai/v1')
  const generation = start()
  // Plays the whole way of a picture: the order names a.png, a.png redirects to `location`, and
  // anything else answers with the bytes and the given headers.
  const lead = (location: string, headers: Readonly<Record<string, string>> = {}) =>
    services.answerWith(({ address }) => {
      if (address.endsWith('generations')) return { body: { data: [{ url: 'https://imgen.x.ai/a.png' }] } }
      if (address.endsWith('a.png')) return { status: 302, headers: { location }, body: '' }
      return { headers, body: PICTURE }
    })
  // Takes a new variant each time, so that no earlier outcome is handed out in place of a new
  // download.
  const make = (variant: number) => generation.order(order(modelOf(generation, 'mine'), {}, variant), allow)
  lead('https://elsewhere.example/b.png')
  expect(await make(1)).toMatchObject({ message: 'xAI 图像通道返回了不可信的图片地址' })
  lead('/b.png', { 'content-length': '99999999' })
  expect(await make(2)).toMatchObject({ message: expect.stringContaining('xAI 图片下载超过大小上限') })
  lead('/b.png')
  expect(await make(3)).toMatchObject({ ok: true })
})

// Sizes keep the ratio with both sides a multiple of 16: 7:4 gives 1680 by 960, which is 105 times
// 16 by 60 times 16. A pattern in the last column means that the ratio is refused with such words.
test.each([
  ['gpt-image-2', '21:9', '1904x816'],
  ['gpt-image-2', '7:4', '1680x960'],
  ['gpt-image-2', '2:3', '1024x1536'],
  ['gpt-image-2', 'auto', 'auto'],
  ['gpt-image-2', '4:1', /ratio of at most 3:1/],
  ['gpt-image-1.5', '16:9', /only 1:1, 3:2 and 2:3/],
  ['gpt-image-2', '16x9', /must be width:height/],
  ['gpt-image-2', '0:9', /must be positive/],
])('%s makes %s as %s', (model, ratio, size) => {
  if (typeof size === 'string') expect(aspectSize(model, ratio)).toBe(size)
  else expect(() => aspectSize(model, ratio)).toThrow(size)
})

test('a size has to fit the model', () => {
  expect(validateSize('gpt-image-2', '1024x1024')).toBe('1024x1024')
  // 1000 divided by 16 is 62.5, so gpt-image-2 refuses the size. For 'painter' no such rule is
  // known, and the same size passes unchanged.
  expect(() => validateSize('gpt-image-2', '1000x1000')).toThrow('multiples of 16')
  expect(validateSize('painter', '1000x1000')).toBe('1000x1000')
})
