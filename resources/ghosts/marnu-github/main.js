// GitHub for agents: a few operations behind "call_tool". The app puts the user's token into the requests.

const API = 'https://api.github.com'
/**
 * Finds a kind that the query names itself, also negated: "crash is:issue" and "-type:pr" match,
 * "is:open" doesn't. The kind must stand between spaces or at an end of the text, so that
 * "is:issues" doesn't count.
 */
const KINDS = /(?:^|\s)-?(?:is|type):(?:issue|pr|pull-request)(?=\s|$)/i
const MAX_BODY_CHARS = 500

/**
 * An error whose code goes out as the errorCode of the tool-result. Whatever else is thrown is
 * reported as INTERNAL.
 */
class Refusal extends Error {
  constructor(code, message) {
    super(message)
    this.code = code
  }
}

/**
 * Gives the parsed data for a status from 200 to 299 and throws a Refusal for all else, so that
 * operations need not look at the status. Without a body the two spreads add nothing, and a GET
 * carries no content type.
 */
async function ask(method, path, body) {
  const answer = await marnu.send({
    type: 'network-request',
    method,
    url: API + path,
    headers: {
      accept: 'application/vnd.github+json',
      authorization: 'Bearer {{secret:github_token}}',
      'x-github-api-version': '2022-11-28',
      ...(body && { 'content-type': 'application/json' }),
    },
    ...(body && { body: JSON.stringify(body) }),
  })
  // This is about the request itself. An answer with an error status such as 404 passes here and
  // is sorted out by explain.
  if (!answer?.ok) throw new Refusal('CONNECTION_FAILED', answer?.message ?? 'GitHub could not be asked.')
  let data
  // Error answers are parsed as well, because explain needs their message. An empty body is no
  // JSON and ends as CONNECTION_FAILED, whatever the status.
  try {
    data = JSON.parse(answer.body)
  } catch {
    throw new Refusal('CONNECTION_FAILED', `GitHub answered ${answer.status}, and no data.`)
  }
  if (answer.status >= 200 && answer.status < 300) return data
  throw explain(answer.status, data)
}

/**
 * Returns the error instead of throwing it. The order counts: 403 stands for a rate limit as well
 * as for a missing permission, so the text decides before the general case at the end.
 */
function explain(status, { message = '', errors }) {
  // Entries without a message drop out: "Validation Failed" with the errors [{ message: "too long"
  // }, { code: "x" }] becomes "Validation Failed too long".
  const said = [message, ...(Array.isArray(errors) ? errors.map((error) => error?.message) : [])]
    .filter(Boolean)
    .join(' ')
  if (status === 401) {
    return new Refusal(
      'PERMISSION_DENIED',
      'GitHub refuses the token. The user has to connect GitHub again, or to give another token.',
    )
  }
  if (status === 429 || (status === 403 && /rate limit/i.test(said))) {
    return new Refusal('PRECONDITION_FAILED', 'GitHub wants fewer requests. Wait a minute before you ask again.')
  }
  if (status === 404) return new Refusal('NOT_FOUND', 'There is no such repository, or the user may not see it.')
  return new Refusal(status === 403 ? 'PERMISSION_DENIED' : 'INVALID_REQUEST', `GitHub answered ${status}: ${said}`)
}

/**
 * Gives the trimmed text. An empty one, one of spaces only, and anything that is no string, such
 * as the number 5, count as missing.
 */
const text = (args, key) => {
  const value = args[key]
  if (typeof value === 'string' && value.trim()) return value.trim()
  throw new Refusal('INVALID_REQUEST', `"${key}" is missing.`)
}

const nameOf = (args, key) => {
  const name = text(args, key)
  // The name goes into the path of the request as it is, so a slash or a question mark would lead
  // to another address. "." and ".." are left out because they are steps within a path; ".github"
  // passes.
  if (/^(?!\.{1,2}$)[\w.-]+$/.test(name)) return name
  throw new Refusal('INVALID_REQUEST', `"${key}" is no name on GitHub: ${name}`)
}

/**
 * The key is the name an agent calls. Description and args are only told to the agent, and nothing
 * checks a call against them: run does that itself. A card is optional and makes rows for drawCard
 * from what run returned.
 */
const operations = {
  get_current_user: {
    description: 'Tells who the user is on GitHub.',
    args: {},
    async run() {
      const { login, name, html_url } = await ask('GET', '/user')
      return { login, name, html_url }
    },
  },

  create_issue: {
    description: 'Writes an issue. Everybody who sees the repository can read it.',
    args: {
      owner: 'whose repository it is',
      repo: 'its name',
      title: 'one line',
      body: 'Markdown, optional',
      labels: 'a list of names, optional',
    },
    // Owner, repo and title are all checked before ask is called, so a call that lacks one of them
    // writes nothing.
    async run(args) {
      const [owner, repo] = [nameOf(args, 'owner'), nameOf(args, 'repo')]
      // Anything but a list counts as no labels, also a single string.
      const labels = Array.isArray(args.labels) ? args.labels.map(String) : []
      const issue = await ask('POST', `/repos/${owner}/${repo}/issues`, {
        title: text(args, 'title'),
        body: String(args.body ?? ''),
        ...(labels.length && { labels }),
      })
      // Labels may come as objects or as plain names. Asked for ["bug", "ui"] and answered with [{
      // name: "bug" }], the result has labels_left_out: ["ui"].
      const kept = (issue.labels ?? []).map((label) => label.name ?? label)
      // Who may not label there is told nothing by GitHub.
      const missing = labels.filter((label) => !kept.includes(label))
      const { number, title, html_url } = issue
      return {
        number,
        html_url,
        title,
        repository: `${owner}/${repo}`,
        ...(missing.length && { labels_left_out: missing }),
      }
    },
    card: ({ number, title, repository, html_url }) => [{ number, title, html_url, about: repository }],
  },

  search_issues_and_prs: {
    description: 'Finds issues and pull requests.',
    args: {
      q: 'as on GitHub, such as "repo:owner/name is:open is:issue crash"',
      sort: '"created", "updated" or "comments", optional',
      order: '"asc" or "desc", optional',
      page: 'a number, optional',
      per_page: 'up to 100, optional',
    },
    async run(args) {
      // "query" is taken too where "q" is absent, and a refusal still speaks of "q".
      const q = text({ q: args.q ?? args.query }, 'q')
      const search = async (query) => {
        const wanted = new URLSearchParams({ q: query })
        for (const key of ['sort', 'order', 'page', 'per_page']) {
          // What isn't given stays out of the address, so that GitHub's own defaults hold.
          if (args[key] !== undefined && args[key] !== null) wanted.set(key, String(args[key]))
        }
        return ask('GET', `/search/issues?${wanted}`)
      }
      // GitHub looks for one of the two at a time.
      const pages = await Promise.all((KINDS.test(q) ? [q] : [`${q} is:issue`, `${q} is:pull-request`]).map(search))
      // No item is of both kinds, so the sums count none twice: 7 issues and 3 pull requests make
      // 10. The issues come first, each part in the order GitHub gave it.
      return {
        total_count: pages.reduce((sum, page) => sum + (page.total_count ?? 0), 0),
        items: pages.flatMap((page) => page.items ?? []).map(shorten),
      }
    },
    // Only the card stops at five rows; the agent gets all items.
    card: ({ items }) =>
      items.slice(0, 5).map(({ number, title, html_url, state }) => ({ number, title, html_url, about: state })),
  },
}

/**
 * Keeps the fields named here and drops the rest. A missing body becomes an empty text, a long one
 * is cut after MAX_BODY_CHARS.
 */
function shorten({
  number,
  title,
  state,
  state_reason,
  html_url,
  repository_url,
  user,
  labels,
  comments,
  body,
  ...more
}) {
  // Only pull requests have this field, so its presence in the result tells them from issues. Its
  // merged_at is null until the merge.
  const { created_at, updated_at, closed_at, pull_request } = more
  return {
    ...{ number, title, state, state_reason, html_url, repository_url, comments, created_at, updated_at, closed_at },
    user: user && { login: user.login },
    labels: (labels ?? []).map((label) => ({ name: label.name ?? label })),
    ...(pull_request && { pull_request: { merged_at: pull_request.merged_at ?? null } }),
    body: String(body ?? '').slice(0, MAX_BODY_CHARS),
  }
}

/**
 * Both kinds of quotes are replaced too, since drawCard also puts values into attributes: a double
 * quote becomes &#34;. Null and undefined give an empty text.
 */
const escapeHtml = (value) => String(value ?? '').replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** What the user sees instead of the call: each issue with the way to it. */
const drawCard = (rows) => `<style>
.row { display: flex; gap: 8px; align-items: baseline; padding: 4px 0 }
.title { flex: 1; overflow-wrap: anywhere }
.about { opacity: .65 }
</style>${rows
  .map(
    ({ number, title, html_url, about }) => `<div class="row"><span class="about">#${escapeHtml(number)}</span>
<span class="title">${escapeHtml(title)}</span><span class="about">${escapeHtml(about)}</span>
<button data-ghost-link="${escapeHtml(html_url)}" aria-label="#${escapeHtml(number)} ${escapeHtml(title)}">GitHub</button></div>`,
  )
  .join('')}`

async function call(callId, { name, args }) {
  // Only own keys count, so that a name such as "constructor" isn't found on the prototype. A
  // missing name is looked up as an empty one and refused below.
  const operation = Object.hasOwn(operations, name ?? '') ? operations[name] : undefined
  if (!operation) {
    throw new Refusal('NOT_FOUND', `There is no operation "${name}", but these: ${Object.keys(operations).join(', ')}`)
  }
  const data = await operation.run(args ?? {})
  // Without a card, or with no items, there are no rows and no card is sent.
  const rows = operation.card?.(data) ?? []
  // The answer doesn't depend on what can be shown.
  if (rows.length) await marnu.send({ type: 'tool-card', callId, html: drawCard(rows) }).catch(() => {})
  return { data }
}

/**
 * Leaves out run and card: they are functions, and only the agent's part is to go out.
 */
const listOperations = () => ({
  tools: Object.entries(operations).map(([name, { description, args }]) => ({ name, description, args })),
})

marnu.onHostMessage(async (message) => {
  if (message.type !== 'tool-call') return
  const { callId, tool, args } = message
  try {
    // Every tool but list_tools is taken for a call, whose args hold the operation's name and, one
    // level deeper, its own args.
    const result = tool === 'list_tools' ? listOperations() : await call(callId, args)
    await marnu.send({ type: 'tool-result', callId, ok: true, result })
  } catch (error) {
    const errorCode = error instanceof Refusal ? error.code : 'INTERNAL'
    await marnu.send({ type: 'tool-result', callId, ok: false, errorCode, message: String(error?.message ?? error) })
  }
})
