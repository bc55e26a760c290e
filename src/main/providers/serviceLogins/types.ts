import type { CustomProviderModel } from '@marnu/maker-shared/channels/providers'
import type { HeaderMap } from '../../accounts/types'
import type { LoginWatch, UsageReport } from '../types'

/** What a service has given the user's login, as it lies in the secret store. */
export interface LoginTokens {
  readonly access_token: string
  /** Gets the next access token. */
  readonly refresh_token?: string
  /** In milliseconds; missing for a token that lasts. */
  readonly expires_at?: number
  readonly obtained_at?: number
  readonly scope?: string
  /** Whose login it is, as far as the service says. */
  readonly identity?: string
}

export interface LoginTools {
  readonly fetch: typeof globalThis.fetch
  readonly openPage: (address: string) => Promise<unknown>
  readonly wait: (ms: number, signal: AbortSignal) => Promise<unknown>
  readonly now: () => number
}

/** A service that lets the user sign in, where others want a key. */
export interface LoginService {
  /** Only servers of these domains get the tokens. */
  readonly domains: readonly string[]
  signIn(watch: LoginWatch, tools: LoginTools): Promise<LoginTokens>
  /** The same by a code, which the user can type on any device. */
  signInWithCode?(watch: LoginWatch, tools: LoginTools): Promise<LoginTokens>
  renew?(refreshToken: string, tools: LoginTools): Promise<LoginTokens>
  /** What the service wants beside the token. */
  readonly headers?: Readonly<Record<string, string>>
  /** Where this login finds its models, when the preset doesn't know it. */
  addressFor?(tokens: LoginTokens): string | undefined
  /** The models of the account behind the login, where it has a list of its own. Null: the login is another one now. */
  listModels?(
    proof: HeaderMap,
    tools: LoginTools,
    isCurrent: () => boolean,
  ): Promise<readonly CustomProviderModel[] | null>
  /** What is used of the plan behind the login. `proof` are the headers that prove it. */
  readUsage?(proof: HeaderMap, tools: LoginTools): Promise<UsageReport>
  /** The login ends with a lasting key, which is used like one that the user has typed. */
  readonly givesKey?: true
}
