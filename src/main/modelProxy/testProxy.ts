/*
 * Runs a proxy against a local HTTP server for the length of one test. The address from
 * `startUpstream` goes into `provider` as the `upstream` of its routing, `startProxy` serves such
 * providers, and the header helpers turn what an agent was given into the headers of its requests.
 * Both servers register their own cleanup with `onTestFinished`, so they have to be started from
 * within a running test.
 */
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel, CatalogProvider, ProviderRouting } from '@marnu/maker-shared/modelCatalog'
import { onTestFinished } from 'vitest'
import { createModelProxy } from './index'
import { optionsFor } from './testOptions'
import type { CodexAccess, ModelProxyOptions, PiAccess } from './types'

interface Received {
  readonly url: string
  readonly headers: http.IncomingHttpHeaders
  readonly body: string
}

/** An upstream that keeps what it gets and answers as the test says. */
export async function startUpstream(answer: (res: ServerResponse, req: IncomingMessage) => void) {
  const received: Received[] = []
  const server = http.createServer(async (req, res) => {
    const chunks: Buffer[] = []
    // The body is read to its end before `answer` runs, so a test finds the request in `received`
    // as soon as it has a response.
    for await (const chunk of req) chunks.push(chunk as Buffer)
    received.push({ url: req.url ?? '', headers: req.headers, body: Buffer.concat(chunks).toString('utf8') })
    answer(res, req)
  })
  // Port 0 lets the system choose a free one, which `address()` knows only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    // `close` only stops new connections; those that are idle or still streaming are ended by the
    // next call.
    server.close()
    server.closeAllConnections()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, received }
}

export const model = (id: string, more: Partial<CatalogModel> = {}): CatalogModel => ({
  id,
  name: id,
  efforts: [],
  ...more,
})

export function provider(
  id: string,
  agent: AgentKind,
  routing: Partial<ProviderRouting> & { readonly upstream: string },
  models: readonly CatalogModel[] = [model('m1')],
): CatalogProvider {
  return {
    id,
    name: id,
    source: 'user',
    agents: [agent],
    auth: { method: 'apiKey' },
    routing: { [agent]: { authStrategy: 'api-key-header', ...routing } },
    models: { [agent]: models },
  }
}

/** What the agents make of their configuration. */
export const piHeaders = ({ env }: PiAccess) => ({
  'x-marnu-pi-session-id': env.MARNU_PI_SESSION_ID ?? '',
  'x-marnu-pi-session-token': env.MARNU_PI_SESSION_TOKEN ?? '',
})

export const codexHeaders = (config: CodexAccess['config']) => {
  // Takes the first entry. The empty configuration of a login of Codex's own has no
  // `model_providers`, and `Object.values` throws on that.
  const [provider] = Object.values(config.model_providers as Record<string, { experimental_bearer_token: string }>)
  return { authorization: `Bearer ${provider?.experimental_bearer_token}` }
}

export function startProxy(providers: readonly CatalogProvider[], more: Partial<ModelProxyOptions> = {}) {
  // Shared with the test: after `owner.scope = 'local#2'` the proxy's next look finds 'local#1' no
  // longer current.
  const owner = { scope: 'local#1' }
  // A key that names its provider lets a test see at the upstream whose key was sent.
  const options = optionsFor(providers, (id) => `key-of-${id}`)
  // `more` comes last and replaces whole entries: an `accounts` in it also drops the two functions
  // tied to `owner`.
  const proxy = createModelProxy({
    ...options,
    accounts: {
      ...options.accounts,
      activeOwnerScopeKey: () => owner.scope,
      isOwnerScopeCurrent: (key) => key === owner.scope,
    },
    ...more,
  })
  onTestFinished(async () => {
    // The proxy goes first, because it sends through the network.
    await proxy.dispose()
    options.network.dispose()
  })
  return { proxy, owner }
}
