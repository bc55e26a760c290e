import { randomBytes } from 'node:crypto'
import { textOf } from '@marnu/maker-shared/records'
import { createChallenge } from '../../foundation/loginChallenge'
import { blobFromTokenResponse, LOGIN_LIMIT_MS, postForm, refusalOf, type ServiceAnswer } from './loginRequests'
import { pollForTokens, safePage, USUAL_PAUSE_MS } from './polling'
import type { LoginService, LoginTokens } from './types'

const CODE_ADDRESS = 'https://api.minimax.io/oauth/code'
const TOKEN_ADDRESS = 'https://api.minimax.io/oauth/token'

/** Nearly a device login, but with answers of its own: a pending one is no error, and times come in milliseconds. */
export function minimaxLogin(clientId: string): LoginService {
  return {
    domains: ['api.minimax.io'],
    async signIn({ signal, onPage }, tools) {
      const { verifier, challenge } = createChallenge()
      const state = randomBytes(16).toString('base64url')
      const begun = await postForm(
        tools,
        CODE_ADDRESS,
        {
          response_type: 'code',
          client_id: clientId,
          scope: 'group_id profile model.completion',
          code_challenge: challenge,
          code_challenge_method: 'S256',
          state,
        },
        { signal },
      )
      const { user_code, verification_uri, interval, expired_in } = begun.body
      const userCode = textOf(user_code)
      if (!userCode) throw refusalOf(begun)
      if (begun.body.state !== state) throw new Error('the answer belongs to another login')
      onPage({ address: safePage(textOf(verification_uri)), userCode })
      const now = tools.now()
      const endsAt = Math.min(endOf(expired_in, now) ?? Number.POSITIVE_INFINITY, now + LOGIN_LIMIT_MS)
      const pauseMs = typeof interval === 'number' && interval > 0 ? interval : USUAL_PAUSE_MS
      const fields = {
        grant_type: 'urn:ietf:params:oauth:grant-type:user_code',
        client_id: clientId,
        user_code: userCode,
        code_verifier: verifier,
      }
      return pollForTokens({ pauseMs, endsAt, signal }, tools, async () => {
        const answer = await postForm(tools, TOKEN_ADDRESS, fields, { signal })
        return answer.body.status === 'pending' ? 'authorization_pending' : tokensOf(answer, tools.now())
      })
    },
    async renew(refreshToken, tools) {
      const fields = { grant_type: 'refresh_token', client_id: clientId, refresh_token: refreshToken }
      return tokensOf(await postForm(tools, TOKEN_ADDRESS, fields), tools.now(), refreshToken)
    },
  }
}

function tokensOf(answer: ServiceAnswer, now: number, former?: string): LoginTokens {
  const end = endOf(answer.body.expired_in, now)
  return { ...blobFromTokenResponse(answer, now, { refreshToken: former }), ...(end ? { expires_at: end } : {}) }
}

/** Seconds from now, or a time: nobody waits for half a century. */
function endOf(value: unknown, now: number): number | undefined {
  if (typeof value !== 'number' || value <= 0) return undefined
  return value > now / 2 ? value : now + value * 1000
}
