import { randomBytes } from 'node:crypto'
import type { GhostOauthDeclaration } from '@marnu/maker-shared/ghosts/manifest'
import { errorCode } from '../../foundation/errorCode'
import { createChallenge } from '../../foundation/loginChallenge'
import { awaitCode } from '../../foundation/loopbackCode'
import { findPortOwner } from './portOwner'
import type { OauthClient, TokenBundle } from './service'

/** The address that authors register with the service: this path at 127.0.0.1, at the port of the manifest. */
const REDIRECT_PATH = '/callback'

/** Another program waits where the service would lead back to. It is the user's: nobody ends it for a plug-in. */
export class PortInUseError extends Error {
  readonly port: number
  readonly program: string | null

  constructor(port: number, program: string | null) {
    super(`port ${port} is used by ${program ?? 'another program'}`)
    this.port = port
    this.program = program
  }
}

export interface BrowserSignIn {
  readonly oauth: GhostOauthDeclaration
  readonly client: OauthClient
  readonly openPage: (address: string) => Promise<unknown>
  readonly signal: AbortSignal
}

/** Lets the user sign in with his own browser, and gets the tokens for the code that it brings back. */
export async function signInWithBrowser(
  { oauth, client, openPage, signal }: BrowserSignIn,
  requestTokens: (fields: Readonly<Record<string, string>>) => Promise<TokenBundle>,
): Promise<TokenBundle> {
  const { redirectPort, pkce = true } = oauth
  const state = randomBytes(24).toString('base64url')
  const { verifier, challenge } = createChallenge()
  const fixed = { path: REDIRECT_PATH, state, ...(redirectPort && { port: redirectPort }) }
  const callback = await awaitCode(signal, fixed).catch(async (error) => {
    if (!redirectPort || errorCode(error) !== 'EADDRINUSE') throw error
    throw new PortInUseError(redirectPort, await findPortOwner(redirectPort))
  })
  try {
    const fields = { client_id: client.id, redirect_uri: callback.address, state }
    const proof = { code_challenge: challenge, code_challenge_method: 'S256' }
    await openPage(authorizeAddress(oauth, { ...fields, ...(pkce && proof) }))
    return await requestTokens({
      grant_type: 'authorization_code',
      code: await callback.code,
      redirect_uri: callback.address,
      ...(pkce && { code_verifier: verifier }),
    })
  } finally {
    callback.close()
  }
}

/** What the app adds holds over what the manifest says. */
function authorizeAddress(oauth: GhostOauthDeclaration, own: Readonly<Record<string, string>>): string {
  const { authorizeUrl, scopes = [], scopeDelimiter = ' ', extraAuthorizeParams = {} } = oauth
  const url = new URL(authorizeUrl)
  const scope = scopes.length ? { scope: scopes.join(scopeDelimiter) } : {}
  const fields = { ...extraAuthorizeParams, response_type: 'code', ...scope, ...own }
  for (const [name, value] of Object.entries(fields)) url.searchParams.set(name, value)
  return url.href
}
