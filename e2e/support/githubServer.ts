import http from 'node:http'
import type { AddressInfo } from 'node:net'

export interface ScriptedPullRequest {
  readonly title: string
  readonly state: 'open' | 'closed'
  readonly draft?: boolean
  readonly merged?: boolean
  readonly checks?: 'SUCCESS' | 'FAILURE' | 'PENDING'
  readonly unresolved?: number
}

export interface GithubServer {
  readonly url: string
  /** What was asked for, and with which token. */
  readonly requests: { readonly path: string; readonly token: string }[]
  /** By path, such as "acme/garden/7". */
  readonly pulls: Map<string, ScriptedPullRequest>
  close(): Promise<void>
}

/** As much of GitHub as the app asks of it, on loopback. Who comes with one of these tokens is its user. */
export async function githubServer(users: Readonly<Record<string, string>>): Promise<GithubServer> {
  const requests: GithubServer['requests'] = []
  const pulls: GithubServer['pulls'] = new Map()
  const server = http.createServer(async (request, response) => {
    const path = request.url ?? ''
    const token = request.headers.authorization?.replace('Bearer ', '') ?? ''
    requests.push({ path, token })
    let body = ''
    for await (const part of request) body += part
    const answer = (status: number, value: unknown) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
    const login = users[token]
    if (!login) return answer(401, { message: 'Bad credentials' })
    if (path === '/user') return answer(200, { login })
    if (path === '/graphql') {
      const { owner, repo, number } = JSON.parse(body).variables
      return answer(200, { data: { repository: { pullRequest: reviewOf(pulls.get(`${owner}/${repo}/${number}`)) } } })
    }
    const [, owner, repo, number] = /^\/repos\/([^/]+)\/([^/]+)\/pulls\/(\d+)$/.exec(path) ?? []
    const pull = pulls.get(`${owner}/${repo}/${number}`)
    if (!pull) return answer(404, { message: 'Not Found' })
    const { title, state, draft = false, merged = false } = pull
    return answer(200, { title, state, draft, merged, merged_at: null, html_url: 'https://x', head: { ref: 'b' } })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    pulls,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

function reviewOf(pull: ScriptedPullRequest | undefined) {
  const threads = Array.from({ length: pull?.unresolved ?? 0 }, () => ({ isResolved: false }))
  const statusCheckRollup = pull?.checks ? { state: pull.checks } : null
  return {
    reviewThreads: { nodes: [...threads, { isResolved: true }], pageInfo: { hasNextPage: false, endCursor: null } },
    commits: { nodes: [{ commit: { statusCheckRollup } }] },
  }
}
