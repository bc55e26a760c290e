import { createHash } from 'node:crypto'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { CatalogModel, CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import {
  describeImage,
  findImages,
  IMAGE_OMITTED,
  type VisionBackend,
  withImagesInWords,
} from '@marnu/model-bridges/images/index'
import type { BridgeLogger, FetchFunction, JsonObject } from '@marnu/model-bridges/types'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import { IMAGE_DESCRIPTION_PAUSE_MS, IMAGE_DESCRIPTION_TIMEOUT_MS, MAX_IMAGE_DESCRIPTIONS } from './limits'
import { upstreamModelId } from './routes/bridges'
import { providerRoutingForModel } from './routes/providerRouting'
import { readRouteHeaders } from './routes/routeCredentials'
import type { ModelProxyOptions } from './types'

export interface ImageRoute {
  readonly provider: CatalogProvider
  readonly agent: AgentKind
  readonly fetch: FetchFunction
}

export type PutImagesInWords = (body: JsonObject, route: ImageRoute, signal: AbortSignal) => Promise<JsonObject>

/**
 * Describes the images of a request to a model that sees none. Only another model of the same provider is asked: the images
 * go nowhere else than the request itself. Without one, a note says that an image is missing.
 */
export function createImagesInWords(
  options: Pick<ModelProxyOptions, 'accounts' | 'providers'>,
  log: Pick<BridgeLogger, 'warn'>,
): PutImagesInWords {
  /** A conversation sends its images again with every request. */
  const known = new BoundedMap<string, string>(MAX_IMAGE_DESCRIPTIONS)
  /** When the model that failed may be asked again. */
  const failed = new BoundedMap<string, number>(MAX_IMAGE_DESCRIPTIONS)

  return async (body, route, signal) => {
    const { images, question } = findImages(body)
    const backend = images.length && options.providers.describesImages() ? await findBackend(route, options) : undefined
    const describe = async (image: string) => {
      const key = createHash('sha256').update(image).digest('base64')
      const said = known.get(key)
      if (said || !backend) return said
      const attempt = `${key} ${backend.model} ${backend.baseUrl}`
      if (performance.now() < (failed.get(attempt) ?? 0)) return undefined
      const limited = AbortSignal.any([signal, timeLimit(IMAGE_DESCRIPTION_TIMEOUT_MS)])
      try {
        const description = await describeImage(backend, { image, question }, { fetch: route.fetch, signal: limited })
        const text = `[Image, described by another model]\n${description}`
        known.set(key, text)
        return text
      } catch (error) {
        signal.throwIfAborted()
        failed.set(attempt, performance.now() + IMAGE_DESCRIPTION_PAUSE_MS)
        log.warn('an image could not be described', { model: backend.model, err: errorText(error) })
        return undefined
      }
    }
    const words = new Map(await Promise.all(images.map(async (image) => [image, await describe(image)] as const)))
    return withImagesInWords(body, (image) => words.get(image ?? '') ?? IMAGE_OMITTED) ?? body
  }
}

async function findBackend(
  { provider, agent }: ImageRoute,
  options: Pick<ModelProxyOptions, 'accounts' | 'providers'>,
): Promise<VisionBackend | undefined> {
  const price = ({ cost }: CatalogModel) => cost?.input ?? Number.POSITIVE_INFINITY
  const seeing = (provider.models[agent] ?? []).filter(
    ({ supportsImageInput, disabled, status }) => supportsImageInput === true && !disabled && status !== 'retired',
  )
  const [model] = seeing.sort((a, b) => (price(a) < price(b) ? -1 : price(a) > price(b) ? 1 : 0))
  const routing = model && providerRoutingForModel(provider, agent, model.id)
  if (!model || !routing) return undefined
  const wireProtocol = routing.wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent]
  return {
    baseUrl: routing.upstream,
    ...(routing.requestPath ? { requestPath: routing.requestPath } : {}),
    model: upstreamModelId(model.id, routing.modelIdRewrite?.stripPrefix ?? ''),
    headers: await readRouteHeaders({ provider, agent, routing, protocol: wireProtocol }, options),
    wireProtocol,
  }
}
