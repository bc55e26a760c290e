import { textOf } from '@marnu/maker-shared/records'
import { createChallenge } from '../../foundation/loginChallenge'
import { awaitCode } from '../../foundation/loopbackCode'
import { timeLimit } from '../../foundation/timeLimit'
import { askService, LOGIN_LIMIT_MS, refusalOf } from './loginRequests'
import type { LoginService } from './types'

/** OpenRouter makes a key for the app once the user agrees in the browser. */
export const openRouterLogin: LoginService = {
  domains: ['openrouter.ai'],
  givesKey: true,
  async signIn({ signal, onPage }, tools) {
    const { verifier, challenge } = createChallenge()
    const callback = await awaitCode(AbortSignal.any([signal, timeLimit(LOGIN_LIMIT_MS)]))
    try {
      const page = new URL('https://openrouter.ai/auth')
      page.searchParams.set('callback_url', callback.address)
      page.searchParams.set('code_challenge', challenge)
      page.searchParams.set('code_challenge_method', 'S256')
      onPage({ address: page.href })
      await tools.openPage(page.href)
      const code = await callback.code
      const answer = await askService(
        tools,
        'https://openrouter.ai/api/v1/auth/keys',
        {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: 'S256' }),
        },
        signal,
      )
      const key = textOf(answer.body.key)
      if (answer.status >= 400 || !key) throw refusalOf(answer)
      return { access_token: key }
    } finally {
      callback.close()
    }
  },
}
