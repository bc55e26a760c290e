import type { GithubConnection, GithubTokenSource } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { REQUEST_TIMEOUT_MS } from './limits'

export interface GithubCredential {
  readonly source: GithubTokenSource
  readonly token: string
}

export interface GithubConnectionOptions {
  readonly apiUrl: string
  /** The token of GitHub's own program. */
  readonly readGh: () => Promise<string | null>
  /** The one that the user has given to the app. */
  readonly readFallback: () => string | null
  readonly fetch: typeof globalThis.fetch
}

/** What is said of the connection, and the token that it stands on. Only the first is for the pages. */
export interface CheckedConnection {
  readonly connection: GithubConnection
  readonly credential: GithubCredential | null
}

/**
 * Who the user is to GitHub. A login that GitHub refuses makes way for a token that it knows: the program's login may have
 * ended long ago. Never fails.
 */
export async function githubConnection(options: GithubConnectionOptions): Promise<CheckedConnection> {
  const own = await options.readGh()
  const first = own ? await askWhoIAm({ source: 'gh-cli', token: own }, options) : undefined
  if (first && first.connection.status !== 'auth') return first
  const token = options.readFallback()
  if (token) return askWhoIAm({ source: 'token', token }, options)
  return first ?? { connection: { status: 'missing' }, credential: null }
}

export async function askWhoIAm(
  credential: GithubCredential,
  { apiUrl, fetch }: Pick<GithubConnectionOptions, 'apiUrl' | 'fetch'>,
): Promise<CheckedConnection> {
  const { source, token } = credential
  const failed = (status: 'auth' | 'forbidden' | 'network') => ({ connection: { source, status }, credential: null })
  try {
    const response = await fetch(`${apiUrl}/user`, {
      headers: { Authorization: `Bearer ${token}`, Accept: 'application/vnd.github+json' },
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
    if (!response.ok) {
      await response.body?.cancel()
      return failed(response.status === 401 ? 'auth' : response.status === 403 ? 'forbidden' : 'network')
    }
    const user: unknown = await response.json()
    const login = isRecord(user) ? user.login : undefined
    if (typeof login !== 'string' || !/^[A-Za-z0-9-]{1,39}$/.test(login)) return failed('network')
    return { connection: { source, status: 'connected', login }, credential }
  } catch {
    return failed('network')
  }
}
