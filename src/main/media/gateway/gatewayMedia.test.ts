import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { text as textOf } from 'node:stream/consumers'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeUserData } from '../../accounts/testAccounts'
import { ServerApiError } from '../../cloud'
import { type Fault, send } from '../../cloud/testing/faults'
import { createGatewayMediaState, gatewayMediaRoutes } from '../../cloud/testing/gatewayMedia'
import { type Routes, refuse } from '../../cloud/testing/state'
import type { GatewayCredentials, GatewayModelEntry } from '../../gateway/types'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { createMediaFiles } from '../mediaStore'
import type { MediaWish, PlacedOrder } from '../types'
import { createGatewayMedia, type GatewayMediaOptions } from './index'

async function serve(routes: Routes) {
  const asked: string[] = []
  const faults = new Map<string, Fault>()
  const server = http.createServer(async (message, response) => {
    const url = new URL(message.url ?? '/', 'http://gateway')
    const text = await textOf(message)
    asked.push(`${message.method} ${url.pathname}`)
    const { method = 'GET', headers } = message
    const request = { realm: 'global', path: url.pathname, query: url.searchParams, text, method, headers } as const
    await send(response, faults.get(`${method} ${url.pathname}`), () => {
      for (const [route, answer] of Object.entries(routes)) {
        const [, verb, path = ''] = /^(\w+) (.+)$/.exec(route) ?? []
        const found = verb === method && new RegExp(`^${path.replace(/:\w+/g, '([^/]+)')}$`).exec(url.pathname)
        if (found) return answer({ ...request, body: parseJsonRecord(text) ?? {} }, ...found.slice(1))
      }
      return refuse(404, 'NOT_FOUND')
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked, faults }
}

/** The gateway's media on a real database, with the stand-in for the cloud. `start` is one run of the app. */
async function openGatewayMedia() {
  const key = { current: 'key-1', given: 'key-1' as string | null }
  const gateway = {
    models: [] as Record<string, unknown>[],
    accepts: ({ authorization }: http.IncomingHttpHeaders) => authorization === `Bearer ${key.current}`,
  }
  const media = createGatewayMediaState(gateway)
  media.offer()
  const cloud = await serve({
    ...gatewayMediaRoutes(media, gateway),
    'GET /api/model-access/models': () => ({ body: { schemaVersion: 5, models: gateway.models } }),
  })
  const database = await createTestDatabase()
  onTestFinished(database.close)
  const files = createMediaFiles(makeUserData())
  const session = { mode: 'cloud', dataOwnerId: 'me', generation: 1 } as { mode: 'cloud' | 'signed-out' } & {
    dataOwnerId: string | null
    generation: number
  }
  const user = { id: 'person' }
  const disabled = { disabledProviders: {}, disabledModels: {} as Record<string, true> }
  const logged: unknown[] = []
  const credentials = (): GatewayCredentials | null =>
    key.given === null ? null : { baseUrl: cloud.url, apiKey: key.given }
  const owner = { isCurrent: () => true, db: database.client, push: () => {} }
  const tell = { credentials() {}, models(_: readonly GatewayModelEntry[]) {} }
  const options = {
    accounts: {
      getActiveAppSession: () => ({ ...session }),
      getAppCapabilities: () => ({ canUseMarnuGateway: session.mode === 'cloud' }),
    },
    captureOwner: () => owner,
    cloud: {
      async serverApiFetch(path: string) {
        const response = await fetch(cloud.url + path)
        const body = (await response.json()) as { readonly code: string }
        if (response.ok) return body
        throw new ServerApiError(body.code, response.status, body.code)
      },
      getAuthState: () => ({ user }),
      getActiveAuthRealm: () => 'global',
    },
    network: { fetch: globalThis.fetch, getClientEndpoint: () => cloud.url },
    gateway: {
      credentials,
      ready: async () => credentials(),
      async renew() {
        key.given = key.current
        return credentials()
      },
      onCredentialsChanged(listener: typeof tell.credentials) {
        tell.credentials = listener
        return () => {}
      },
      onModelsApplied(listener: typeof tell.models) {
        tell.models = listener
        return () => {}
      },
    },
    parseModels: (body: { readonly models: GatewayModelEntry[] }) => body.models,
    providers: {
      isConnected: () => false,
      catalog: {
        getActiveCatalog: () => ({ providers: [], presets: [] }),
        getModelVisibilityMirrorSnapshot: () => ({}),
        disableOverrides: { read: () => disabled },
      },
    },
    files,
  }
  async function start() {
    const source = await createGatewayMedia(options as unknown as GatewayMediaOptions)
    onTestFinished(source.dispose)
    const find = (modelId: string) => {
      const model = source.listModels().find((one) => one.modelId === modelId)
      if (!model) throw new Error(`there is no ${modelId}`)
      return model
    }
    const placed = (modelId: string): PlacedOrder<ReturnType<typeof find>> => {
      return { id: 'order', model: find(modelId), owner, signal: new AbortController().signal }
    }
    return {
      source,
      find,
      placed,
      /** The file, or the name by which it is asked for. */
      async make(modelId: string, wish: Partial<MediaWish> = {}) {
        let taskId = ''
        const whole = { prompt: 'a boat', pictures: [], ...wish }
        source.requireMakeable(find(modelId), whole)
        const file = await source.make(placed(modelId), whole, async (name) => {
          taskId = name
        })
        return { file, taskId }
      },
      fetchMade: (modelId: string, taskId: string) => source.fetchMade(placed(modelId), taskId),
    }
  }
  return { ...{ cloud, gateway, media, key, session, user, disabled, database, files, logged, tell, start } }
}

const picture = { bytes: Buffer.from('GIF89a picture'), mimeType: 'image/gif' }

test('agents are offered what can be made now, in words for their tools', async () => {
  const { start, gateway, disabled, media } = await openGatewayMedia()
  gateway.models.push(
    { ...gateway.models[0], id: 'studio/dear', availability: 'requires_payment' },
    { ...gateway.models[2], id: 'studio/nobody-knows-how' },
    { ...gateway.models[0], id: 'studio/off' },
    { ...gateway.models[0], id: 'studio/future' },
  )
  media.guides.push({ modelId: 'studio/future', guide: { schemaVersion: 2 } })
  disabled.disabledModels['pelim:off'] = true
  const { source, find } = await start()
  expect(source.listModels().map(({ modelId, route, supportsEdit }) => [modelId, route, supportsEdit])).toEqual([
    ['studio/painter', 'client', true],
    ['studio/sketcher', 'guide', false],
    ['studio/director', 'guide', true],
    ['studio/seedance-1-0', 'client', true],
    ['studio/happyhorse-1', 'client', true],
  ])
  expect(find('studio/director').options).toBe(
    'duration_seconds (5, 10), more.mood (calm, wild). Say all that is to be seen.',
  )
  expect(await source.callMarnuMedia({ action: 'list_models', capability: 'image.edit' })).toMatchObject({
    ok: true,
    models: [{ id: 'studio/painter', provider_id: 'pelim' }, { id: 'studio/future' }],
    unavailable: [{ modelId: 'studio/future', errorCode: 'CLIENT_UPGRADE_REQUIRED', retryable: false }],
  })
})

test('a sign-in tells the models, and nobody asks for them once more', async () => {
  const { cloud, gateway, key, tell, start } = await openGatewayMedia()
  const { source } = await start()
  const offered = () => source.listModels().map(({ modelId }) => modelId)
  const asked = () => cloud.asked.filter((one) => one === 'GET /api/model-access/models').length
  const [before, models] = [asked(), gateway.models as unknown as GatewayModelEntry[]]
  key.given = null
  tell.credentials()
  expect(offered()).toEqual([])
  key.given = 'key-1'
  tell.credentials()
  tell.models(models.slice(0, 1))
  await vi.waitFor(() => expect(offered()).toEqual(['studio/painter']))
  expect(asked()).toBe(before)
})

test('a film is ordered by its guide, and made once, though the app starts anew', async () => {
  const { start, media, files } = await openGatewayMedia()
  const first = await start()
  const { file, taskId } = await first.make('studio/director', {
    durationSeconds: 5,
    aspectRatio: '16:9',
    more: { mood: 'calm' },
  })
  expect([file, await first.fetchMade('studio/director', taskId)]).toEqual([null, null])
  first.source.dispose()
  const [sent] = media.paid
  expect(sent?.headers).toMatchObject({ authorization: 'Bearer key-1', 'x-film-async': 'enable' })
  // The guide knows no ratio.
  expect(JSON.parse(sent?.text ?? '')).toEqual({
    model: 'studio/director',
    prompt: 'a boat',
    duration: 5,
    mood: 'calm',
  })

  const second = await start()
  media.nextFiles.push('cut')
  media.finishFilms()
  await expect(second.fetchMade('studio/director', taskId)).rejects.toThrow('媒体结果暂时无法保存')
  // The address that was stored is gone, and the task names a new one.
  media.nextFiles.push('gone', 'elsewhere')
  expect(await second.fetchMade('studio/director', taskId)).toEqual(media.film)
  expect(await second.fetchMade('studio/director', taskId)).toEqual(media.film)
  expect(media.paid).toHaveLength(1)
  expect((await files.list()).files).toHaveLength(1)
})

test.each([
  ['studio/painter', 'POST /v1/images/generations', {}],
  ['studio/painter', 'POST /v1/images/edits', { pictures: [picture] }],
  ['studio/sketcher', 'POST /v1/sketches', {}],
])('a picture of %s comes by %s', async (modelId, address, wish) => {
  const { start, media, cloud } = await openGatewayMedia()
  const { make } = await start()
  expect((await make(modelId, wish)).file).toEqual(media.picture)
  expect(cloud.asked).toContain(address)
})

test.each([
  [
    'studio/seedance-1-0',
    {
      content: [
        { type: 'text', text: 'a boat' },
        {
          type: 'image_url',
          image_url: { url: expect.stringMatching(/^data:image\/gif;base64,/) },
          role: 'first_frame',
        },
      ],
      duration: 10,
      resolution: '720p',
      ratio: '16:9',
    },
  ],
  [
    'studio/happyhorse-1',
    {
      input: { prompt: 'a boat', img_url: expect.stringMatching(/^data:image\/gif;base64,/) },
      parameters: { duration: 10, resolution: '720P' },
    },
  ],
])('a film of %s needs no guide', async (modelId, body) => {
  const { start, media } = await openGatewayMedia()
  const first = await start()
  const { taskId } = await first.make(modelId, { pictures: [picture], resolution: '720p', durationSeconds: 10 })
  expect(JSON.parse(media.paid[0]?.text ?? '')).toEqual({ model: modelId, ...body })
  first.source.dispose()
  media.finishFilms()
  expect(await (await start()).fetchMade(modelId, taskId)).toEqual(media.film)
  media.refusal = 'It shows somebody.'
  await expect(first.fetchMade(modelId, taskId)).rejects.toMatchObject({
    name: 'MediaFailure',
    message: 'art: video task failed: It shows somebody.',
  })
})

async function prepare({ start }: Awaited<ReturnType<typeof openGatewayMedia>>) {
  const { source } = await start()
  const { callMarnuMedia: call } = source
  const model = { capability: 'video.generate', modelId: 'studio/director', providerId: 'pelim' } as const
  const prepared = await call({ action: 'prepare', ...model })
  if (!prepared.ok) throw new Error(prepared.message)
  const invocationId = prepared.invocation_id
  return {
    ...{ source, prepared, invocationId },
    execute: (body: unknown = { prompt: 'a boat' }) => call({ action: 'execute', invocationId, body }),
    status: () => call({ action: 'status', invocationId }),
  }
}

test('whoever calls twice gets one film', async () => {
  const app = await openGatewayMedia()
  const { prepared, execute, status } = await prepare(app)
  expect(prepared).toMatchObject({ ok: true, input_schema: { required: ['prompt'] } })
  await Promise.all([execute(), execute()])
  await execute()
  expect(app.media.paid).toHaveLength(1)
  app.media.finishFilms()
  const ends = await Promise.all([status(), status(), status()])
  expect(ends[0]).toMatchObject({ ok: true, status: 'complete', media: [{ kind: 'video', mimeType: 'video/mp4' }] })
  expect(new Set(ends.map((end) => JSON.stringify(end))).size).toBe(1)
})

test('an app that ends while it sends says that nobody knows what came of it', async () => {
  const app = await openGatewayMedia()
  const { source, invocationId, execute } = await prepare(app)
  app.gateway.accepts = () => {
    source.dispose()
    return true
  }
  expect(await execute()).toMatchObject({ ok: false, retryable: true })
  const next = await app.start()
  const end = { ok: false, errorCode: 'OUTCOME_UNKNOWN', retryable: false }
  const ask = { invocationId, body: { prompt: 'a boat' } }
  expect(await next.source.callMarnuMedia({ action: 'status', ...ask })).toMatchObject(end)
  expect(await next.source.callMarnuMedia({ action: 'execute', ...ask })).toMatchObject(end)
  expect(app.media.paid).toHaveLength(1)
})

test.each<[string, (app: Awaited<ReturnType<typeof openGatewayMedia>>) => void, string]>([
  [
    'signs out',
    ({ session }) => Object.assign(session, { mode: 'signed-out', dataOwnerId: null }),
    'CONNECTION_UNAVAILABLE',
  ],
  ['is somebody else', ({ user }) => Object.assign(user, { id: 'other' }), 'ACCOUNT_CHANGED'],
  ['has no key', ({ key }) => Object.assign(key, { given: null }), 'CONNECTION_UNAVAILABLE'],
  [
    'switches the model off',
    ({ disabled }) => Object.assign(disabled.disabledModels, { 'pelim:studio/director': true }),
    'MODEL_NOT_AVAILABLE',
  ],
])('nothing is sent for a user who %s after it was prepared', async (_, change, errorCode) => {
  const app = await openGatewayMedia()
  const { execute } = await prepare(app)
  change(app)
  expect(await execute()).toMatchObject({ ok: false, errorCode, retryable: false })
  expect(app.media.paid).toEqual([])
})

test('a switch of accounts in the middle ends the call, and the film stays with whoever ordered it', async () => {
  const app = await openGatewayMedia()
  const { invocationId, execute, status } = await prepare(app)
  await execute()
  app.media.finishFilms()
  const keep = app.files.keep
  const switched = vi.fn(() => Object.assign(app.session, { generation: 2 }))
  Object.assign(app.files, {
    keep: (...args: Parameters<typeof keep>) => {
      switched()
      return keep(...args)
    },
  })
  expect(await status()).toMatchObject({ ok: false, errorCode: 'ACCOUNT_CHANGED' })
  expect(switched).toHaveBeenCalledOnce()
  const { source } = await app.start()
  const again = await source.callMarnuMedia({ action: 'status', invocationId })
  expect(again).toMatchObject({ ok: true, status: 'complete' })
  app.user.id = 'other'
  const { source: others } = await app.start()
  const refused = { ok: false, errorCode: 'INVOCATION_NOT_FOUND' }
  expect(await others.callMarnuMedia({ action: 'status', invocationId })).toMatchObject(refused)
})

test.each([
  'http://192.168.1.1/film.mp4',
  'https://10.0.0.1/film.mp4',
  'https://[::ffff:127.0.0.1]/film.mp4',
  'https://169.254.169.254/latest',
  'https://router.local/film.mp4',
  'https://localhost/film.mp4',
  'http://files.example/film.mp4',
  'https://user:word@files.example/film.mp4',
  'file:///etc/passwd',
])('a file at %s is never asked for', async (address) => {
  const app = await openGatewayMedia()
  const { execute, status } = await prepare(app)
  await execute()
  app.media.finishFilms()
  app.media.fileAddress = address
  expect(await status()).toMatchObject({ ok: false, errorCode: 'MEDIA_ADDRESS_REFUSED' })
  expect(app.cloud.asked.filter((asked) => asked.includes('/files/'))).toEqual([])
})

test.each([
  ['studio/painter', 'POST /v1/images/generations'],
  ['studio/sketcher', 'POST /v1/sketches'],
  ['studio/director', 'POST /v1/films'],
  ['studio/seedance-1-0', 'POST /contents/generations/tasks'],
])(
  'an order of %s whose answer is lost may have been made; one that comes too often was not',
  async (modelId, address) => {
    const { cloud, start } = await openGatewayMedia()
    const { make } = await start()
    cloud.faults.set(address, { kind: 'status', status: 504 })
    await expect(make(modelId)).rejects.toMatchObject({ code: 'OUTCOME_UNKNOWN' })
    cloud.faults.set(address, { kind: 'status', status: 429 })
    await expect(make(modelId)).rejects.toMatchObject({ code: expect.stringMatching(/REFUSED$/) })
  },
)

test('a refused key is renewed once, before anything is lost', async () => {
  const app = await openGatewayMedia()
  const { make } = await app.start()
  app.key.current = 'key-2'
  expect((await make('studio/sketcher')).file).toEqual(app.media.picture)
  app.key.current = 'key-3'
  expect((await make('studio/painter')).file).toEqual(app.media.picture)
  expect(app.media.paid).toHaveLength(2)
})

test('what a model refuses is told without what the answer repeats', async () => {
  const app = await openGatewayMedia()
  const { execute, status } = await prepare(app)
  await execute()
  app.media.refusal = `No: Bearer ${'a'.repeat(24)} at https://signed.example/x?sig=1`
  const end = { ok: false, message: 'No: Bearer [已脱敏] at [已脱敏 URL]', retryable: false }
  expect(await status()).toMatchObject(end)
  expect(await status()).toMatchObject(end)
})
