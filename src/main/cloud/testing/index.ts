/*
 * Starts an HTTP server on loopback for each realm and returns the controls by which a test steers
 * and inspects them. The servers share one state, one table of routes and one plan of faults, so a
 * fault for a path strikes in whichever realm is asked. A request is offered to the object store
 * first, then read whole, recorded and answered by the first route that fits. Upgrades go to the
 * chat relays and then to the device link. Whoever starts the cloud has to call `close`, or the
 * servers keep running.
 */
import http, { type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { type AccountControls, accountRoutes } from './accounts'
import { addressRoutes } from './addresses'
import { billingRoutes, createBillingState } from './billing'
import { chatRelays } from './chatRelays'
import { collectors } from './collectors'
import { linkedDevices } from './deviceLink'
import { createFaults, send } from './faults'
import { createGatewayState, gatewayRoutes } from './gateway'
import { createGatewayMediaState, gatewayMediaRoutes } from './gatewayMedia'
import { objectStore } from './objects'
import { providerShares } from './providerShares'
import { releaseRoutes } from './releases'
import { sharedTasks } from './sharedTasks'
import { type AskedRequest, createCloudState, type Realm, type Routes, refuse } from './state'
import { voiceRoutes } from './voice'

export { EVERY_PATH, type Fault } from './faults'
export type { Membership, Organization, Person, Realm } from './state'

export type TestCloud = Awaited<ReturnType<typeof startCloud>>

/** The company's cloud as far as tests need one, on loopback: a server for each realm, and one memory for all. */
export async function startCloud({ realms = ['global'] }: { readonly realms?: readonly Realm[] } = {}) {
  const state = createCloudState()
  const faults = createFaults()
  /** All that was ever asked, to be counted, and searched for secrets. */
  const requests: AskedRequest[] = []
  const controls: AccountControls = { visitor: null, captcha: 'off', isCanary: false }
  // Empty until the servers listen, as the ports aren't known before. The parts below are given
  // the object itself, so its entries are there to read later.
  const urls: Partial<Record<Realm, string>> = {}
  const addresses = addressRoutes(urls)
  const reports = collectors(urls)
  const relays = chatRelays(state, addresses.endpoints, urls)
  const devices = linkedDevices(state)
  const objects = objectStore(state, urls)
  // Gets the very map that the device link's `route` consults, so scopes entered there open the
  // way between accounts.
  const shared = sharedTasks(state, devices.scopes)
  const gateway = await createGatewayState(state)
  const billing = createBillingState()
  const baseUrlOf = ({ realm }: AskedRequest) => urls[realm] ?? ''
  const published = releaseRoutes(urls)
  const speech = voiceRoutes(state)
  // When two parts define the same method and path, the one spread later replaces the earlier.
  const routes = compile({
    ...addresses.routes,
    ...accountRoutes(state, controls),
    ...gatewayRoutes(gateway, baseUrlOf),
    ...billingRoutes(state, billing, baseUrlOf),
    ...reports.routes,
    ...published.routes,
    ...speech.routes,
    ...devices.routes,
    ...objects.routes,
    ...providerShares(state, devices).routes,
    ...shared.routes,
  })

  const media = createGatewayMediaState(gateway)
  const mediaRoutes = compile(gatewayMediaRoutes(media, gateway))
  const servers = await Promise.all(
    realms.map(async (realm) => {
      const server = http.createServer(async (message, response) => {
        const url = new URL(message.url ?? '/', 'http://cloud')
        // Comes before the body is read, as the store takes the raw message. What it answers is
        // not in `requests`, and planned faults don't touch it.
        if (await objects.answer(message, response, url)) return
        const text = await readText(message)
        const request: AskedRequest = {
          ...{ realm, path: url.pathname, query: url.searchParams, text },
          method: message.method ?? 'GET',
          headers: message.headers,
          body: parseJsonRecord(text) ?? {},
        }
        // Recorded before any fault is applied, so `count` includes requests that hang or fail.
        requests.push(request)
        // The route is passed as a function, so `send` can leave it uncalled for a `hang` or
        // `status` fault. `faults.next` uses up one of the planned times.
        await send(response, faults.next(url.pathname), () => answerBy([...routes, ...mediaRoutes], request))
      })
      server.on('upgrade', (...opened) => {
        // Each `accept` returns false for a path that isn't its own. A connection that neither
        // takes is destroyed, or the client would wait for an answer.
        if (!relays.accept(...opened) && !devices.accept(...opened)) opened[1].destroy()
      })
      // Port 0 lets the system choose a free one, which can only be read once the server listens.
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
      urls[realm] = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
      return server
    }),
  )

  return {
    /** People, their tokens, the codes that were mailed, and the time. */
    state,
    controls,
    urls,
    media,
    requests,
    endpoints: addresses.endpoints,
    collectors: reports,
    chatRelays: relays,
    deviceLink: devices,
    sharedTasks: shared.tasks,
    /** What linked devices have put into the store. */
    objects: objects.all,
    gateway,
    billing,
    releases: published.releases,
    voice: speech.voice,
    fail: faults.plan,
    heal: faults.takeBack,
    // Counts over all realms and methods; the path is compared without its query.
    count: (path: string) => requests.filter((request) => request.path === path).length,
    /** The settings by which an app finds this cloud. */
    environment: (): Readonly<Record<string, string>> => ({
      ...(urls.global && { TOVRA_CLOUD_GLOBAL_URL: urls.global }),
      ...(urls.cn && { TOVRA_CLOUD_CN_URL: urls.cn }),
    }),
    /** What a browser does whose user agrees, or doesn't, on a page that the app has opened. Answers the last status. */
    async browse(address: string, answer: 'allow' | 'deny' = 'allow'): Promise<number> {
      const page = await (await fetch(address)).text()
      // Expects `href` right after `id` in the page. Without such a link it goes to `/` on the
      // same host.
      const link = new RegExp(`id="${answer}" href="([^"]+)"`).exec(page)?.[1] ?? '/'
      return (await fetch(new URL(link, address))).status
    },
    async close(): Promise<void> {
      await gateway.model.close()
      relays.close()
      devices.end()
      for (const server of servers) {
        server.close()
        // `close` alone waits for open requests, and one under a `hang` fault would hold it up.
        // Upgraded sockets are not covered by this call, so the relays end theirs above.
        server.closeAllConnections()
      }
    },
  }
}

type Compiled = readonly (readonly [method: string, path: RegExp, answer: Routes[string]])[]

/**
 * Turns `GET /v1/films/:id` into the method and a pattern in which `:id` captures one segment:
 * `/v1/films/film-1` fits, `/v1/films/film-1/x` doesn't.
 */
const compile = (routes: Routes): Compiled =>
  Object.entries(routes).map(([route, answer]) => {
    const [method = '', path = ''] = route.split(' ')
    return [method, new RegExp(`^${path.replace(/:\w+/g, '([^/]+)')}$`), answer]
  })

function answerBy(routes: Compiled, request: AskedRequest) {
  for (const [method, path, answer] of routes) {
    const found = method === request.method ? path.exec(request.path) : null
    // Decodes after matching, so an encoded slash, `%2F`, stays within its segment and reaches the
    // route as `/`.
    if (found) return answer(request, ...found.slice(1).map(decodeURIComponent))
  }
  return refuse(404, 'NOT_FOUND')
}

async function readText(message: IncomingMessage): Promise<string> {
  // The bytes are joined before they are decoded, because a character of several bytes may be
  // split between two pieces.
  const pieces: Buffer[] = []
  for await (const piece of message) pieces.push(piece)
  return Buffer.concat(pieces).toString()
}
