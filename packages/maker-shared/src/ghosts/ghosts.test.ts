/*
 * Checks the rules for plug-in keys, versions, hosts, links and consent to updates, mostly with
 * tables of an input and its expected answer. Malformed keys and versions give null, and addresses
 * that break a rule give false.
 */
import { expect, test } from 'vitest'
import { isGhostCardLink, isGhostPreviewUrl, isNamedHost } from './hosts'
import { ghostKeyOf, parseGhostKey } from './identity'
import type { GhostManifest } from './manifest'
import { evaluateGhostInstallConsent } from './permissions'
import { compareMarnuVersions } from './versions'

test.each([
  ['notes', { namespace: null, ghostId: 'notes' }],
  ['_root__notes', { namespace: null, ghostId: 'notes' }],
  ['_ns__acme__notes', { namespace: 'acme', ghostId: 'notes' }],
  ['_ns__acme__notes__more', null],
  ['_ns____notes', null],
  ['_other__notes', null],
  ['../notes', null],
  [undefined, null],
])('the key %j names %j', (key, identity) => {
  expect(parseGhostKey(key)).toEqual(identity)
  // A key without a prefix is left out, since ghostKeyOf writes the same identity with '_root__'
  // in front and would not give it back.
  if (identity && key !== identity.ghostId) expect(ghostKeyOf(identity)).toBe(key)
})

test('versions stand in the order in which they appear', () => {
  const ordered = ['1.0.0-1', '1.0.0-alpha', '1.0.0-alpha.1', '1.0.0-alpha.b', '1.0.0', '1.2.0', '1.10.0']
  // As plain numbers both would round to 1e20 and look equal, and as strings the longer one would
  // come first.
  ordered.push('99999999999999999999.0.0', '100000000000000000000.0.0')
  for (const [place, version] of ordered.entries()) {
    // The last version has no successor, so it is held against 0.0.1, which it must exceed.
    expect(compareMarnuVersions(version, ordered[place + 1] ?? '0.0.1')).toBe(place + 1 < ordered.length ? -1 : 1)
  }
  expect(compareMarnuVersions('1.0.0+build', '1.0.0')).toBe(0)
  for (const wrong of ['01.0.0', '1.0', '1.0.0-01', '1.0.0-', 'v1.0.0']) {
    expect(compareMarnuVersions(wrong, '1.0.0')).toBe(null)
  }
})

// A star needs a label and a dot before the rest: 'example.org' has neither, and 'badexample.org'
// lacks the dot.
test.each([
  ['api.example.org', ['api.example.org'], true],
  ['API.example.org', ['*.Example.org'], true],
  ['example.org', ['*.example.org'], false],
  ['badexample.org', ['*.example.org'], false],
  ['api.example.org.evil.net', ['api.example.org'], false],
])('%s is named by %j: %s', (host, patterns, isNamed) => {
  expect(isNamedHost(host, patterns)).toBe(isNamed)
})

// Plain http passes for localhost but not for the other listed host, and a user name in the
// address rules out even a listed host.
test.each([
  ['https://docs.example.org/a', true],
  ['http://docs.example.org/a', false],
  ['http://localhost:5173/', true],
  ['https://user@docs.example.org/', false],
  ['https://elsewhere.net/', false],
])('a preview of %s is allowed: %s', (url, isAllowed) => {
  expect(isGhostPreviewUrl(['docs.example.org', 'localhost'], url)).toBe(isAllowed)
})

// A URL parser would drop the leading tab, so the text itself has to be checked.
test.each([
  ['https://example.org/a?b#c', true],
  ['HTTP://example.org', true],
  ['https://example.org/a b', false],
  ['\thttps://example.org', false],
  ['javascript:alert(1)', false],
])('a card may lead to %j: %s', (url, isAllowed) => {
  expect(isGhostCardLink(url)).toBe(isAllowed)
})

test('an update that takes a login in place of a typed key, or wants more of one, is asked about', () => {
  const base = { schemaVersion: 3, id: 'notes', name: 'Notes', version: '1.0.0' } as const
  const withSecret = (more: object): GhostManifest => ({
    ...{ ...base, network: { hosts: ['a.example'], secrets: [{ key: 'token', label: 'Token', ...more }] } },
  })
  const oauth = { authorizeUrl: 'https://a.example/a', tokenUrl: 'https://a.example/t' }
  const login = (scopes: readonly string[]) => withSecret({ source: 'oauth', oauth: { ...oauth, scopes } })
  expect(evaluateGhostInstallConsent(withSecret({}), withSecret({}))).toBe(null)
  // In both pairs the key stays 'token' and the change lies in its source or scopes, so comparing
  // keys alone would find nothing to ask.
  for (const [old, next] of [
    [withSecret({}), withSecret({ source: 'gh-cli' })],
    [login(['read']), login(['read', 'write'])],
  ] as const) {
    expect(evaluateGhostInstallConsent(old, next)).toMatchObject({ added: [{ key: 'network:secret:token' }] })
  }
})
