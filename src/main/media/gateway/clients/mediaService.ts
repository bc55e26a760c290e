import { errorText } from '../../../foundation/errorCode'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import { parseResponse } from '../../generation/answers'
import { dataUrlOf, imageFields } from '../../generation/openaiImages'
import type { MediaWish } from '../../types'
import { downloadMedium } from '../download'
import { MediaInvocationError } from '../failures'
import { formBodyOf } from '../invocations/formBody'
import { MAX_ANSWER_BYTES, SUBMIT_TIMEOUT_MS } from '../limits'
import { createGatewayVideoProviders, VideoProviderRegistry } from './videoRegistry'

const GENERATE_PATH = '/v1/images/generations'
const EDIT_PATH = '/v1/images/edits'
const EDITED = [{ bodyField: 'image', formField: 'image[]', kind: 'image', maxItems: 16 }] as const

export interface MediaServiceOptions {
  readonly baseUrl: () => string
  /** In the name of the account. */
  readonly askGateway: typeof globalThis.fetch
  readonly fetch: typeof globalThis.fetch
  readonly isModelDisabled: (modelId: string) => boolean
  readonly log: Logger
}

export type MarnuProxyMediaService = ReturnType<typeof createMarnuProxyMediaService>

/** The gateway's fixed clients: pictures by OpenAI's protocol, and the families of film models. */
function createMarnuProxyMediaService(baseUrl: string, options: MediaServiceOptions) {
  const { askGateway, fetch, isModelDisabled } = options
  return {
    videoRegistry: createVideoRegistry(baseUrl, options),
    /** With pictures in the wish, these are changed. */
    async makeImage(model: string, wish: MediaWish, signal: AbortSignal): Promise<Buffer> {
      if (isModelDisabled(model)) {
        throw new MediaInvocationError('MODEL_NOT_AVAILABLE', '图像模型已在设置中停用,本次生成已取消')
      }
      const fields = imageFields(model, wish)
      const image = wish.pictures.map(dataUrlOf)
      const response = await askGateway(baseUrl + (image.length ? EDIT_PATH : GENERATE_PATH), {
        method: 'POST',
        signal: AbortSignal.any([signal, timeLimit(SUBMIT_TIMEOUT_MS)]),
        ...(image.length
          ? { body: formBodyOf({ ...fields, image }, EDITED) }
          : { headers: { 'content-type': 'application/json' }, body: JSON.stringify(fields) }),
      })
      const { data } = await parseResponse(response, { model, brand: 'Marnu AI' }, MAX_ANSWER_BYTES)
      const [{ b64_json: text, url }] = data
      if (typeof text === 'string' && text) return Buffer.from(text, 'base64')
      if (typeof url === 'string' && url) return downloadMedium(url, { fetch, baseUrl, signal })
      throw new MediaInvocationError('MEDIA_RESULT_INVALID', '图片通道返回为空')
    },
  }
}

function createVideoRegistry(baseUrl: string, { askGateway, log }: MediaServiceOptions): VideoProviderRegistry {
  if (!baseUrl.trim()) return new VideoProviderRegistry()
  try {
    return new VideoProviderRegistry(createGatewayVideoProviders({ baseUrl, fetch: askGateway, logger: log }))
  } catch (error) {
    const reason = { error: errorText(error) }
    log.warn('Gateway video providers unavailable during registry initialization', reason)
    return new VideoProviderRegistry()
  }
}

/** The one service, built anew once the gateway has another address. */
export function createMediaServiceHolder(options: MediaServiceOptions): () => MarnuProxyMediaService {
  let current: { readonly baseUrl: string; readonly service: MarnuProxyMediaService } | undefined
  return () => {
    const baseUrl = options.baseUrl()
    if (current?.baseUrl !== baseUrl) {
      current = { baseUrl, service: createMarnuProxyMediaService(baseUrl, options) }
    }
    return current.service
  }
}
