/*
 * Tests the sign-in parts one by one: the parsing of addresses and headers by tables, polling and
 * backoff with a clock that the test moves itself, and the hosted way against a local cloud. Real
 * timers run only where a limit of a few milliseconds is the thing tested.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { AuthApiError } from '../../accounts'
import type { PollAnswer } from '../accountService/answers'
import { MarnuAuthClient } from '../accountService/client'
import { startCloud } from '../testing'
import { launchAuthBrowser, openHostedBrowserAuthorization } from './browserSignIn'
import { runHostedCallbackPolling } from './hostedCallback'
import { parseAuthLoopbackCallback } from './loopbackCallback'
import { AuthRefreshBackoff } from './refreshFailure'
import { pickOAuthResultPageLang, renderResultPage } from './resultPage'
import { awaitLoginProvidersWithPreparingGate } from './startupTimeout'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

test('what a request to the loopback address says', () => {
  // The rows also fix the precedence: a refusal wins over a code in the same address, and a
  // missing state counts like a wrong one. Null is for requests that deserve no page at all.
  for (const [address, expected] of [
    ['/auth/callback?state=s&code=c', { code: 'c' }],
    ['/auth/callback?state=s&error=access_denied&code=c', { error: 'access_denied' }],
    ['/auth/callback?state=s', { error: 'INVALID_AUTH_CODE' }],
    ['/auth/callback?state=x&code=c', { error: 'STATE_MISMATCH' }],
    ['/auth/callback?error=access_denied', { error: 'STATE_MISMATCH' }],
    ['/favicon.ico?state=s&code=c', null],
    ['//evil.test/auth/callback?state=s&code=c', null],
    ['http://[', null],
    [undefined, null],
  ] as const) {
    // The address is given as the message, so that a failure names its row.
    expect(parseAuthLoopbackCallback(address, 's'), address).toEqual(expected)
  }
})

test('a browser that can’t reach the app: the service keeps the answer for whoever knows the secret', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  // The consent page answers 404 where it finds neither a visitor nor a person of the realm.
  cloud.state.addPerson('ada@example.com')
  const baseUrl = cloud.urls.global ?? ''
  const client = new MarnuAuthClient({
    ...{ baseUrl, region: 'global', deviceId: 'd', clientType: 'desktop', fetch },
  })
  const answer = await openHostedBrowserAuthorization(
    client,
    { kind: 'social', providerOrConnectionId: 'github', codeChallenge: 'c' },
    new AbortController().signal,
    { openExternal: async (address) => void (await cloud.browse(address)), log: silent },
  )
  expect(answer).toEqual({ code: expect.any(String) })
  // A wrong secret gets the same answer as one whose browser isn't done yet, so a guess learns
  // nothing.
  expect(await client.pollDesktopAuthorization('guessed')).toEqual({ status: 'pending' })
})

test('polling gives up after failures in a row, at its limit, and when the user does', async () => {
  const failure = new AuthApiError('NETWORK_ERROR', 0, '')
  let time = 0
  // Plays a list of answers, throwing those that are errors; once the list is empty, the answer is
  // pending for ever. Time moves only in sleep, so the ten seconds pass without waiting.
  const run = (answers: readonly (PollAnswer | Error)[], signal = new AbortController().signal) => {
    const left = [...answers]
    time = 0
    return runHostedCallbackPolling({
      ...{ signal, timeoutMs: 10_000, maxConsecutiveFailures: 2, now: () => time },
      poll: async () => {
        const next = left.shift() ?? { status: 'pending' }
        if (next instanceof Error) throw next
        return next
      },
      sleep: async (delayMs) => {
        time += delayMs
      },
    })
  }
  // Two failures are the limit, but the pending answer between them starts the count again, so the
  // code is still reached.
  expect(await run([failure, { status: 'pending' }, failure, { status: 'done', code: 'c' }])).toEqual({ code: 'c' })
  // Without an answer in between the second failure ends it, and its code becomes the result.
  expect(await run([failure, failure])).toEqual({ error: 'NETWORK_ERROR' })
  expect(await run([{ status: 'error', error: 'access_denied' }])).toEqual({ error: 'access_denied' })
  expect(await run([])).toEqual({ error: 'REQUEST_TIMEOUT' })
  expect(await run([], AbortSignal.abort())).toEqual({ error: 'USER_CANCELLED' })
})

test('a browser that doesn’t open is no reason to wait', async () => {
  // Never settles, so that only the time limit or the user can end the launch.
  const never = () => new Promise<void>(() => {})
  const user = new AbortController()
  expect(await launchAuthBrowser(never, user.signal, 20)).toEqual({ opened: false, error: 'BROWSER_OPEN_TIMEOUT' })
  const failing = launchAuthBrowser(() => Promise.reject(new Error('none')), user.signal)
  expect(await failing).toEqual({ opened: false, error: 'BROWSER_OPEN_FAILED' })
  const waiting = launchAuthBrowser(never, user.signal)
  user.abort()
  expect(await waiting).toEqual({ opened: false, error: 'USER_CANCELLED' })
})

test('providers that come too late leave the page with what it was told', async () => {
  const info = vi.fn()
  // Replaced at once by the resolve function below, as a promise runs its executor synchronously.
  // The test can so decide when the providers arrive.
  let tell = (_: string) => {}
  const providers = new Promise<string>((resolve) => {
    tell = resolve
  })
  const gate = awaitLoginProvidersWithPreparingGate(providers, { ...silent, info }, 10)
  await expect(gate).rejects.toMatchObject({ code: 'AUTH_SERVICE_UNAVAILABLE' })
  // The gate has already rejected; this late value may only reach the log.
  tell('late')
  await vi.waitFor(() => expect(info).toHaveBeenCalledWith('login providers settled after preparing gate timeout'))
})

test('a failed refresh waits a minute at least, as long as the service asks, and for no other sign-in', () => {
  let now = 1000
  const backoff = new AuthRefreshBackoff(() => now)
  // The service asks for 10 seconds, less than the minute that is the least: 1000 + 60,000 gives
  // 61,000, so 60,000 remain.
  expect(backoff.defer(1, now + 10_000)).toBe(60_000)
  expect(backoff.defer(1, now + 600_000)).toBe(600_000)
  // Each defer replaces the one before, so the ten minutes are forgotten.
  expect(backoff.defer(1, undefined)).toBe(60_000)
  now += 50_000
  // The clock stands at 51,000 and the retry at 61,000, which leaves 10,000. Another epoch has
  // nothing to wait for.
  expect([backoff.remaining(1), backoff.remaining(2)]).toEqual([10_000, 0])
})

test('the page in the browser speaks the first language that it knows, and needs nothing from the network', async () => {
  for (const [header, language] of [
    ['fr-FR,zh-HK;q=0.9', 'zh-TW'],
    ['zh-Hans-HK', 'zh'],
    ['zh-hant', 'zh-TW'],
    ['pt-BR', 'en'],
    ['ko-KR,en', 'ko'],
    ['', 'en'],
    [undefined, 'en'],
  ] as const) {
    expect(pickOAuthResultPageLang(header), header).toBe(language)
  }
  const page = await renderResultPage('success', 'ja')
  expect(page).toContain('<html lang="ja">')
  expect(page).toContain('<a href="marnu://focus/sign-in">Marnu に戻る</a>')
  // Thirty characters are enough to see that the picture is inline, and keep a failure message
  // short.
  expect(page.match(/src="([^"]{0,30})/)?.[1]).toMatch(/^data:image\/webp;base64,/)
  expect(page).not.toMatch(/https?:/)
})
