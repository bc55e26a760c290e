import { textOf } from '@marnu/maker-shared/records'
import { hostMatches, parseProviderUrl } from '@marnu/model-providers/addresses'
import { timeLimit } from '../../foundation/timeLimit'
import { askService } from './loginRequests'
import type { LoginTools } from './types'

export interface XaiEndpoints {
  readonly authorize: string
  readonly token: string
  readonly device: string
}

/** Nobody waits long for what is known anyway. */
const DISCOVERY_LIMIT_MS = 5_000
const OIDC_DISCOVERY_URL = 'https://auth.x.ai/.well-known/openid-configuration'
const FALLBACK: XaiEndpoints = {
  authorize: 'https://auth.x.ai/oauth2/authorize',
  token: 'https://auth.x.ai/oauth2/token',
  device: 'https://auth.x.ai/oauth2/device/code',
}

function isXaiAddress(address: string): boolean {
  const url = parseProviderUrl(address)
  return url?.protocol === 'https:' && hostMatches(url.hostname, 'x.ai')
}

/** Where xAI signs people in, as it says itself. Nobody else gets what belongs to a login, whatever it says. */
export async function resolveEndpoints(tools: Pick<LoginTools, 'fetch'>, signal?: AbortSignal): Promise<XaiEndpoints> {
  try {
    const limit = timeLimit(DISCOVERY_LIMIT_MS)
    const patience = signal ? AbortSignal.any([signal, limit]) : limit
    const { status, body } = await askService(tools, OIDC_DISCOVERY_URL, {}, patience)
    const [authorize, token] = [textOf(body.authorization_endpoint), textOf(body.token_endpoint)]
    const device = textOf(body.device_authorization_endpoint) ?? FALLBACK.device
    if (status < 300 && authorize && token && [authorize, token, device].every(isXaiAddress)) {
      return { authorize, token, device }
    }
  } catch {
    signal?.throwIfAborted()
    // Out of reach or unreadable: the addresses that it has always had.
  }
  return FALLBACK
}
