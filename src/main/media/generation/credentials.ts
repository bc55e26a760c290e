/*
 * Gives out the way to a model's service with headers read afresh at each call, from the active
 * catalog and then from the login or the stored keys, so a changed key counts from the next call
 * on. The credential is awaited while the connection is being put together, so a failure there
 * rejects and the caller gets no connection at all.
 */
import type { HeaderMap, Secrets } from '../../accounts/types'
import { providerRequestHeaders } from '../../providers'
import type { Providers } from '../../providers/types'
import { MediaFailure } from './answers'
import type { Connection } from './connection'
import { type MediaProtocol, type OwnMediaModel, placeOf } from './mediaModels'

export interface ConnectionOptions {
  readonly providers: Pick<Providers, 'catalog' | 'readLoginHeaders'>
  readonly secrets: Pick<Secrets, 'providerKeys' | 'readCustomProviderKey'>
  readonly fetch: typeof globalThis.fetch
}

/** The way to the service of a model, with the key or login of this moment. */
export function createConnections({ providers, secrets, fetch }: ConnectionOptions) {
  async function readCredential({ providerId, protocol, agent, baseUrl }: OwnMediaModel): Promise<HeaderMap> {
    const provider = providers.catalog.getActiveCatalog().providers.find(({ id }) => id === providerId)
    // A provider that has left the catalog leaves `auth` undefined and passes over the address
    // check, so it ends as NOT_CONNECTED and not as CONNECTION_CHANGED.
    const { auth, source, routing } = provider ?? {}
    // What opens one server is never sent to another.
    if (provider && placeOf(provider)?.service.baseUrl !== baseUrl) {
      const message = '视频连接或账号已改变，本次操作已停止；请恢复原连接后查询原任务'
      throw new MediaFailure(message, { code: 'CONNECTION_CHANGED' })
    }
    // A login without headers falls through to the failure at the end; no stored key is tried in
    // its place.
    if (auth?.method === 'oauth') {
      const headers = await providers.readLoginHeaders(providerId, agent)
      if (headers) return headers
    } else if (auth) {
      // What an organisation manages has a key for pictures alone.
      const key =
        source === 'builtin'
          ? secrets.providerKeys.get(providerId)
          : (source === 'organization' && secrets.readCustomProviderKey(providerId, 'image')) ||
            secrets.readCustomProviderKey(providerId, agent)
      const headers = providerRequestHeaders({
        wireProtocol: protocol === 'gemini-images' ? 'google-generative-ai' : 'openai-chat',
        upstream: baseUrl,
        apiKey: key?.trim() || null,
        ...(routing?.[agent]?.headerOverride && { headers: routing[agent].headerOverride }),
      })
      // A provider of method 'none' may go without headers. For the others an empty set means that
      // no key was found.
      if (auth.method === 'none' || Object.keys(headers).length) return headers
    }
    throw new MediaFailure(missingCredential(protocol, auth?.method), { code: 'NOT_CONNECTED' })
  }

  function missingCredential(protocol: MediaProtocol, method: string | undefined): string {
    if (!protocol.startsWith('xai')) {
      return 'The provider has no key or login any more. The user can connect it in the settings.'
    }
    return method === 'apiKey'
      ? 'xAI 图像 API key 已不可用,请到设置中重新配置'
      : 'xAI 图像通道缺少可用凭证,请配置 xAI API key 或登录 SuperGrok'
  }

  return async (model: OwnMediaModel, signal: AbortSignal): Promise<Connection> => ({
    brand: model.providerName,
    baseUrl: model.baseUrl,
    headers: await readCredential(model),
    fetch,
    signal,
  })
}
