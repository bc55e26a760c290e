/*
 * Runs two computers, Ada's and Eve's, against a test cloud and a fake model API, to see what a
 * guest can do with one shared provider and what stops it. `startComputer` wires the share code to
 * a line, a router and a proxy. The long test goes through the life of one share in order, each
 * step building on the state that the last one left. Two shorter tests cover an owner whose
 * service is away, and a shared provider after a restart.
 */
import net from 'node:net'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { providerShareChannels, sharedProviderId } from '@marnu/maker-shared/channels'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { expect, onTestFinished, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import { askCloud } from '../../cloud/askCloud'
import { EVERY_PATH, type Person, type Realm, startCloud, type TestCloud } from '../../cloud/testing'
import { createForeignLine } from '../../deviceLink/line/foreignLine'
import { joinCloud } from '../../deviceLink/line/line.testing'
import {
  createModelServing,
  type DeviceModelRequest,
  MODEL_REQUESTS,
  requestFromDevice,
  runsOver,
  tellRunAnswer,
} from '../../deviceLink/models'
import { createOneWindow } from '../../deviceLink/testing/linkedComputer'
import { peerKeyOf } from '../../deviceLink/types'
import { systemClock } from '../../foundation/clock'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { defaultProviderForModel } from '../../modelProxy/routes/providerRouting'
import { model, provider, startProxy, startUpstream } from '../../modelProxy/testProxy'
import { openProvidersOn } from '../testing/openProviders'
import { findSmallModel } from '../utilityModel/offeredModels'
import { answerForGuest, createProviderShares } from '.'
import { providerOf, readOffer } from './offeredModels'
import { createOwnedShares } from './ownedShares'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const { providerShare } = providerShareChannels
/**
 * One server-sent event: the blank line at its end closes it.
 */
const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`

/**
 * Plain TCP for the line into another region. The empty listener is needed, since a socket error
 * that nobody listens for would be thrown as an uncaught exception.
 */
const network = {
  async connect(url: string) {
    const { hostname: host, port } = new URL(url)
    return net.connect({ host, port: Number(port) }).on('error', () => {})
  },
}

async function askService(path: string, request: Omit<Parameters<typeof askCloud>[1], 'path'>): Promise<unknown> {
  const answer = await askCloud(fetch, { ...request, path })
  if (answer.status < 400) return answer.body
  // The fields of the answer go onto the error, so that the code of a refusal is still there for
  // whoever maps it.
  throw Object.assign(new Error('refused'), answer.body)
}

/** A computer with its own account: what it shares, and what others share with it. */
async function startComputer(cloud: TestCloud, person: Person, selfDeviceId: string, own: readonly CatalogProvider[]) {
  const token = cloud.state.issueAccess(person, undefined, selfDeviceId)
  const baseUrl = cloud.urls[person.realm] ?? ''
  const { client } = joinCloud(cloud, person, { deviceId: selfDeviceId })
  client.start()
  // What follows needs the line, so a computer is handed out only once it is online.
  await until('the line', async () => client.getStatus() === 'online')
  const hello = { controllerName: selfDeviceId, platform: 'linux', appVersion: '1' }
  const reach = async (peer: string) => {
    if (!client.isLinkReady(peer)) await client.openLink(peer, hello)
    return client
  }
  // The way to an owner. It is this computer's own line until `openLine` puts one into another
  // region in its place, so the same test body fits both regions.
  let reachForeign: ReturnType<typeof createForeignLine>['reach'] = reach
  let shared: readonly CatalogProvider[] = []
  // Built at each call, because `setProviders` replaces `shared` later on.
  const catalog = () => ({ providers: [...own, ...shared], presets: [] })
  // The proxy knows only the computer's own providers; those of others are asked through
  // `askModel`.
  const { proxy } = startProxy(own)
  const { router, caller, heard } = createOneWindow()
  const used: unknown[] = []
  const shares = createProviderShares({
    ...{ router, reach, selfDeviceId, openLine: async () => {}, text: (key: string) => key, isNotified: () => true },
    owner: { isCurrent: () => true, push: router.push, db: { query: async () => [] } } as never,
    shell: { windows: { all: () => [], focused: () => undefined }, notifications: { show: async () => true } } as never,
    // One server answers for both services here, so the first argument doesn't matter.
    ask: (_, path, options) => askService(path, { ...options, baseUrl, token }),
    serviceAddress: () => baseUrl,
    providers: {
      catalog: { getActiveCatalog: catalog, getSelectableCatalog: catalog },
      listProviders: () => catalog().providers,
      onProviderRemoved: () => () => {},
    } as never,
    setProviders: (next) => {
      shared = next
    },
    askModel: (line, peer, request: DeviceModelRequest, signal) =>
      requestFromDevice(runsOver(line, peer, MODEL_REQUESTS), request, signal && { signal }),
    listRegions: async () => Object.entries(cloud.urls).map(([name, server]) => ({ name, server })),
    async openRegion(name) {
      const server = cloud.urls[name as Realm] ?? ''
      const facts = { platform: 'linux', version: '1' }
      return {
        server,
        // No token of this computer goes along: another region gets just what the caller puts into
        // `options`.
        ask: (path, options) => askService(path, { ...options, baseUrl: server }),
        openLine(authorizationScheme, tokens) {
          const shell = { facts } as never
          const line = createForeignLine({ shell, network, baseUrl: server, authorizationScheme, tokens })
          reachForeign = line.reach
          return line
        },
      }
    },
    regionsFile: path.join(makeUserData(), 'regions.json'),
    serveModels(admit) {
      // What the proxy answers is made fit for a guest before it leaves, with the provider that
      // the request names.
      const answerOthers: typeof proxy.answerOthers = async (request) =>
        answerForGuest(
          await proxy.answerOthers(request),
          own.find(({ id }) => id === request.providerId),
        )
      const serving = createModelServing({ admit, answerOthers, log: silent })
      return { ...serving, answer: (...request) => tellRunAnswer(serving.answer(...request)) }
    },
    noteUse: (...noted) => used.push(noted),
  })
  const end = shares.serveGuests(client)
  // Guests are cut off first, while the client still runs; the client stops last.
  onTestFinished(() => {
    end()
    shares.dispose()
    client.stop()
  })
  const ask = <T>(channel: { readonly name: string }, argument: unknown) =>
    router.dispatch(caller, channel.name, [argument]) as Promise<T>
  return {
    shares,
    client,
    reach,
    // Looked up at the call, because `openLine` may have replaced it since.
    reachForeign: (peer: string) => reachForeign(peer),
    ask,
    heard,
    used,
    shared: () => shared,
  }
}

type Listed = Awaited<ReturnType<NonNullable<typeof providerShare.command.types>>>

test.each([
  ['same', 'global'],
  ['other', 'cn'],
] as const)(
  'a guest from the %s region gets answers of the one shared provider, and nothing else',
  async (_, realm) => {
    const cloud = await startCloud({ realms: ['global', 'cn'] })
    onTestFinished(() => cloud.close())
    // Read at each request, so that the same upstream can start to refuse halfway through the
    // test.
    let isRefusing = false
    const upstream = await startUpstream((res) => {
      if (isRefusing) {
        const headers = { 'content-type': 'application/json', 'openai-organization': 'org-ada' }
        return res.writeHead(400, headers).end('{"error":{"message":"not for org-AbCdEf12, ada@example.com"}}')
      }
      res.writeHead(200, { 'content-type': 'text/event-stream', 'anthropic-organization-id': 'org-ada' })
      // There is no `end` after this: the answer stays open, so that the pause later on has
      // something to cut off.
      res.write(event({ type: 'message_start', message: { usage: { input_tokens: 7, output_tokens: 1 } } }))
    })
    const routing = { upstream: upstream.url }
    // What must stay closed to Eve is there on purpose: a disabled model beside the one on offer,
    // and a provider that nobody shares.
    const [ada, eve] = await Promise.all([
      startComputer(cloud, cloud.state.addPerson('ada@example.com'), 'tower', [
        provider('mine', 'claude-code', routing, [model('m1'), model('m2', { disabled: true })]),
        provider('private', 'claude-code', routing),
      ]),
      startComputer(cloud, cloud.state.addPerson('eve@example.com', { realm }), 'laptop', []),
    ])
    const { link } = await ada.ask<{ link: string }>(providerShare.invite, 'mine')
    await expect(ada.ask(providerShare.join, link)).rejects.toThrow('PROVIDER_SHARE_SELF')
    await eve.ask(providerShare.join, link)
    // The request alone uses up the link: at this point Ada has not approved anything yet.
    await expect(eve.ask(providerShare.join, link)).rejects.toThrow('PROVIDER_SHARE_LINK_USED')
    const { owned } = await until('the request', async () => {
      const list = await ada.ask<Listed>(providerShare.command, { action: 'list' })
      return list.owned[0]?.requests.length ? list : undefined
    })
    // The wait above has seen a share with a request in it, so the defaults are there for the
    // types alone.
    const [
      {
        shareId,
        requests: [{ requestId = '' } = {}],
      } = { shareId: '', requests: [] },
    ] = owned
    await ada.ask(providerShare.command, { action: 'approve', requestId })
    // Several steps lie between: Eve's timer sees the approval, her list is read anew, Ada's
    // computer is asked for its models, and they end up in `shared`.
    const [own] = await until('the models', async () => (eve.shared().length ? eve.shared() : undefined))
    expect(own?.models['claude-code']?.map(({ id }) => id)).toEqual(['m1'])
    expect(JSON.stringify(own)).not.toContain(upstream.url)

    const [{ memberId = '' } = {}] = (await eve.ask<Listed>(providerShare.command, { action: 'list' })).received
    const host = peerKeyOf({ scope: 'providerShare', scopeId: shareId, role: 'host', deviceId: 'tower' })
    // `changed` is spread last, so it wins over the fields of both groups.
    const wanted = (changed: object = {}) => ({
      ...{
        agent: 'claude-code' as const,
        sessionId: 's1',
        providerId: sharedProviderId(shareId),
        path: '/v1/messages',
      },
      ...{ headers: {}, body: JSON.stringify({ model: 'm1', stream: true, messages: [] }), ...changed },
    })

    // What the app of an honest guest would never ask.
    const client = await eve.reachForeign(host)
    for (const channel of [
      'maker:provider:list',
      'device-agents:open',
      'device-link:follow',
      'device-files:read',
      '',
    ]) {
      const answer = await client.invoke(host, { channel, args: [{ run: 'a' }] })
      expect(answer, channel).toMatchObject({ ok: false, error: { code: 'CHANNEL_NOT_ALLOWED' } })
    }
    // It goes past `askOwner` and names the provider by Ada's own id, so a refusal has to come
    // from Ada's side.
    const directly = (changed: object) =>
      requestFromDevice(runsOver(client, host, MODEL_REQUESTS), { ...wanted(), providerId: 'mine', ...changed })
    await expect(directly({ providerId: 'private' })).rejects.toMatchObject({ reason: 'ended' })
    await expect(directly({ body: '{"model":"m2"}' })).rejects.toMatchObject({ reason: 'model' })
    await expect(directly({ path: '/v1/files' })).rejects.toThrow('no model at this address')
    // All three were turned away before the model API heard of them.
    expect(upstream.received).toHaveLength(0)

    const answer = await eve.shares.askOwner(wanted())
    // Exactly this one header: the organisation that the upstream names in another is dropped.
    expect(answer.headers).toEqual({ 'content-type': 'text/event-stream' })
    // Not awaited, so that the answer is still being read when the pause comes. Awaiting it here
    // would wait for an end that the upstream doesn't send.
    const rest = text(answer.body)
    await ada.ask(providerShare.command, { action: 'pause', memberId })
    await expect(rest).rejects.toThrow('is paused: its owner has done that')
    await expect(eve.shares.askOwner(wanted())).rejects.toThrow('is paused')
    // Still one: the ask during the pause didn't get as far as the upstream.
    expect(upstream.received).toHaveLength(1)
    // The 7 tokens stand in the first event, so they are counted although the answer was cut off.
    expect(ada.used).toMatchObject([[{ providerId: 'mine', model: 'm1', inputTokens: 7 }, `guest:${memberId}`]])

    await ada.ask(providerShare.command, { action: 'resume', memberId })
    isRefusing = true
    const refused = await eve.shares.askOwner(wanted())
    // The status and the shape of the body come through unchanged, while the account id and the
    // mail address each become "…".
    expect([refused.status, await text(refused.body)]).toEqual([400, '{"error":{"message":"not for …, …"}}'])

    // It holds although the service hears nothing of it.
    cloud.fail(EVERY_PATH, { kind: 'status', status: 503 })
    await expect(ada.ask(providerShare.command, { action: 'pause', memberId })).rejects.toThrow()
    await expect(eve.shares.askOwner(wanted())).rejects.toThrow('is paused')
    cloud.heal(EVERY_PATH)
    await ada.ask(providerShare.command, { action: 'resume', memberId })
    // A 400 is the good outcome here: `isRefusing` is still set, so it shows that the ask has
    // reached the upstream again.
    expect((await eve.shares.askOwner(wanted())).status).toBe(400)

    ada.client.stop()
    await expect(eve.shares.askOwner(wanted())).rejects.toThrow('its owner')
    ada.client.start()
    // Without this wait, the next refusal might come from the broken line and not from the
    // removal.
    await until('the line', async () => ada.client.getStatus() === 'online')

    await ada.ask(providerShare.command, { action: 'remove', memberId })
    await expect(eve.shares.askOwner(wanted())).rejects.toThrow('no longer shared')
    // There is no waiting here: once the refusal is out, the provider must be gone from Eve's
    // catalog as well.
    expect(eve.shared()).toEqual([])
    // Three in all: the answer that was cut off, the refusal, and the one after the second resume.
    // The asks that were turned away add none.
    expect(upstream.received).toHaveLength(3)
  },
  60_000,
)

test('no guest hears that it is over while nobody can say who is in', async () => {
  const owned = createOwnedShares({
    service: { listOwned: () => Promise.reject(new Error('the service is away')) },
    ...{ selfDeviceId: 'tower', onChanged() {}, onRequested() {}, onRevoked() {}, clock: systemClock, log: silent },
  })
  onTestFinished(owned.dispose)
  const guest = { scope: 'providerShare', scopeId: 's-1', role: 'guest', memberId: 'm-1', deviceId: 'laptop' } as const
  // The reason is 'off' and not 'ended', because a list that couldn't be read says nothing about
  // who is in it.
  await expect(owned.checkGuestAccess(guest)).rejects.toMatchObject({ reason: 'off' })
})

test('a provider of somebody else is there after a restart, and serves nothing that the user has not given it', async () => {
  const app = await openProvidersOn({
    home: makeUserData(),
    encryption: makeEncryption(),
    database: await createTestDatabase(),
  })
  const share = {
    ...{ shareId: 's-1', memberId: 'm-1', providerId: 'mine', providerLabel: 'Ours', hostDeviceId: 'tower' },
    ...{ deviceName: 'Tower', owner: { displayName: 'Ada', avatarUrl: null }, hostOnline: true },
  }
  // A model that would do as the small one, offered for two agents, so that the checks below can't
  // pass for want of a fitting model.
  const offer = { 'claude-code': [model('claude-haiku-4-5')], pi: [model('claude-haiku-4-5')] }
  const scope = app.accounts.activeOwnerScopeKey()
  app.providers.replaceSharedProviders(scope, [providerOf({ ...share, status: 'active' }, readOffer(offer))])
  // Nothing is put in again after this, so what is shown next must come from what was kept.
  await app.restart()
  const id = sharedProviderId('s-1')
  // Looks it up at each call, since the second replacement changes what is listed.
  const shown = () => app.providers.listProviders().find((one) => one.id === id)
  expect(shown()).toMatchObject({
    name: 'Ours · Ada',
    source: 'shared',
    connected: true,
    agents: ['claude-code', 'pi'],
  })
  expect(findSmallModel(app.providers.listProviders(), {}, undefined)).toBeUndefined()
  const catalog = app.providers.catalog.getSelectableCatalog()
  // Even with a check that lets everything through, the shared provider must not become the
  // default.
  expect(defaultProviderForModel(catalog, 'pi', 'claude-haiku-4-5', () => true)).not.toMatchObject({ provider: { id } })
  // The same share and models with another status, so the difference can come only from the pause.
  app.providers.replaceSharedProviders(scope, [providerOf({ ...share, status: 'paused' }, readOffer(offer))])
  expect(shown()).toMatchObject({ connected: false, sharedBy: { name: 'Ada', isPaused: true } })
})
