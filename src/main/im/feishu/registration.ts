/*
 * Asks the service for a new app and follows the request to its end. A first request brings a code
 * and a page; the page goes to the caller at once, while `poll` keeps asking with the code in the
 * background. Both use `ask` and share `region`, which `poll` may change on the way. An abort ends
 * requests and pauses alike and makes `end` reject, whereas expiry and refusal are ordinary
 * results.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { timeLimit } from '../../foundation/timeLimit'
import { type FeishuCredentials, REGIONS, type Region } from './api'

const REQUEST_MS = 30_000
const USUAL_LIFE_S = 300
const USUAL_INTERVAL_S = 5
const PAGE_HOSTS = /\.(?:feishu\.cn|larksuite\.com)$/

export interface Registration {
  /** The page on which the user agrees. */
  readonly address: string
  /** The app that the service has made, or how it came to nothing. */
  readonly end: Promise<RegistrationEnd>
}

export type RegistrationEnd =
  | { readonly kind: 'made'; readonly credentials: FeishuCredentials; readonly ownerId: string | undefined }
  | { readonly kind: 'expired' }
  | { readonly kind: 'refused'; readonly reason: string }

/** Has the service make an app for the user, who agrees in the browser or on the phone. */
export async function requestAppRegistration(
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<Registration> {
  let region: Region = 'feishu'
  async function ask(fields: Readonly<Record<string, string>>): Promise<JsonRecord> {
    const response = await fetch(`${REGIONS[region].accounts}/oauth/v1/app/registration`, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(fields).toString(),
      signal: AbortSignal.any([signal, timeLimit(REQUEST_MS)]),
    })
    const answer = recordOf(parseJsonRecord(await readBoundedText(response, 65_536)))
    // What still waits comes with status 400, too.
    if (!response.ok && !answer.error) throw new Error(`the service answers ${response.status}`)
    return answer
  }

  const begun = await ask({
    action: 'begin',
    archetype: 'PersonalAgent',
    auth_method: 'client_secret',
    request_user_info: 'open_id',
  })
  const reason = textOf(begun.error_description) ?? textOf(begun.error)
  if (reason) throw new Error(reason)
  const [device_code, page] = [textOf(begun.device_code), textOf(begun.verification_uri_complete)]
  if (!device_code || !page) throw new Error('app registration begin succeeded but missing device_code or address')
  const { protocol, hostname, href: address } = new URL(page)
  // The pattern wants a dot before the domain and nothing after it, so only subdomains match.
  if (protocol !== 'https:' || !PAGE_HOSTS.test(hostname)) throw new Error('the page lies at another service')
  // `||` also covers a missing life, zero and what is no number: they give 300 seconds.
  const life = Number(begun.expire_in ?? begun.expires_in) || USUAL_LIFE_S

  async function poll(code: string): Promise<RegistrationEnd> {
    const until = Date.now() + life * 1000
    // Each `slow_down` lengthens all later pauses: 5 seconds become 10, then 15.
    let pause = Number(begun.interval) || USUAL_INTERVAL_S
    while (Date.now() < until) {
      await wait(pause * 1000, undefined, { signal })
      const answer = await ask({ action: 'poll', device_code: code }).catch((): JsonRecord => ({})) // the next one may get through
      // The `catch` above swallows an abort as well, so it has to be thrown again here.
      signal.throwIfAborted()
      const { tenant_brand, open_id } = recordOf(answer.user_info)
      const [appId, appSecret] = [textOf(answer.client_id), textOf(answer.client_secret)]
      // An answer with this brand is read no further, even if it holds credentials. The same code
      // is asked for at the other region after the next pause, and the credentials then carry
      // `lark`. The check of `region` lets this happen once.
      if (tenant_brand === 'lark' && region === 'feishu') region = 'lark'
      else if (appId && appSecret) {
        return { kind: 'made', credentials: { appId, appSecret, region }, ownerId: textOf(open_id) }
      } else if (answer.error === 'slow_down') pause += 5
      else if (answer.error === 'expired_token') return { kind: 'expired' }
      else if (answer.error && answer.error !== 'authorization_pending') {
        // A pending answer, or an empty one after a failed request, matches no branch and the loop
        // goes on.
        return { kind: 'refused', reason: textOf(answer.error_description) ?? String(answer.error) }
      }
    }
    return { kind: 'expired' }
  }
  return { address, end: poll(device_code) }
}
