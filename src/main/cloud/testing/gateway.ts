/*
 * Plays a gateway to language models: it gives each account an API key, lists models and answers
 * calls made with such a key. `createGatewayState` starts a model server and holds fields that the
 * routes read at each request, so a change shows in the next answer. Routes under
 * `/api/model-access` know the caller through `state.whoAsks`; the others ask for a key that
 * `accounts` holds, which exists only once `accountOf` has run for that account. Model calls are
 * passed on to the model server, except web searches without streaming, which are answered here.
 */
import { randomBytes } from 'node:crypto'
import http, { type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { type ModelServer, modelServer, type Rule } from '../../../../e2e/support/modelServer'
import type { Answer, AskedRequest, CloudState, Routes } from './state'
import { refuse } from './state'

interface Hit {
  readonly url: string
  readonly title: string
}

/** One membership's way to models. */
interface Account {
  /**
   * Changed in place on rotation. The same object sits in `accounts`, so `accepts` sees the new
   * key at once.
   */
  apiKey: string
}

export type GatewayState = Awaited<ReturnType<typeof createGatewayState>>

/** What the gateway knows: keys, models, and what a search finds. */
export async function createGatewayState(state: CloudState) {
  const accounts = new Map<string, Account>()
  // 18 random bytes make 24 base64url characters without padding, so a key has 27 characters with
  // its prefix.
  const newKey = () => `gw-${randomBytes(18).toString('base64url')}`
  /** Speaks for every model. */
  const model: ModelServer = await modelServer()

  return {
    model,
    script: (...rules: readonly Rule[]) => model.script(...rules),
    /** What the list of models says; tests put in whatever they like, malformed entries too. */
    models: [
      {
        id: 'claude-opus-4-6',
        name: 'Claude Opus 4.6',
        mode: 'chat',
        availability: 'available',
        modalities: { input: ['text', 'image'], output: ['text'] },
        contextWindow: 200_000,
        efforts: ['low', 'medium', 'high'],
        currency: 'USD',
        inputCostPerToken: 0.000005,
        outputCostPerToken: 0.000025,
        costDiscount: 0.2,
      },
      {
        id: 'gpt-5.4',
        name: 'GPT-5.4',
        mode: 'responses',
        availability: 'available',
        modalities: { input: ['text', 'image'], output: ['text'] },
        contextWindow: 272_000,
        efforts: ['low', 'medium', 'high'],
        currency: 'USD',
        inputCostPerToken: 0.000002,
        outputCostPerToken: 0.00001,
      },
      {
        id: 'claude-fable-5',
        name: 'Claude Fable 5',
        mode: 'chat',
        availability: 'requires_payment',
        currency: 'USD',
        inputCostPerToken: 0.00002,
        outputCostPerToken: 0.0001,
      },
    ] as Record<string, unknown>[],
    /** Providers for which the organisation of an account has keys. */
    organizationProviders: [] as { readonly id: string; readonly name: string; readonly models: unknown[] }[],
    organizationKeys: [] as Record<string, unknown>[],
    schemaVersion: 5,
    accountTier: 'free',
    status: 'ok' as 'ok' | 'disabled' | 'unsupported',
    /** Replaces the address of the gateway, for answers that lead astray. */
    endpoint: null as string | null,
    budget: { spend: 12.5, max_budget: 50, budget_reset_at: '2027-02-01T00:00:00Z' } as Record<string, unknown>,
    /** What the next searches find, or the code with which they fail. */
    search: [{ url: 'https://example.com/answer', title: 'An answer' }] as readonly Hit[] | string,

    // Makes the account on first use and returns the same object from then on. Null means that
    // nobody is signed in, and no key is made.
    accountOf({ headers }: Pick<AskedRequest, 'headers'>): Account | null {
      const asking = state.whoAsks({ headers })
      if (!asking) return null
      // A person who acts through two memberships has two accounts with different keys; the
      // passport id serves when there is no membership.
      const id = asking.membershipId ?? asking.person.passportId
      const account = accounts.get(id) ?? { apiKey: newKey() }
      accounts.set(id, account)
      return account
    },
    rotate(account: Account) {
      account.apiKey = newKey()
    },
    /** Every key of before is refused, as if another computer had asked for new ones. */
    rotateAll() {
      // The accounts stay, so their next request for credentials gets the new key.
      for (const account of accounts.values()) account.apiKey = newKey()
    },
    keys: () => [...accounts.values()].map(({ apiKey }) => apiKey),
    accepts(headers: IncomingHttpHeaders): boolean {
      // An `authorization` header wins even if it isn't a bearer token; `x-api-key` is read only
      // when that header is absent.
      const given = headers.authorization?.replace(/^Bearer /, '') ?? headers['x-api-key']
      // Tells only that some account has this key, not which one.
      return [...accounts.values()].some(({ apiKey }) => apiKey === given)
    },
  }
}

/** Keys and models of an account, and the models themselves, in three protocols. */
export function gatewayRoutes(gateway: GatewayState, baseUrlOf: (request: AskedRequest) => string): Routes {
  const credentials = (request: AskedRequest, change?: (account: Account) => void): Answer => {
    const account = gateway.accountOf(request)
    if (!account) return refuse(401, 'UNAUTHORIZED')
    const { status, accountTier } = gateway
    // Leaves before `change` runs, so a rotation while the status is `disabled` keeps the old key,
    // and the answer carries no key at all.
    if (status !== 'ok') return { body: { status } }
    change?.(account)
    // A set `gateway.endpoint` wins over the address of the realm that was asked.
    const endpoint = gateway.endpoint ?? baseUrlOf(request)
    // Read after `change`, so that the answer to a rotation carries the new key and not the one
    // just replaced.
    const { apiKey } = account
    return { body: { status, endpoint, apiKey, accountTier, providers: gateway.organizationKeys } }
  }
  // Wraps a route so that it runs only with an accepted key. The refusal has the shape of a model
  // provider's error, unlike the `refuse` of the account routes.
  const withKey = (answer: (request: AskedRequest) => Answer) => (request: AskedRequest) =>
    gateway.accepts(request.headers)
      ? answer(request)
      : { status: 401, body: { error: { type: 'authentication_error', message: 'invalid x-api-key' } } }
  const speak = withKey((request) => {
    // The quote is left open on purpose of matching by prefix: a string value that starts with
    // `web_search_20` counts, whatever follows, while a plain `"web_search"` doesn't. The `?? ''`
    // keeps `JSON.stringify` from returning undefined when there are no tools.
    const asksForSearch = JSON.stringify(request.body.tools ?? '').includes('"web_search_20')
    return asksForSearch && !request.body.stream
      ? { body: searched(request, gateway.search) }
      : { write: (response) => passOn(gateway.model.url, request, response) }
  })

  return {
    'GET /api/model-access/credentials': (request) => credentials(request),
    'POST /api/model-access/credentials/rotate': (request) => credentials(request, gateway.rotate),
    'GET /api/model-access/models': (request) => {
      // Called for the check alone, though it also makes the account's key if there was none.
      // `status` plays no part, so models are listed even while credentials are `disabled`.
      if (!gateway.accountOf(request)) return refuse(401, 'UNAUTHORIZED')
      const { schemaVersion, accountTier, models, organizationProviders: providers } = gateway
      return { body: { schemaVersion, accountTier, models, providers } }
    },
    'POST /v1/messages': speak,
    'POST /v1/messages/count_tokens': speak,
    'POST /v1/responses': speak,
    'POST /v1/chat/completions': speak,
    'GET /v2/user/info': withKey(() => ({ body: gateway.budget })),
    'GET /user/daily/activity': withKey(() => ({ body: { spend: 1.25 } })),
  }
}

async function passOn(to: string, { path, text, headers: given }: AskedRequest, response: ServerResponse) {
  // The body has already been read whole, so it goes out with a length instead of in chunks; the
  // two headers must not appear together. The length counts bytes, as `é` is one character but two
  // bytes.
  const { 'transfer-encoding': _, ...headers } = { ...given, 'content-length': Buffer.byteLength(text) }
  const asked = http.request(new URL(path, to), { method: 'POST', headers })
  // The listeners are attached before the request is ended. A model server that can't be reached
  // rejects the promise, and with it `passOn`.
  const answer = new Promise<http.IncomingMessage>((resolve, reject) => {
    asked.on('response', resolve).on('error', reject)
  })
  asked.end(text)
  const answered = await answer
  // Status and headers are taken over as they are, and the body is piped piece by piece, so a
  // streamed answer stays a stream.
  response.writeHead(answered.statusCode ?? 502, answered.headers)
  // Whoever asked may have gone.
  await pipeline(answered, response).catch(() => {})
}

/** A failed search comes as a success of the model, too. */
function searched({ body }: AskedRequest, found: readonly Hit[] | string) {
  // Ties the result block to the tool call before it; both must carry the same id.
  const id = 'srvtoolu_1'
  const hits = (list: readonly Hit[]) =>
    list.map((hit) => ({ type: 'web_search_result', page_age: null, encrypted_content: 'c2VhbGVk', ...hit }))
  // An error is a single object where hits are a list. An empty list is a search that worked and
  // found nothing.
  const content = typeof found === 'string' ? { type: 'web_search_tool_result_error', error_code: found } : hits(found)
  const text = typeof found === 'string' ? 'The search failed.' : 'It is so.'
  return {
    ...{ id: 'msg_1', type: 'message', role: 'assistant', model: body.model, stop_reason: 'end_turn' },
    content: [
      { type: 'server_tool_use', id, name: 'web_search', input: { query: 'as asked' } },
      { type: 'web_search_tool_result', tool_use_id: id, content },
      { type: 'text', text },
    ],
    usage: { input_tokens: 20, output_tokens: 9, server_tool_use: { web_search_requests: 1 } },
  }
}
