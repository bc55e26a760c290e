import { push, request } from './define'
import type { LoginPage, ProviderLoginResult } from './providers'

/** "gh-cli": the login of GitHub's own program. "token": one that the user has given to the app. */
export type GithubTokenSource = 'gh-cli' | 'token'

/** "auth": GitHub doesn't know the token any more. "forbidden": it may not ask who the user is. */
export type GithubConnection =
  | { readonly status: 'missing' }
  | { readonly status: 'connected'; readonly source: GithubTokenSource; readonly login: string }
  | { readonly status: 'auth' | 'forbidden' | 'network'; readonly source: GithubTokenSource }

/** While GitHub's program is fetched, and once it waits for the user. */
export type GithubLoginStep =
  { readonly kind: 'installing'; readonly percent: number } | ({ readonly kind: 'page' } & LoginPage)

/** Why GitHub's program has not even asked the user, by the names that installations of other programs have, too. */
export type GithubLoginObstacle = 'unsupported' | 'release-unavailable' | 'install-failed' | 'start-failed'

export type GithubLoginResult =
  ProviderLoginResult | { readonly ok: false; readonly reason: GithubLoginObstacle | 'late' }

/** A pull request that a message of the session names. */
export interface SessionPullRequest {
  readonly sessionId: string
  /** Lower case, like `repo`. */
  readonly owner: string
  readonly repo: string
  readonly prNumber: number
  readonly url: string
}

export interface PullRequestStatus {
  readonly state: string
  readonly draft: boolean
  readonly merged: boolean
  readonly merged_at: string | null
  readonly title: string
  readonly html_url: string
  readonly branch: string
  /** Threads of the review that nobody has resolved; null when they could not be counted. */
  readonly unresolved_count: number | null
  /** What the checks of its last commit say; null without any. */
  readonly checks: 'passed' | 'failed' | 'running' | null
}

/** The connection to GitHub, and the pull requests that sessions name. */
export const githubChannels = {
  github: {
    connection: request<() => GithubConnection>('github:connection'),
    /** Keeps the token when GitHub knows it. */
    saveToken: request<(token: string) => GithubConnection>('github:save-token'),
    removeToken: request<() => GithubConnection>('github:remove-token'),
    /** By GitHub's own program, which is fetched first where there is none. An earlier attempt ends. */
    logIn: request<() => GithubLoginResult>('github:log-in'),
    cancelLogin: request<() => void>('github:cancel-login'),
    onLoginStep: push<GithubLoginStep>('github:login-step'),
  },
  pullRequests: {
    /** Those of all sessions, the last named first. */
    list: request<() => readonly SessionPullRequest[]>('pull-requests:list'),
    /** Looks for new ones in a session; `onChanged` tells of them. */
    scan: request<(sessionId: string) => void>('pull-requests:scan'),
    /** By their addresses; null for what GitHub doesn't tell. */
    statuses:
      request<(urls: readonly string[]) => Readonly<Record<string, PullRequestStatus | null>>>(
        'pull-requests:statuses',
      ),
    onChanged: push<{ readonly sessionId: string }>('pull-requests:changed'),
  },
}
