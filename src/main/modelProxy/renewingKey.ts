import type { RouteCredentials } from './types'
import type { SendUpstream } from './upstream'

/** Where a refused key can be renewed, the request goes once more with the new one, and the agent hears of nothing. */
export function renewingKey(
  send: SendUpstream,
  providerId: string | undefined,
  { renewKey }: Pick<RouteCredentials, 'renewKey'>,
): SendUpstream {
  if (!providerId) return send
  return async (address, init) => {
    const answer = await send(address, init)
    const [, key] = /^Bearer (.+)$/.exec(String(init.headers.authorization ?? '')) ?? []
    if (answer.status !== 401 || !key) return answer
    const renewed = await renewKey(providerId, key)
    if (!renewed || init.signal?.aborted) return answer
    answer.discard()
    const headers = Object.entries(init.headers).map(([name, value]) => [
      name,
      typeof value === 'string' ? value.replace(key, () => renewed) : value,
    ])
    return send(address, { ...init, headers: Object.fromEntries(headers) })
  }
}
