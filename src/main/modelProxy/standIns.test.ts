import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { providerChannels } from '@marnu/maker-shared/channels/providers'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { makeUserData } from '../accounts/testAccounts'
import { awayIdOf } from '../deviceLink/awayIds'
import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import { type Caller, createRouter } from '../foundation/router'
import { type ComputerLine, createProviderGroups } from '../providers/groups'
import { optionsFor, workingProviders } from './testOptions'
import { model, piHeaders, provider, startProxy, startUpstream } from './testProxy'
import { only } from './upstream'

const message = { type: 'message', role: 'assistant', content: [{ type: 'text', text: 'hi' }], usage: {} }
const json = { 'content-type': 'application/json' }
/**
 * The 100 prompt tokens include the 10 cached ones, so the usage noted for this answer is 90 input
 * tokens and 10 read from the cache.
 */
const chat = {
  choices: [{ index: 0, message: { role: 'assistant', content: 'hi' }, finish_reason: 'stop' }],
  usage: { prompt_tokens: 100, completion_tokens: 5, prompt_tokens_details: { cached_tokens: 10 } },
}

/**
 * `limited` is called anew for each request to `first`, so a test can lift the limit halfway by
 * changing what it returns. On `undefined`, `first` answers normally; `second` has no limit at
 * all.
 */
async function start(
  strategy: 'order' | 'round',
  limited: () => { status: number; body: unknown } | undefined,
  agent: AgentKind = 'claude-code',
  wireProtocol: WireProtocol = 'openai-chat',
) {
  const [first, second] = [
    await startUpstream((res) => {
      const { status, body } = limited() ?? { status: 200, body: message }
      res.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    }),
    await startUpstream((res) => res.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(chat))),
  ]
  // `second` names the same model differently, so a request that is handed over must have its
  // model replaced. The address of `share-eve` ends in `.invalid`, a domain reserved never to
  // resolve, so a request to it can't be answered.
  const providers = [
    provider('first', agent, { upstream: first.url }, [model('claude-opus-5-5')]),
    provider('second', agent, { upstream: second.url, wireProtocol }, [model('anthropic/claude-opus-5.5')]),
    {
      ...provider('share-eve', agent, { upstream: 'https://eve.invalid', authStrategy: 'none' }, [
        model('claude-opus-5-5'),
      ]),
      source: 'shared' as const,
    },
  ]
  const { catalog } = optionsFor(providers)
  const folder = makeUserData()
  const router = createRouter({ bridge: { onCall: () => () => {} }, windows: { all: () => [] } } as never)
  // The groups read this clock, so a test lets a limit pass by moving `now`. It starts at the real
  // time because `serveByGroup` compares the end of a limit with `Date.now()`.
  const clock = { now: Date.now() }
  // Looked up at each call of `isConnected`, so deleting an id disconnects that provider in the
  // middle of a test.
  const connected = new Set(['first', 'second', 'share-eve'])
  const groups = createProviderGroups({
    accounts: {
      getActiveAppSession: () => ({ dataOwnerId: 'local' }) as never,
      ownerScopedUserDataPath: (...names) => path.join(folder, ...names),
    },
    captureOwner: () => ({ push() {} }) as unknown as OwnerWork,
    catalog,
    router,
    isConnected: ({ id }) => connected.has(id),
    usedPercent: () => undefined,
    now: () => clock.now,
    log: createLogger('providers'),
  })
  const window = { kind: 'window', window: { isAlive: () => true } } as unknown as Caller
  // Goes through the router, as a command from an open window does, and so takes the same way in
  // as the app's own pages.
  const command = (value: unknown) => router.dispatch(window, providerChannels.providerGroup.command.name, [value])
  await command({ action: 'set', providerId: 'first', group: { strategy, members: ['second'] } })
  const { proxy } = startProxy(providers, { providers: { ...workingProviders, groups } })

  // Prepares the session once and returns a function that sends one request each time. Repeated
  // calls therefore belong to the same session, which is what lets the groups remember who serves
  // it.
  async function openSession(sessionId: string, providerId = 'first') {
    const access = await proxy.prepareClaudeCode({ sessionId, providerId, model: 'claude-opus-5-5' })
    return async () => {
      const body = JSON.stringify({
        model: 'claude-opus-5-5',
        max_tokens: 9,
        messages: [{ role: 'user', content: 'x' }],
      })
      const init = { method: 'POST', headers: json, body }
      const answer = await fetch(`${access.env.ANTHROPIC_BASE_URL}/v1/messages`, init)
      return [answer.status, answer.headers.get('retry-after'), JSON.stringify(await answer.json())] as const
    }
  }
  return {
    proxy,
    connected,
    openSession,
    command,
    clock,
    groups,
    asked: () => [first.received.length, second.received.length],
    second,
  }
}

test('a provider that reaches its limit is stood in for until that has passed', async () => {
  let refusal: { status: number; body: unknown } | undefined = {
    status: 429,
    body: { type: 'error', error: { type: 'rate_limit_error', message: 'Usage limit reached. Resets in 20 minutes' } },
  }
  const { openSession, command, clock, groups, asked, second } = await start('order', () => refusal)
  const ask = await openSession('s')
  // Twenty minutes is far above the ten seconds of `SHORT_PAUSE_MS`, so the 429 isn't passed on:
  // the limit is noted, and the agent is told to ask again at once.
  expect((await ask()).slice(0, 2)).toEqual([503, '0'])
  expect(await ask()).toEqual([200, null, expect.stringContaining('"hi"')])
  expect(asked()).toEqual([1, 1])
  expect(JSON.parse(second.received[0]?.body ?? '')).toMatchObject({ model: 'anthropic/claude-opus-5.5' })
  const use = { sessionId: 's', providerId: 'first', model: 'claude-opus-5-5' }
  expect(groups.servedBy(use)).toBe('second')
  expect(groups.servedRequests(use)).toMatchObject([{ providerId: 'second', inputTokens: 90, cacheReadTokens: 10 }])
  expect(await command({ action: 'list' })).toMatchObject({ cooling: { first: expect.any(Number) } })

  // Both are needed: the upstream must stop refusing, and the clock must pass the 20 minutes, or
  // `first` would still be cooling and not be asked.
  refusal = undefined
  clock.now += 21 * 60_000
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([2, 1])
  expect(groups.servedBy(use)).toBe('first')
  // Served requests add up over a turn, across providers and in order, until `noteTurnEnd` clears
  // them.
  expect(groups.servedRequests(use).map(({ providerId }) => providerId)).toEqual(['second', 'first'])
  groups.noteTurnEnd('s')
  expect(groups.servedRequests(use)).toEqual([])
})

test('a computer of the account steps in, until it is gone; what it has no login for it hands over', async () => {
  const limit = { status: 429, body: { error: { message: 'Usage limit reached. Resets in 3 hours' } } }
  const { openSession, command, asked, clock, groups } = await start('order', () => limit)
  const models = { 'claude-code': [{ id: 'claude-opus-5-5' }] }
  const route = { authStrategy: 'api-key-header', upstream: 'https://there.example' }
  const shared = { name: 'There', agents: ['claude-code'], connected: true, models, routing: { 'claude-code': route } }
  const provider = (id: string, more = {}) => ({ ...shared, id, remoteInvocationEnabled: true, ...more })
  const device = { name: 'Tower', platform: 'linux', appVersion: '1.0.0', lastSeenAt: 5, isSelf: false }
  const open = { ...device, online: true, remoteControlEnabled: true, controlEnabled: true }
  // What each provider of the other computer answers at the moment. One that has no entry throws
  // as if its computer were off, so deleting an entry takes the provider away.
  const told: Record<string, () => Awaited<ReturnType<ComputerLine['answer']>>> = {}
  const sent: object[] = []
  const presence: Parameters<ComputerLine['onPresence']>[0][] = []
  const line: ComputerLine = {
    listDevices: async () => [
      { ...open, deviceId: 'tower' },
      { ...open, deviceId: 'old', online: false },
      { ...open, deviceId: 'shy', remoteControlEnabled: false },
    ],
    // `kept` isn't open to other computers, and the last entry is no proper provider; it must not
    // spoil the rest of the list.
    askForProviders: async () => ({
      providers: [provider('mine'), provider('other'), provider('kept', { remoteInvocationEnabled: false }), { id: 1 }],
    }),
    async answer(deviceId, { providerId, body, headers }) {
      // The key is recorded to show that none is sent along, although the route of these providers
      // calls for one in a header.
      sent.push({ deviceId, providerId, ...JSON.parse(body), key: headers['x-api-key'] })
      const answer = told[providerId]
      if (!answer) throw Object.assign(new Error('it is off'), { code: 'DEVICE_OFFLINE' })
      return answer()
    },
    onPresence(listener) {
      presence.push(listener)
      return () => {}
    },
  }
  groups.computerLine.set(async () => line)
  const answerOf = (status: number, value: object) => () => ({
    status,
    headers: json,
    body: only(JSON.stringify(value)),
  })
  // The first three must be passed over: one computer is offline, one doesn't allow remote
  // control, and `kept` isn't shared. That leaves `mine`, then `other`, then `second`.
  const members = ['device:old:mine', 'device:shy:mine', 'device:tower:kept', 'device:tower:mine', 'device:tower:other']
  await command({ action: 'set', providerId: 'first', group: { strategy: 'order', members: [...members, 'second'] } })

  const ask = await openSession('s')
  told.mine = answerOf(401, { error: { message: 'wrong key' } })
  told.other = answerOf(200, { ...message, usage: { input_tokens: 3, output_tokens: 2 } })
  // Three asks for two changes: `first` is at its limit, `mine` answers 401, which counts as a
  // failure on another computer, and `other` succeeds. That `sent` has just two entries proves
  // that the skipped members were never tried.
  expect((await ask()).slice(0, 2)).toEqual([503, '0'])
  expect((await ask()).slice(0, 2)).toEqual([503, '0'])
  expect(await ask()).toEqual([200, null, expect.stringContaining('"hi"')])
  expect(sent).toMatchObject([
    { deviceId: 'tower', providerId: 'mine' },
    { providerId: 'other', key: undefined },
  ])
  const use = { sessionId: 's', providerId: 'first', model: 'claude-opus-5-5' }
  expect(groups.servedRequests(use)).toMatchObject([{ providerId: 'device:tower:other', inputTokens: 3 }])
  expect(await command({ action: 'list' })).toMatchObject({ failing: { 'device:tower:mine': expect.any(Number) } })

  // Now `other` throws, which costs one more 503. Neither `first`, limited for three hours, nor
  // `mine`, which has just failed, is tried again, so `second` answers.
  delete told.other
  expect((await ask())[0]).toBe(503)
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([1, 1])
  told.mine = answerOf(200, message)
  // A minute later, and with word that the computer is there, `mine` gets another chance. The
  // counts of the local upstreams stay the same, so the answer has come from there.
  clock.now += 61_000
  for (const tell of presence) tell('tower', true)
  // Lets promise work that the listeners have set off run before the next request.
  await nextTurn()
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([1, 1])
  // Once the computer is known to be gone, it is skipped without being asked: `second` answers at
  // once, with no 503 before.
  for (const tell of presence) tell('tower', false)
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([1, 2])
})

test('a provider of somebody else who does not answer is passed over', async () => {
  const { openSession, command, asked } = await start('order', () => undefined)
  await command({ action: 'set', providerId: 'share-eve', group: { strategy: 'order', members: ['second'] } })
  const ask = await openSession('s', 'share-eve')
  // The failed connection throws instead of giving a status. It leads to a handover because the
  // provider is somebody else's; for one of the user's own the error would be thrown on.
  expect((await ask()).slice(0, 2)).toEqual([503, '0'])
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([0, 1])
})

test('nobody else’s provider steps in for an agent that works in the files of another computer', async () => {
  const { openSession, command, asked } = await start('order', () => ({ status: 429, body: {} }))
  await command({ action: 'set', providerId: 'first', group: { strategy: 'order', members: ['share-eve', 'second'] } })
  const ask = await openSession(awayIdOf('desk', 's'))
  expect((await ask())[0]).toBe(503)
  // Had `share-eve` been chosen, this ask would have failed to connect and given another 503. A
  // 200 at once shows that it was left out.
  expect((await ask())[0]).toBe(200)
  expect(asked()).toEqual([1, 1])
})

test('a short pause, and a limit that nobody can step in for, are the agent’s to know', async () => {
  // Two seconds are within `SHORT_PAUSE_MS`, so the answer goes to the agent as it came, even
  // while `second` is free to step in.
  const wait = { status: 429, body: { error: { message: 'Too many requests', retry_after: 2 } } }
  const { openSession, command, asked } = await start('order', () => wait)
  const ask = await openSession('s')
  expect((await ask())[0]).toBe(429)
  await command({ action: 'set', providerId: 'first', group: { strategy: 'order', members: [] } })
  expect((await ask())[0]).toBe(429)
  expect(asked()).toEqual([2, 0])
})

test('sessions take turns, and each stays where it is', async () => {
  const { openSession, asked } = await start('round', () => undefined)
  const [one, two] = [await openSession('one'), await openSession('two')]
  await one()
  await two()
  await one()
  await one()
  // `one` gets `first` and `two` gets `second`. The later asks of `one` stay with `first`, which
  // makes three and one; taking turns by request would give two each.
  expect(asked()).toEqual([3, 1])
})

test('only a limit brings in another provider, and only for sessions', async () => {
  const limit = { status: 429, body: { error: { message: 'Usage limit reached' } } }
  const { proxy, connected, openSession, asked } = await start('order', () => limit)
  const body = JSON.stringify({ model: 'claude-opus-5-5', max_tokens: 9, messages: [{ role: 'user', content: 'x' }] })
  // This address isn't that of an agent's session, so the limit is reported as it is, though
  // `second` could serve.
  const own = await proxy.prepareMessages('claude-code', {
    sessionId: 'title',
    providerId: 'first',
    model: 'claude-opus-5-5',
  })
  expect((await fetch(own.address, { method: 'POST', headers: json, body })).status).toBe(429)
  const ask = await openSession('s')
  // A lost connection is no limit: the request still goes to `first`, and its 429 comes back.
  connected.delete('first')
  expect((await ask())[0]).toBe(429)
  expect(asked()).toEqual([2, 0])
})

// pi's Chat isn't among the `TRANSLATED` protocols, so `second` can stand in only where it speaks
// Chat itself. Otherwise nobody is left to hand over to, and the 429 stays.
test.each([
  ['openai-chat', 503],
  ['anthropic-messages', 429],
  ['openai-responses', 429],
] as const)('nobody puts what pi says in Chat into other words: %s', async (wireProtocol, status) => {
  const limit = { status: 429, body: { error: { message: 'Usage limit reached' } } }
  const { proxy } = await start('order', () => limit, 'pi', wireProtocol)
  const pi = await proxy.preparePi({ sessionId: 's', providerId: 'first', model: 'claude-opus-5-5' })
  const answer = await fetch(`${pi.modelsFile.providers[pi.provider]?.baseUrl}/chat/completions`, {
    method: 'POST',
    headers: { ...json, ...piHeaders(pi) },
    body: JSON.stringify({ model: 'claude-opus-5-5', messages: [{ role: 'user', content: 'x' }] }),
  })
  expect(answer.status).toBe(status)
})
