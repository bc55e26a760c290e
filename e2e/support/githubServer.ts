/*
 * Answers the app's requests to GitHub from two collections that the test can fill and read: pull
 * requests in a map and issues in a list. A request is recorded first, then its token is turned
 * into a login, and then its path decides the answer. Issues that the app creates join the same
 * list, so a later search finds them. The helpers at the end shape the stored entries into the
 * answers for reviews, searches and issues.
 */
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Service } from '../../src/main/foundation/network/serviceProxy.testing'

export interface ScriptedPullRequest {
  readonly title: string
  readonly state: 'open' | 'closed'
  readonly draft?: boolean
  readonly merged?: boolean
  /**
   * Left out, the pull request has no check result at all, which the answer gives as null.
   */
  readonly checks?: 'SUCCESS' | 'FAILURE' | 'PENDING'
  readonly unresolved?: number
}

export interface ScriptedIssue {
  /** Such as "acme/garden". */
  readonly repository: string
  readonly title: string
  readonly author: string
  readonly body?: string
  readonly labels?: readonly string[]
  readonly isPullRequest?: boolean
}

export interface GithubServer {
  readonly url: string
  /** The same for whoever comes by its name. */
  readonly serve: Service
  /** What was asked for, and with which token. */
  readonly requests: { readonly path: string; readonly token: string }[]
  /** By path, such as "acme/garden/7". */
  readonly pulls: Map<string, ScriptedPullRequest>
  /** Their numbers begin with 1. Who writes one labels it only in repositories of his own. */
  readonly issues: ScriptedIssue[]
  close(): Promise<void>
}

/** As much of GitHub as the app asks of it, on loopback. Who comes with one of these tokens is its user. */
export async function githubServer(users: Readonly<Record<string, string>>): Promise<GithubServer> {
  const requests: GithubServer['requests'] = []
  const pulls: GithubServer['pulls'] = new Map()
  const issues: GithubServer['issues'] = []
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const path = request.url ?? ''
    const token = request.headers.authorization?.replace('Bearer ', '') ?? ''
    // Recorded before the token is checked, so a test also sees the requests that are refused.
    requests.push({ path, token })
    let body = ''
    for await (const part of request) body += part
    const answer = (status: number, value: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    const login = users[token]
    // An unknown or missing token ends here, so what follows can rely on a login.
    if (!login) return answer(401, { message: 'Bad credentials' })
    if (path === '/user') return answer(200, { login })
    if (path === '/graphql') {
      const { owner, repo, number } = JSON.parse(body).variables
      // A pull request that isn't in the map still gets a review here, with no open threads and no
      // checks. Only the path for single pull requests below answers 404.
      return answer(200, { data: { repository: { pullRequest: reviewOf(pulls.get(`${owner}/${repo}/${number}`)) } } })
    }
    const { pathname, searchParams } = new URL(path, 'http://x')
    const [, repository] = /^\/repos\/([^/]+\/[^/]+)\/issues$/.exec(pathname) ?? []
    if (repository && request.method === 'POST') {
      const { title, body: text, labels = [] } = JSON.parse(body)
      if (!title) return answer(422, { message: 'Validation Failed', errors: [{ message: 'title is missing' }] })
      // For the login `ada`, `ada/garden` is her own and keeps the labels, while `acme/garden`
      // drops them without an error. The slash keeps `adam/garden` from counting as hers.
      const isOwn = repository.startsWith(`${login}/`)
      issues.push({ repository, title, author: login, body: text, labels: isOwn ? labels : [] })
      // Nothing is awaited between the push and this, so the last place is still that of the new
      // issue.
      return answer(201, issueOf(issues, issues.length - 1))
    }
    if (pathname === '/search/issues') {
      const found = searchIssues(issues, searchParams.get('q') ?? '', login)
      if (!found) return answer(422, { message: "Query must include 'is:issue' or 'is:pull-request'" })
      return answer(200, { total_count: found.length, items: found.map((place) => issueOf(issues, place)) })
    }
    const [, owner, repo, number] = /^\/repos\/([^/]+)\/([^/]+)\/pulls\/(\d+)$/.exec(path) ?? []
    // A path that doesn't match leaves all three parts undefined, so the lookup finds nothing and
    // the answer is 404. Requests that no branch above has taken end this way too.
    const pull = pulls.get(`${owner}/${repo}/${number}`)
    if (!pull) return answer(404, { message: 'Not Found' })
    const { title, state, draft = false, merged = false } = pull
    return answer(200, { title, state, draft, merged, merged_at: null, html_url: 'https://x', head: { ref: 'b' } })
  }
  const server = http.createServer(serve)
  // Port 0 lets the system choose a free one, which `url` reads once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    serve,
    requests,
    pulls,
    issues,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        // `close` waits for open connections, and clients may keep theirs alive. Ending them lets
        // the promise resolve soon.
        server.closeAllConnections()
      }),
  }
}

function reviewOf(pull: ScriptedPullRequest | undefined) {
  // With `unresolved: 2` the answer has three threads, two open and one resolved, so whoever
  // counts threads without looking at `isResolved` gets a wrong number.
  const threads = Array.from({ length: pull?.unresolved ?? 0 }, () => ({ isResolved: false }))
  const statusCheckRollup = pull?.checks ? { state: pull.checks } : null
  return {
    reviewThreads: { nodes: [...threads, { isResolved: true }], pageInfo: { hasNextPage: false, endCursor: null } },
    commits: { nodes: [{ commit: { statusCheckRollup } }] },
  }
}

/** The places of those that the query names; nothing where GitHub wants to know what is looked for. */
function searchIssues(issues: readonly ScriptedIssue[], query: string, login: string): readonly number[] | undefined {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  // The first word of this kind decides between issues and pull requests. Without one the result
  // is undefined, which becomes a 422, unlike an empty list, which is a search without hits.
  const kind = words.find((word) => /^is:(?:issue|pr|pull-request)$/.test(word))
  if (!kind) return undefined
  return issues.flatMap(({ repository, title, author, isPullRequest = false }, place) => {
    const isMeant = words.every((word) => {
      const [, name, value = ''] = /^(repo|author|is):(.+)$/.exec(word) ?? []
      if (name === 'repo') return repository.toLowerCase() === value
      if (name === 'author') return author.toLowerCase() === (value === '@me' ? login.toLowerCase() : value)
      // Any `is:` word passes here, such as `is:open`, since all issues are given out as open. The
      // kind is checked below.
      return name === 'is' || title.toLowerCase().includes(word)
    })
    return isMeant && isPullRequest === (kind !== 'is:issue') ? [place] : []
  })
}

function issueOf(issues: readonly ScriptedIssue[], place: number) {
  // The number is the place plus one, so the first issue is number 1. Entries must keep their
  // places, or numbers already given out would point to others.
  const { repository = '', title, author, body = '', labels = [], isPullRequest } = issues[place] ?? {}
  const html_url = `https://github.com/${repository}/${isPullRequest ? 'pull' : 'issues'}/${place + 1}`
  return {
    ...{ number: place + 1, title, body, html_url, state: 'open', comments: 0, user: { login: author } },
    labels: labels.map((name) => ({ name })),
    repository_url: `https://api.github.com/repos/${repository}`,
    ...(isPullRequest && { pull_request: { merged_at: null } }),
  }
}
