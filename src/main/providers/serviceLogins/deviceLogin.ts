import { textOf } from '@marnu/maker-shared/records'
import { createChallenge } from '../../foundation/loginChallenge'
import { blobFromTokenResponse, LOGIN_LIMIT_MS, postForm, refusalOf, type ServiceAnswer } from './loginRequests'
import { pollForTokens, safePage, USUAL_PAUSE_MS } from './polling'
import type { LoginService } from './types'

const GRANT = 'urn:ietf:params:oauth:grant-type:device_code'

interface DeviceLogin extends Pick<LoginService, 'domains' | 'headers'> {
  readonly codeAddress: string
  readonly tokenAddress: string
  readonly clientId: string
  readonly scope: string
  /** The header that carries the refresh token, where the body may not. */
  readonly refreshHeader?: string
  /** How long a token lasts whose service doesn't say it; without this, for good. */
  readonly usualLifeMs?: number
}

/** The user confirms the login on any device, by a code. */
export function deviceLogin(login: DeviceLogin): LoginService {
  const { domains, headers, codeAddress, tokenAddress, clientId, scope, refreshHeader, usualLifeMs } = login
  return {
    domains,
    ...(headers ? { headers } : {}),
    async signIn({ signal, onPage }, tools) {
      const { verifier, challenge } = createChallenge()
      const proof = { code_challenge: challenge, code_challenge_method: 'S256' }
      const begun = await postForm(tools, codeAddress, { client_id: clientId, scope, ...proof }, { signal })
      const { deviceCode, userCode, address, pauseMs, endsAt } = readDeviceCode(begun, tools.now())
      onPage({ address, userCode })
      const fields = { grant_type: GRANT, client_id: clientId, device_code: deviceCode, code_verifier: verifier }
      return pollForTokens({ pauseMs, endsAt, signal }, tools, async () => {
        const answer = await postForm(tools, tokenAddress, fields, { signal })
        const { error } = answer.body
        return error === 'slow_down' || error === 'authorization_pending'
          ? error
          : blobFromTokenResponse(answer, tools.now(), { usualLifeMs })
      })
    },
    async renew(refreshToken, tools) {
      const fields = { grant_type: 'refresh_token', client_id: clientId }
      const answer = refreshHeader
        ? await postForm(tools, tokenAddress, fields, { headers: { [refreshHeader]: refreshToken } })
        : await postForm(tools, tokenAddress, { ...fields, refresh_token: refreshToken })
      return blobFromTokenResponse(answer, tools.now(), { refreshToken, usualLifeMs })
    },
  }
}

function readDeviceCode(answer: ServiceAnswer, now: number) {
  const { device_code, user_code, verification_uri, verification_uri_complete, interval, expires_in } = answer.body
  const [deviceCode, userCode] = [textOf(device_code), textOf(user_code)]
  if (answer.status >= 400 || !deviceCode || !userCode) throw refusalOf(answer)
  const lifeMs = typeof expires_in === 'number' && expires_in > 0 ? expires_in * 1000 : LOGIN_LIMIT_MS
  return {
    deviceCode,
    userCode,
    address: safePage(textOf(verification_uri_complete) ?? textOf(verification_uri)),
    pauseMs: typeof interval === 'number' && interval > 0 ? interval * 1000 : USUAL_PAUSE_MS,
    endsAt: now + Math.min(lifeMs, LOGIN_LIMIT_MS),
  }
}
