/*
 * Finds the address and key for the provider that a guide names, and turns the guide's path into a
 * full address at that gateway. The checks on provider and account come before the wait for
 * credentials, so a call that can't succeed fails early, each case with its own error.
 */
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import type { Accounts } from '../../../accounts/types'
import type { GatewayAccess, GatewayCredentials } from '../../../gateway/types'
import { MediaInvocationError } from '../failures'

export interface ConnectionOptions {
  readonly accounts: Pick<Accounts, 'getAppCapabilities'>
  readonly gateway: Pick<GatewayAccess, 'ready'>
}

const unavailable = (message: string) => new MediaInvocationError('CONNECTION_UNAVAILABLE', message)

/** The way to the service that a guide names, with the key of this moment. */
export async function resolveConnection(
  { accounts, gateway }: ConnectionOptions,
  providerId: string,
  signal?: AbortSignal,
): Promise<GatewayCredentials> {
  if (providerId !== GATEWAY_PROVIDER_ID) {
    const message = `当前 Marnu 版本没有注册媒体连接 ${JSON.stringify(providerId)}`
    throw new MediaInvocationError('CONNECTION_NOT_SUPPORTED', message)
  }
  if (!accounts.getAppCapabilities().canUseMarnuGateway) throw unavailable('当前账号不能使用 Marnu AI 网关')
  const found = await gateway.ready(signal)
  // Trimmed before the test, so a key or address of mere blanks counts as missing.
  const [baseUrl, apiKey] = [found?.baseUrl.trim(), found?.apiKey.trim()]
  if (!baseUrl || !apiKey) throw unavailable('Marnu AI 连接尚未就绪，请先完成登录')
  if (!parseProviderUrl(baseUrl)) throw new MediaInvocationError('CONNECTION_INVALID', 'Marnu AI endpoint 不合法')
  return { baseUrl, apiKey }
}

/** The path of a guide on the gateway's origin, whatever path the gateway's own address has. */
export function requestUrl(baseUrl: string, path: string): string {
  if (!path.startsWith('/') || path.startsWith('//') || path.includes('://')) {
    throw new MediaInvocationError('GUIDE_INVALID', '调用说明包含不安全的请求路径')
  }
  const { origin } = new URL(baseUrl)
  // The URL parser reads a backslash as a slash: "/\a.example" passes the tests above but resolves
  // to the host a.example. That is why the origin is compared once more after parsing.
  const url = new URL(path, origin)
  if (url.origin === origin) return url.href
  throw new MediaInvocationError('GUIDE_INVALID', '调用说明的请求路径越出 Gateway origin')
}
