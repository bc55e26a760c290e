import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { Accounts } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { LoginEndedError } from './loginRequests'
import type { LoginService, LoginTokens, LoginTools } from './types'

/** A token is renewed a little before it ends, so that no request is on its way with one that has ended. */
const RENEWAL_LEAD_MS = 60_000

export interface LoginTokenOptions {
  readonly accounts: Pick<Accounts, 'activeOwnerScopeKey' | 'isOwnerScopeCurrent' | 'secrets'>
  readonly services: ReadonlyMap<string, LoginService>
  readonly tools: LoginTools
  /** The service takes the login no more. */
  readonly onEnded: (providerId: string) => void
  readonly log: Logger
}

/** The tokens of the active owner's logins, each valid for as long as its service renews it. */
export function createLoginTokens({ accounts, services, tools, onEnded, log }: LoginTokenOptions) {
  const { genericOAuthSecretIo: store } = accounts.secrets
  /** A second renewal would spoil the first: most services take each refresh token once. */
  const renewals = new Map<string, Promise<LoginTokens | null>>()
  /** What came of the last renewal that a refusal has caused. */
  const replacements = new Map<string, string>()

  function read(providerId: string): LoginTokens | null {
    try {
      return parseTokens(store.readStrict(providerId))
    } catch (error) {
      log.warn('a login can not be read', { providerId, error: errorText(error) })
      return null
    }
  }

  function write(providerId: string, tokens: LoginTokens): void {
    if (!store.write(providerId, JSON.stringify(tokens))) throwIpcError('INTERNAL', 'the login could not be stored')
  }

  /** What is asked is answered to the owner of this moment only. */
  function captureOwner() {
    const scope = accounts.activeOwnerScopeKey()
    return () => {
      if (!accounts.isOwnerScopeCurrent(scope)) throwIpcError('PRECONDITION_FAILED', 'the data owner changed')
    }
  }

  /** Null when only the user can begin a new login; fails when a later try may do. */
  async function askForNext(providerId: string, tokens: LoginTokens): Promise<LoginTokens | null> {
    const { renew: ask } = services.get(providerId) ?? {}
    if (!ask || !tokens.refresh_token) return null
    const assertOwner = captureOwner()
    try {
      const next = await ask(tokens.refresh_token, tools)
      assertOwner()
      // The user may have signed out, or in again, meanwhile.
      if (read(providerId)?.refresh_token !== tokens.refresh_token) return read(providerId)
      const { scope, identity } = tokens
      const known = { ...(scope && { scope }), ...(identity && { identity }) }
      write(providerId, { ...known, ...next })
      return next
    } catch (error) {
      log.warn('a login could not be renewed', { providerId, error: errorText(error) })
      if (!(error instanceof LoginEndedError)) {
        // The agent shows this, and the service's own words may repeat what it was sent.
        throw new Error(`the login of '${providerId}' could not be renewed for the moment`)
      }
      onEnded(providerId)
      return null
    }
  }

  function renew(providerId: string, tokens: LoginTokens): Promise<LoginTokens | null> {
    const key = `${accounts.activeOwnerScopeKey()}\n${providerId}`
    const renewal = renewals.get(key) ?? askForNext(providerId, tokens).finally(() => renewals.delete(key))
    renewals.set(key, renewal)
    return renewal
  }

  return {
    read,
    write,
    captureOwner,
    async current(providerId: string): Promise<LoginTokens | null> {
      const tokens = read(providerId)
      const left = (tokens?.expires_at ?? Number.POSITIVE_INFINITY) - tools.now()
      if (!tokens || left > RENEWAL_LEAD_MS) return tokens
      const renewal = renew(providerId, tokens)
      if (left <= 0) return renewal
      return (await renewal.catch(() => null)) ?? tokens
    },
    /** Gets another token for one that the service takes no more. When that is refused as well, only the user can help. */
    async replace(providerId: string, refused: string): Promise<void> {
      const tokens = read(providerId)
      if (tokens?.access_token !== refused) return
      const isHopeless = replacements.get(providerId) === refused || !tokens.refresh_token
      if (isHopeless || !services.get(providerId)?.renew) return onEnded(providerId)
      const next = await renew(providerId, tokens)
      if (next) replacements.set(providerId, next.access_token)
    },
  }
}

function parseTokens(text: string | null): LoginTokens | null {
  const { access_token, refresh_token, expires_at, obtained_at, scope, identity } = parseJsonRecord(text) ?? {}
  const accessToken = textOf(access_token)
  if (!accessToken) return null
  const texts = { refresh_token: textOf(refresh_token), scope: textOf(scope), identity: textOf(identity) }
  return {
    access_token: accessToken,
    ...Object.fromEntries(Object.entries(texts).filter(([, value]) => value)),
    ...(typeof expires_at === 'number' ? { expires_at } : {}),
    ...(typeof obtained_at === 'number' ? { obtained_at } : {}),
  }
}
