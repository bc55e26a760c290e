/*
 * Checks how the account service's answers are read and how addresses are built for it. Most cases
 * run a real client over a canned answer, so reading and checking happen as in the app without a
 * network. The search across two realms mixes hand-made clients with real ones that ask a local
 * test cloud, and the helpers for waiting times and email addresses are called directly.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../testing'
import { MarnuAuthClient } from './client'
import { discoverSsoOrgRealm, normalizeEmail } from './discovery'
import { retryAfterDeadline } from './retryAfter'

/**
 * A string goes out as it is, which lets a case answer with something that isn't JSON; anything
 * else is serialised first.
 */
const clientOf = (answer: unknown, status = 200, baseUrl = 'https://auth.test/base/') =>
  new MarnuAuthClient({
    ...{ baseUrl, region: 'global', deviceId: 'device', clientType: 'desktop' },
    fetch: async () => new Response(typeof answer === 'string' ? answer : JSON.stringify(answer), { status }),
  })

test('login methods of the future are passed over, malformed ones of today are not', async () => {
  const social = { type: 'social', providerId: 'github' }
  expect(await clientOf({ methods: [] }).discover('a@b.test')).toEqual([])
  expect(await clientOf({ methods: [{ type: 'passkey' }, social] }).discover('a@b.test')).toEqual([social])
  // An unknown method alone fails because nothing usable is left. A malformed known one fails the
  // whole answer, even with a valid method after it: the slashes in '../../admin' don't fit the
  // pattern for ids.
  for (const [answer, text] of [
    [{ methods: [{ type: 'passkey' }] }, 'no recognized login methods'],
    [{ methods: [{ type: 'social', providerId: '../../admin' }, social] }, 'malformed known login method'],
    [{ methods: 'all' }, 'invalid response'],
    ['<html>', 'invalid response'],
  ] as const) {
    await expect(clientOf(answer).discover('a@b.test')).rejects.toThrow(text)
  }
})

test('what comes from outside stays within its place in the address', () => {
  const request = { redirectUri: 'http://127.0.0.1:1/auth/callback', codeChallenge: 'c', state: 's&x=1' }
  const address = clientOf({}).buildAuthorizeUrl({ ...request, kind: 'sso', providerOrConnectionId: 'a/../../b?c#d' })
  expect(address).toBe(
    'https://auth.test/base/api/auth/sso/a%2F..%2F..%2Fb%3Fc%23d/authorize?client_type=desktop&device_id=device' +
      '&redirect_uri=http%3A%2F%2F127.0.0.1%3A1%2Fauth%2Fcallback&code_challenge=c&code_challenge_method=S256' +
      '&client_state=s%26x%3D1',
  )
  // Leaving out `baseUrl` passes undefined, so the default address of `clientOf` applies.
  const build = (id: string, baseUrl?: string) =>
    clientOf({}, 200, baseUrl).buildAuthorizeUrl({ ...request, kind: 'social', providerOrConnectionId: id })
  // Encoding leaves '..' unchanged, so this id has to be refused instead of escaped.
  expect(() => build('..')).toThrow('leads somewhere else')
  expect(() => build('github', 'http://auth.test')).toThrow('needs https')
})

test('an organisation signs in where it was found, if both realms have answered', async () => {
  const found = (region: 'cn' | 'global') => ({
    discoverSsoOrg: async () => ({ region, connections: [{ id: 'x', name: '' }] }),
  })
  const cloud = await startCloud({ realms: ['cn', 'global'] })
  onTestFinished(() => cloud.close())
  const real = (region: 'cn' | 'global') =>
    new MarnuAuthClient({
      ...{ baseUrl: cloud.urls[region] ?? '', region, deviceId: 'd', clientType: 'desktop', fetch },
    })
  expect(await discoverSsoOrgRealm('x', { cn: found('cn'), global: real('global') })).toMatchObject({ region: 'cn' })
  const both = discoverSsoOrgRealm('x', { cn: found('cn'), global: found('global') })
  await expect(both).rejects.toMatchObject({ code: 'ORG_REALM_AMBIGUOUS' })
  const none = discoverSsoOrgRealm('x', { cn: real('cn'), global: real('global') })
  await expect(none).rejects.toMatchObject({ code: 'ORG_SSO_NOT_FOUND', status: 404 })
  // From here the global realm gives no answer. One find is then not enough, since the other realm
  // might know the organisation too.
  cloud.fail('/api/auth/sso/discovery', { kind: 'cut' })
  const half = discoverSsoOrgRealm('x', { cn: found('cn'), global: real('global') })
  await expect(half).rejects.toMatchObject({ code: 'ORG_REALM_UNAVAILABLE' })
})

test('when the service wants to be asked again', () => {
  const now = Date.parse('2030-01-01T00:00:00Z')
  const server = 'Tue, 01 Jan 2030 05:00:00 GMT'
  // With a `date` header the wait is measured on the server's clock: 05:00:30 less 05:00:00 gives
  // 30 seconds from `now`, though that clock runs five hours ahead. A moment already past gives
  // `now` itself.
  for (const [retryAfter, date, expected] of [
    ['120', null, now + 120_000],
    [' ', null, undefined],
    ['soon', null, undefined],
    ['-5', null, undefined],
    ['99999999999999999999', null, undefined],
    ['Tue, 01 Jan 2030 05:00:30 GMT', server, now + 30_000],
    ['Tue, 01 Jan 2030 04:00:00 GMT', server, now],
    ['Tue, 01 Jan 2030 00:00:30 GMT', null, now + 30_000],
  ] as const) {
    const headers = new Headers({ 'retry-after': retryAfter, ...(date && { date }) })
    expect(retryAfterDeadline(headers, now), retryAfter).toBe(expected)
  }
})

test('addresses are compared in one form, and long ones refused', () => {
  expect(normalizeEmail('  Ada@Example.COM ')).toBe('ada@example.com')
  // The last address has 250 + 7 = 257 characters.
  for (const wrong of ['ada', 'a@b', `${'a'.repeat(250)}@b.test`]) {
    expect(() => normalizeEmail(wrong)).toThrow('Invalid email address')
  }
})
