import type { LoginAnswer } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import { runCaptchaChallenge } from './challenge'

const ASKS_FOR_CAPTCHA = new Set(['CAPTCHA_REQUIRED', 'CAPTCHA_INVALID'])

/**
 * Has a code sent with which the user signs in. Where the service wants to know that they are human, they show that first.
 * Null when they would rather not.
 */
export async function requestLoginCode(kind: 'email', identifier: string): Promise<LoginAnswer | null> {
  const ask = (captchaToken?: string) =>
    hostBridge.account.login.act({ type: 'request-code', kind, identifier, ...(captchaToken && { captchaToken }) })
  const answer = await ask()
  if (answer.success || !ASKS_FOR_CAPTCHA.has(answer.code)) return answer
  const token = await runCaptchaChallenge(kind)
  return token === null ? null : ask(token)
}
