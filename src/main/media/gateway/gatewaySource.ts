import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { encodeMediaPreference, mediaCapabilityOf } from '@marnu/maker-shared/mediaPreferences'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { isRecord } from '@marnu/maker-shared/records'
import type { GatewayAccess } from '../../gateway/types'
import type { Providers } from '../../providers/types'
import { MediaFailure } from '../generation'
import { codeOf } from '../generation/answers'
import { dataUrlOf, imageFields } from '../generation/openaiImages'
import type { MediaFiles } from '../mediaStore'
import type { MediaModel, MediaSource, MediaWish, PlacedOrder } from '../types'
import { GatewayHttpError } from './clients/gatewayHttp'
import type { MarnuProxyMediaService } from './clients/mediaService'
import { pollUntilDone } from './clients/videoRegistry'
import { downloadMedium } from './download'
import { MediaInvocationError } from './failures'
import { CAPABILITIES_OF, type GuideOperation } from './guides/types'
import type { FailedCall } from './invocations/results'
import type { CallOutcome } from './invocations/runInvocations'
import { FILM_TIMEOUT_MS, MAX_MEDIUM_BYTES } from './limits'
import type { CallMarnuMedia } from './marnuMedia'
import { shownGatewayModels } from './models/availableModels'
import type { KnownModels } from './models/knownModels'
import { deriveMarnuMediaConfig } from './models/mediaConfig'
import { bodyOfWish, describeOptions } from './wishBody'

/** A model of the company's gateway. */
export interface GatewayMediaModel extends MediaModel {
  /** "guide": as the cloud describes it. "client": by a protocol that the app knows itself. */
  readonly route: 'guide' | 'client'
}

export interface GatewaySourceOptions {
  readonly providers: Pick<Providers, 'catalog'>
  readonly gateway: Pick<GatewayAccess, 'credentials' | 'ready'>
  readonly known: KnownModels
  readonly call: CallMarnuMedia
  readonly service: () => MarnuProxyMediaService
  readonly fetch: typeof globalThis.fetch
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
}

const KINDS = ['image', 'video'] as const
type Kind = (typeof KINDS)[number]

const CLIENT_OPTIONS: Readonly<Record<Kind, string>> = {
  image: 'size (as 1536x1024), aspect_ratio, quality (low, medium, high)',
  video: 'aspect_ratio, resolution, duration_seconds',
}

/** Pictures and films by the company's gateway, for agents. */
export function createGatewaySource(options: GatewaySourceOptions): MediaSource<GatewayMediaModel> {
  const { providers, gateway, known, call, service, fetch, files } = options

  function routeOf(kind: Kind, modelId: string): GatewayMediaModel['route'] | undefined {
    // The app's own client knows more of this protocol than a guide tells.
    if (kind === 'image' && known.isForImageClient(modelId)) return 'client'
    if (findOperations(kind, modelId).length) return 'guide'
    const { errorCode = 'GUIDE_NOT_AVAILABLE' } = known.unavailability(modelId) ?? {}
    if (errorCode !== 'GUIDE_NOT_AVAILABLE') return undefined
    if (kind === 'image') return 'client'
    const { videoRegistry } = service()
    videoRegistry.include(modelId)
    return videoRegistry.hasAlias(modelId) ? 'client' : undefined
  }

  const findOperations = (kind: Kind, modelId: string): readonly GuideOperation[] =>
    Object.values(CAPABILITIES_OF[kind]).flatMap((capability) => known.findOperation(modelId, capability) ?? [])

  function listKind(kind: Kind): readonly GatewayMediaModel[] {
    const shown = shownGatewayModels(providers, known.list()).filter(({ mode }) => mode === `${kind}_generation`)
    const routes = new Map(shown.map(({ id }) => [id, routeOf(kind, id)]))
    const provider = { id: GATEWAY_PROVIDER_ID, models: { [kind]: shown } }
    const { models } = deriveMarnuMediaConfig([provider], kind, {
      isDisabled: (_, id) => routes.get(id) === undefined,
      isShown: () => true,
      supportsEdit(_, id) {
        const takesPictures = shown.find((model) => model.id === id)?.modalities.input.includes('image') === true
        return routes.get(id) === 'guide'
          ? known.findOperation(id, CAPABILITIES_OF[kind].withPictures) !== undefined
          : takesPictures
      },
    })
    const { catalog } = providers
    const { name = 'Marnu AI' } =
      catalog.getActiveCatalog().providers.find(({ id }) => id === GATEWAY_PROVIDER_ID) ?? {}
    return models.flatMap(({ id: modelId, label, supportsEdit }) => {
      const route = routes.get(modelId)
      const [operation] = findOperations(kind, modelId)
      if (!route) return []
      return {
        ...{ kind, modelId, supportsEdit, route, name: label, providerName: name, providerId: GATEWAY_PROVIDER_ID },
        id: encodeMediaPreference(GATEWAY_PROVIDER_ID, modelId),
        source: 'gateway',
        options: route === 'guide' && operation ? describeOptions(operation) : CLIENT_OPTIONS[kind],
      }
    })
  }

  function requireOperation({ kind, modelId }: GatewayMediaModel, wish: MediaWish): GuideOperation {
    const operation = known.findOperation(modelId, mediaCapabilityOf(kind, wish.pictures))
    if (operation) return operation
    const message = wish.pictures.length ? 'This model takes no pictures.' : 'This model only changes pictures.'
    throw new MediaFailure(message, { code: 'INVALID_ARGS' })
  }

  /** The file that an invocation has made; null while it is at work. */
  async function readMade(outcome: CallOutcome): Promise<Buffer | null> {
    if (!outcome.ok) throw failureOf(outcome)
    if (outcome.status === 'pending') return null
    const [first] = 'media' in outcome && Array.isArray(outcome.media) ? outcome.media : []
    const blob = isRecord(first) && typeof first.url === 'string' ? parseBlobUrl(first.url) : null
    const bytes = blob && (await readBoundedFileFollowLinks(files.pathOf(blob), MAX_MEDIUM_BYTES).catch(() => null))
    if (bytes) return bytes
    throw new MediaFailure('What was made is no longer there.')
  }

  async function makeByGuide(
    { model }: PlacedOrder<GatewayMediaModel>,
    wish: MediaWish,
    noteTask: (taskId: string) => Promise<void>,
  ): Promise<Buffer | null> {
    const { modelId, providerId, kind } = model
    const operation = requireOperation(model, wish)
    const prepared = await call({
      action: 'prepare',
      capability: mediaCapabilityOf(kind, wish.pictures),
      modelId,
      providerId,
    })
    if (!prepared.ok) throw failureOf({ ...prepared, retryable: false })
    const pictures = await Promise.all(wish.pictures.map(({ bytes, mimeType }) => files.keep(bytes, mimeType)))
    const addresses = pictures.map(({ url }) => url)
    const body = bodyOfWish({ ...operation, inputSchema: prepared.input_schema }, wish, addresses)
    await noteTask(prepared.invocation_id)
    return readMade(await call({ action: 'execute', invocationId: prepared.invocation_id, body }))
  }

  async function makeByClient(
    { model: { kind, modelId }, signal }: PlacedOrder<GatewayMediaModel>,
    wish: MediaWish,
    noteTask: (taskId: string) => Promise<void>,
  ): Promise<Buffer | null> {
    const { makeImage, videoRegistry } = service()
    if (kind === 'image') return makeImage(modelId, wish, signal)
    videoRegistry.include(modelId)
    const provider = videoRegistry.resolve(modelId)
    const { prompt, durationSeconds: duration, resolution, aspectRatio: ratio, pictures } = wish
    const images = pictures.map(dataUrlOf)
    const request = { model: modelId, prompt, duration, resolution, ratio, images, refMode: 'frames' } as const
    await noteTask(await provider.submit(request, signal))
    return null
  }

  async function awaitFilm({ model: { modelId }, signal }: PlacedOrder<GatewayMediaModel>, taskId: string) {
    const { baseUrl } = (await gateway.ready(signal)) ?? {}
    if (!baseUrl) throw new MediaFailure('Marnu AI 连接尚未就绪，请先完成登录', { code: 'NOT_CONNECTED' })
    const { videoRegistry } = service()
    videoRegistry.include(modelId)
    const task = { providerId: videoRegistry.resolve(modelId).id, taskId }
    const { url } = await pollUntilDone(videoRegistry, task, modelId, { timeoutMs: FILM_TIMEOUT_MS, signal })
    return downloadMedium(url, { fetch, baseUrl, signal })
  }

  return {
    id: 'gateway',
    listModels: () => (gateway.credentials() ? KINDS.flatMap(listKind) : []),
    onModelsChanged: known.onChanged,
    requireMakeable(model, wish) {
      const { route, kind, modelId } = model
      if (wish.pictures.length && !model.supportsEdit) {
        throw new MediaFailure('This model takes no pictures.', { code: 'INVALID_ARGS' })
      }
      if (route === 'client' && kind === 'image') imageFields(modelId, wish)
      if (route === 'guide') {
        const names = wish.pictures.map((_, index) => `picture ${index + 1}`)
        bodyOfWish(requireOperation(model, wish), wish, names)
      }
    },
    async make(order, wish, noteTask) {
      const make = order.model.route === 'guide' ? makeByGuide : makeByClient
      return asFailure(make(order, wish, noteTask), { isOrder: true })
    },
    async fetchMade(order, taskId) {
      if (order.model.route === 'client') return asFailure(awaitFilm(order, taskId))
      return readMade(await call({ action: 'status', invocationId: taskId }))
    },
    dispose() {},
  }
}

/** Codes after which the order goes on once there is a connection again. */
const WAITING: Readonly<Record<string, string>> = {
  CONNECTION_UNAVAILABLE: 'NOT_CONNECTED',
  CONNECTION_INVALID: 'NOT_CONNECTED',
  ACCOUNT_CHANGED: 'NOT_CONNECTED',
  CONNECTION_REFUSED: 'LOGIN_REFUSED',
}
/** The medium is there, and only couldn't be had. */
const PASSING = ['MEDIA_DOWNLOAD_FAILED', 'MEDIA_MATERIALIZATION_FAILED']

function failureOf({ errorCode, message, retryable }: Pick<FailedCall, 'errorCode' | 'message' | 'retryable'>): Error {
  if (retryable || PASSING.includes(errorCode)) return new Error(message)
  return new MediaFailure(message, { code: WAITING[errorCode] ?? errorCode })
}

async function asFailure<T>(work: Promise<T>, { isOrder = false } = {}): Promise<T> {
  try {
    return await work
  } catch (error) {
    if (error instanceof GatewayHttpError) {
      const { status, message } = error
      const isRefusal = status >= 400 && status < 500 && status !== 408 && status !== 429
      // Whoever only asks how it goes asks again.
      if (!isOrder && !isRefusal) throw error
      throw new MediaFailure(message, { code: status < 300 ? 'OUTCOME_UNKNOWN' : codeOf(status) })
    }
    if (!(error instanceof MediaInvocationError)) throw error
    throw failureOf({ errorCode: error.code, message: error.message, retryable: false })
  }
}
