/*
 * Checks the policy that fetches a signed manifest, keeps it in a file and reports its decisions,
 * then the functions for manifests, versions, canonical text and settings by themselves. `signed`
 * makes manifests with a key pair created for the run, and `create` builds a policy around the
 * matching public key and a temporary folder. Two policies made in one test share that folder,
 * which is how a restart is played. The clock is faked, so expiry comes when a test moves the time
 * on.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '../../../foundation/clock'
import { canonicalJson } from './canonicalJson'
import { type CompatibilityPolicyOptions, WechatCompatibilityPolicy } from './compatibilityPolicy'
import { isTrustedHelpUrl, parseVersion, validateManifest } from './manifest'
import { readPolicySource } from './policySource'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const NOW = 1_800_000_000_000
/**
 * The range holds 1.2.3-beta.2, the version that `create` gives the app, so this rule switches the
 * connection off.
 */
const rule = { minVersion: '1.2.3-beta.1', maxVersion: '1.2.3', action: 'disable', reason: 'protocol-change' }
const manifest = { schemaVersion: 1, sequence: 5, generatedAt: NOW - 1, expiresAt: NOW + 10_000, rules: [rule] }

/**
 * Signs the canonical text but serves indented JSON with the signature in front, so a manifest
 * that passes also shows that layout doesn't count. The changes are signed as well: a wrong field
 * is refused for itself and not for its signature.
 */
function signed(changes: object = {}): Buffer {
  const payload = { ...manifest, ...changes }
  const signature = sign(null, Buffer.from(canonicalJson(payload)), privateKey).toString('base64')
  return Buffer.from(JSON.stringify({ signature, ...payload }, null, 2))
}

let folder: string
beforeEach(() => {
  // Only these three are faked; file access and promises go on as usual.
  vi.useFakeTimers({ now: NOW, toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'wechat-policy-'))
})
afterEach(() => {
  vi.useRealTimers()
  fs.rmSync(folder, { recursive: true })
})

function create(options: Partial<CompatibilityPolicyOptions> = {}) {
  const decisions: boolean[] = []
  const log = { warn: vi.fn(), error: vi.fn() }
  const policy = new WechatCompatibilityPolicy({
    source: {
      address: 'https://marnu.example/wechat/compatibility.json',
      publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
      helpPrefixes: ['https://marnu.example/help'],
    },
    cachePath: path.join(folder, 'policy.json'),
    appVersion: '1.2.3-beta.2',
    // Tests that hand bytes to `apply` get nothing from the network in between.
    fetch: () => Promise.reject(new Error('offline')),
    onDecision: ({ disabled }) => decisions.push(disabled),
    log,
    clock: { ...systemClock, now: () => Date.now() },
    ...options,
  })
  return { policy, decisions, log }
}

test('a signed manifest switches the connection off until it expires, also after a restart', async () => {
  // Both policies take from this one list: the first gets sequence 5, the second the older
  // sequence 4, which has no rules and would switch the connection on again.
  const served = [signed(), signed({ sequence: 4, rules: [] })]
  const first = create({ fetch: async () => new Response(new Uint8Array(served.shift() ?? [])) })
  first.policy.start()
  await vi.waitFor(() => expect(first.decisions).toEqual([true]))
  // The second policy starts from this file, so it has to be there before the first one is
  // disposed.
  await vi.waitFor(() => expect(fs.existsSync(path.join(folder, 'policy.json'))).toBe(true))
  first.policy.dispose()

  const second = create({ fetch: async () => new Response(new Uint8Array(served.shift() ?? [])) })
  second.policy.start()
  // Read right after `start`, before the answer of `fetch` can have arrived, so the decision comes
  // from the file.
  expect(second.policy.decision).toEqual({ disabled: true, sequence: 5, reasonCode: 'protocol-change' })
  // An older one that is served again changes nothing.
  await vi.waitFor(() => expect(second.log.warn.mock.calls).toMatchObject([[/./, { code: 'SEQUENCE_ROLLBACK' }]]))
  // The manifest ends ten seconds after NOW. Nine seconds change nothing; one more brings the
  // second decision without a new manifest.
  await vi.advanceTimersByTimeAsync(9_000)
  expect(second.decisions).toEqual([true])
  await vi.advanceTimersByTimeAsync(1_000)
  expect(second.decisions).toEqual([true, false])
  second.policy.dispose()
})

test.each<[string, object | Buffer, string]>([
  ['changed', Buffer.from(signed().toString().replace('"1.2.3"', '"9.9.9"')), 'SIGNATURE_INVALID'],
  ['from the future', signed({ generatedAt: NOW + 3_600_000, expiresAt: NOW + 7_200_000 }), 'GENERATED_AT_IN_FUTURE'],
  ['with more in it', signed({ enable: true }), 'MANIFEST_SHAPE_INVALID'],
  ['too long', Buffer.alloc(70_000, ' '), 'MANIFEST_TOO_LARGE'],
  ['no JSON', Buffer.from('<html>'), 'MANIFEST_JSON_INVALID'],
])('a manifest that is %s changes nothing', (_, bytes, code) => {
  const { policy, decisions } = create()
  expect(() => policy.apply(bytes as Buffer)).toThrow(code)
  expect(decisions).toEqual([])
  // A good manifest still counts afterwards, so the refused one has left nothing behind that
  // blocks it.
  policy.apply(signed())
  expect(decisions).toEqual([true])
  policy.dispose()
})

// Signatures aren't verified here, so each case reaches the check of its field. A code of null
// means that the manifest has to pass, as with reasons of 1 and 64 characters; 65 are too many.
test.each<[changes: object, code: string | null]>([
  [{ expiresAt: manifest.generatedAt }, 'EXPIRY_RANGE_INVALID'],
  [{ sequence: 0 }, 'SEQUENCE_INVALID'],
  [{ rules: [{ ...rule, more: 1 }] }, 'RULE_INVALID'],
  [{ rules: [{ ...rule, minVersion: '2.0.0' }] }, 'VERSION_RANGE_INVALID'],
  [{ rules: [{ ...rule, action: 'enable' }] }, 'ACTION_INVALID'],
  ...['A', '-a', 'a-', 'a'.repeat(65)].map((reason): [object, string] => [
    { rules: [{ ...rule, reason }] },
    'REASON_INVALID',
  ]),
  [{ rules: [{ ...rule, helpUrl: 'https://evil.example/help' }] }, 'HELP_URL_INVALID'],
  [{ rules: ['a', 'a'.repeat(64)].map((reason) => ({ ...rule, reason })) }, null],
])('%j: %s', (changes, code) => {
  const validate = () => validateManifest({ ...manifest, signature: '', ...changes }, ['https://marnu.example/help'])
  if (code) expect(validate).toThrow(code)
  else expect(validate).not.toThrow()
})

test.each([
  ['https://marnu.example/help', true],
  ['https://marnu.example/help/wechat', true],
  ['https://marnu.example/helpdesk', false],
  ['https://marnu.example/help/wechat?a', false],
  ['https://marnu.example/help/wechat#', false],
  ['https://marnu.example/help/..%2Fx', false],
  ['https://marnu.example/help/../x', false],
  ['https://marnu.example:8443/help', false],
  ['http://marnu.example/help', false],
])('users are led to %s: %s', (address, isTrusted) => {
  expect(isTrustedHelpUrl(address, ['https://marnu.example/help'])).toBe(isTrusted)
})

// The "v" and the blank fail at the pattern of `parseVersion`, the others in the package. The last
// one is 2 to the power of 53, one more than the largest safe integer.
test.each(['01.2.3', '1.2.3-01', 'v1.2.3', ' 1.2.3', '1.2', '9007199254740992.0.0'])('"%s" is no version', (text) => {
  expect(parseVersion(text)).toBeNull()
})

test('one value has one text', () => {
  // Keys are sorted by character code, so "B" comes before "a". What is undefined is left out, and
  // "é" stays as it is while control characters are escaped.
  expect(canonicalJson({ b: [1, null], a: 'é"\n\u0001', B: true, c: undefined })).toBe(
    '{"B":true,"a":"é\\"\\n\\u0001","b":[1,null]}',
  )
  expect(() => canonicalJson({ a: [1.5] })).toThrow('CANONICAL_NUMBER_INVALID')
})

test('a setting that is not whole switches nothing', () => {
  const source = { address: 'https://marnu.example/x', publicKey: 'k', helpPrefixes: ['https://marnu.example/'] }
  expect(readPolicySource(JSON.stringify(source))).toEqual(source)
  for (const text of [undefined, '', '{}', JSON.stringify({ ...source, address: 'x' })]) {
    expect(readPolicySource(text)).toBeNull()
  }
})
