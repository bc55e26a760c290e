import type { GatewayAccess, GatewayCredentials } from '../../../gateway/types'
import { MediaInvocationError } from '../failures'

/**
 * Asks the gateway in the name of the account. A key that it refuses is renewed once; no key ever goes to another server
 * than the one that it opens.
 */
export function createGatewayFetch(
  fetch: typeof globalThis.fetch,
  gateway: Pick<GatewayAccess, 'ready' | 'renew'>,
): typeof globalThis.fetch {
  return async (input, init) => {
    const { origin } = new URL(String(input))
    const opens = (found: GatewayCredentials | null): found is GatewayCredentials =>
      found !== null && new URL(found.baseUrl).origin === origin
    const send = ({ apiKey }: GatewayCredentials) => {
      const headers = new Headers(init?.headers)
      headers.set('authorization', `Bearer ${apiKey}`)
      return fetch(input, { ...init, headers, redirect: 'manual' })
    }
    const found = await gateway.ready(init?.signal ?? undefined)
    if (!opens(found)) {
      throw new MediaInvocationError('CONNECTION_UNAVAILABLE', 'Marnu AI 连接尚未就绪，请先完成登录')
    }
    const response = await send(found)
    if (response.status !== 401) return response
    const renewed = await gateway.renew(found.apiKey)
    if (!opens(renewed)) return response
    await response.body?.cancel()
    return send(renewed)
  }
}
