import { recordOf } from '@marnu/maker-shared/records'
import type { AccessTokens } from '../../cloud'
import type { Clock } from '../../foundation/clock'
import { CREDENTIAL_REFRESH_MARGIN_MS } from './limits'
import { type AskShares, fetchIdentityCard, rethrowProviderShareError, SHARES_PATH } from './shareService'

/** How the services and relays of another region call what a guest shows them. */
export const GUEST_SCHEME = 'ProviderShareGuest'

/** The service of another region, which knows no account of the user's: it is told who they are by their own. */
export interface ForeignRegion {
  /** The base address of its service for shared providers. */
  readonly server: string
  /** Asks there without any account. */
  readonly ask: (path: string, options: Parameters<AskShares>[2]) => Promise<unknown>
}

export type GuestTokens = Pick<AccessTokens, 'ready'>

/** Lets the user be a guest in another region. */
export function createGuestCredential(askOwn: AskShares, { server, ask }: ForeignRegion, clock: Clock) {
  let known: { readonly value: string; readonly expiresAt: number } | undefined
  let asking: Promise<string> | undefined

  async function fetchCredential(): Promise<string> {
    const identityCard = await fetchIdentityCard(askOwn, 'guest-credential', server)
    const options = { method: 'POST', body: { identityCard }, redactErrorDetails: true } as const
    const answer = await ask(`${SHARES_PATH}/guest-credentials`, options).catch(rethrowProviderShareError)
    const { credential, expiresAt } = recordOf(answer)
    if (typeof credential !== 'string' || !credential || typeof expiresAt !== 'number') {
      throw new Error('the other region lets no guest in')
    }
    known = { value: credential, expiresAt }
    return credential
  }
  function renew(): Promise<string> {
    asking ??= fetchCredential().finally(() => {
      asking = undefined
    })
    return asking
  }
  const current = async () =>
    known && known.expiresAt - clock.now() > CREDENTIAL_REFRESH_MARGIN_MS ? known.value : renew()

  const askShares: AskShares = async (service, path, options) =>
    service === 'account'
      ? askOwn(service, path, options)
      : ask(path, { ...options, headers: { authorization: `${GUEST_SCHEME} ${await current()}` } })
  const tokens: GuestTokens = { ready: async () => ({ value: await current(), renew }) }
  return { askShares, tokens }
}
