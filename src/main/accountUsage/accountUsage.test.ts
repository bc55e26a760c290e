/*
 * Runs `createAccountUsage` against canned answers and against a started account app. The first
 * test replaces the router by a stub that keeps the handler, so the reading can be called directly
 * with a fixed clock and a recording fetch. The other two ask over the real channel, where the
 * gateway of the app's test service answers.
 */
import type { KeyQuota } from '@marnu/maker-shared/channels'
import { accountUsageChannels } from '@marnu/maker-shared/channels'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startAccountApp } from '../compose/accountApp.testing'
import { type AccountUsageOptions, createAccountUsage } from '.'

/**
 * The source is 'user', so the key is looked up by `readCustomProviderKey`, which the first test
 * answers from its own table.
 */
const provider = (id: string, upstream: string): CatalogProvider => ({
  id,
  name: id,
  source: 'user',
  agents: ['pi'],
  auth: { method: 'apiKey' },
  routing: { pi: { upstream, authStrategy: 'api-key-header' } },
  models: {},
})

/**
 * Keyed by the whole address. A request to an address that isn't listed gets the 401 of the stub
 * below.
 */
const ANSWERS: Readonly<Record<string, unknown>> = {
  'https://openrouter.ai/api/v1/key': {
    data: { limit: 50, limit_remaining: 37.5, limit_reset: 'weekly', usage: 400, usage_daily: 2 },
  },
  'https://api.z.ai/api/monitor/usage/quota/limit': {
    code: 200,
    data: {
      limits: [
        { type: 'TIME_LIMIT', unit: 5, number: 1, percentage: 90 },
        { type: 'TOKENS_LIMIT', unit: 3, number: 5, percentage: 34, nextResetTime: 1_800_000_000_000 },
      ],
    },
  },
  'https://unlimited.openrouter.ai/api/v1/key': { data: { limit: null, limit_remaining: null, usage: 3 } },
}

test('tells what is left for a key, and gives the key to nobody but its own server', async () => {
  const asked: string[] = []
  // The provider 'keyless' has no entry here, so it is skipped before a request is made.
  const keys: Record<string, string> = { router: 'a', plan: 'b', free: 'c', other: 'd', refused: 'e' }
  let read: () => Promise<readonly KeyQuota[]> = async () => []
  createAccountUsage({
    router: {
      serve(_: unknown, { accountUsage }: { accountUsage: { readKeyQuotas: typeof read } }) {
        read = accountUsage.readKeyQuotas
        return () => {}
      },
    } as unknown as AccountUsageOptions['router'],
    accounts: { secrets: { readCustomProviderKey: (id: string) => keys[id] ?? null } } as never,
    providers: {
      catalog: {
        disableOverrides: { read: () => ({ disabledProviders: {} }) },
        // The host of 'other' merely begins with a known domain. It must not match, or key 'd'
        // would go to a stranger.
        getActiveCatalog: () => ({
          providers: [
            provider('router', 'https://openrouter.ai/api'),
            provider('plan', 'https://api.z.ai/api/anthropic'),
            provider('free', 'https://unlimited.openrouter.ai/api'),
            provider('other', 'https://openrouter.ai.example.com/api'),
            provider('refused', 'https://open.bigmodel.cn/api'),
            provider('keyless', 'https://openrouter.ai/api'),
          ],
        }),
      },
    } as never,
    async fetch(url, { headers } = {}) {
      asked.push(`${url} ${new Headers(headers).get('authorization')}`)
      return ANSWERS[String(url)] ? Response.json(ANSWERS[String(url)]) : new Response('no', { status: 401 })
    },
    // A Thursday.
    now: () => Date.UTC(2026, 11, 31, 20),
  })
  // For the router 50 - 37.5 = 12.5 is spent, which is 25 %, and the Monday after Thursday 31
  // December is 4 January. The plan's window is 5 × 60 = 300 minutes, as its TIME_LIMIT entry is
  // passed over. An unlimited key and a refused one give no row.
  expect(await read()).toMatchObject([
    {
      providerId: 'router',
      usage: { windows: [{ usedPercent: 25, minutes: 10_080, resetsAtMs: Date.UTC(2027, 0, 4) }] },
      budget: { spent: 12.5, limit: 50, currency: 'USD' },
    },
    { providerId: 'plan', usage: { windows: [{ usedPercent: 34, minutes: 300, resetsAtMs: 1_800_000_000_000 }] } },
  ])
  // The clock stands still, so this second reading must come from the remembered answers. The list
  // below stays at four requests, which shows that empty and failed results are remembered too.
  await read()
  expect(asked).toEqual([
    'https://openrouter.ai/api/v1/key Bearer a',
    'https://api.z.ai/api/monitor/usage/quota/limit Bearer b',
    'https://unlimited.openrouter.ai/api/v1/key Bearer c',
    'https://open.bigmodel.cn/api/monitor/usage/quota/limit Bearer e',
  ])
})

test('the gateway tells what is left for the account’s key, also when that was renewed since', async () => {
  const app = await startAccountApp()
  const { router, accounts, providers, network } = app
  onTestFinished(createAccountUsage({ router, accounts, providers, fetch: network.fetch }).dispose)
  await app.signIn('ada@example.com')
  await vi.waitFor(() => expect(app.access.credentials()).not.toBeNull())
  // Happens before the first question, so no answer remembered for the old key can stand in for a
  // new request.
  app.service.gateway.rotateAll()
  expect(await app.ask(accountUsageChannels.accountUsage.readKeyQuotas)).toMatchObject([
    {
      providerId: 'pelim',
      usage: { windows: [{ usedPercent: 25, resetsAtMs: Date.UTC(2027, 1, 1) }] },
      budget: { spent: 12.5, limit: 50, currency: 'USD', spentToday: 1.25 },
    },
  ])
})

test('the user’s own keys don’t wait for a silent gateway', async () => {
  const app = await startAccountApp()
  const { router, accounts, providers, network } = app
  onTestFinished(createAccountUsage({ router, accounts, providers, fetch: network.fetch }).dispose)
  await app.signIn('ada@example.com')
  await vi.waitFor(() => expect(app.access.credentials()).not.toBeNull())
  // The delay lies between the 3 seconds that a caller waits for the gateway and the 10 seconds
  // after which the request itself is given up.
  app.service.fail('/v2/user/info', { kind: 'late', delayMs: 5000 })
  const { readKeyQuotas } = accountUsageChannels.accountUsage
  expect(await app.ask(readKeyQuotas)).toEqual([])
  // The first request is still running and is shared. About 2 of its 5 seconds remain, which fits
  // into the new wait of 3 seconds.
  expect(await app.ask(readKeyQuotas)).toMatchObject([{ providerId: 'pelim' }])
})
