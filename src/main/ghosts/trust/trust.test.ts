/*
 * Signs a tiny package with keys made on the spot, and checks which trust it earns or that it is
 * refused. signedBy writes a signature file that fits the two fixed files; the cases then put
 * other files, versions or keys beside it. The registry knows the first two key pairs, so the
 * third stands for somebody unknown. The last test takes such a trust on to the check before
 * installation.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { readGhostTrustRegistry } from '@marnu/maker-shared/ghosts/trustRegistry'
import { expect, test } from 'vitest'
import type { PackagedFile } from '../packages'
import { assertMayBeInstalled, readGhostTrust, SIGNATURE_FILE } from '.'

/**
 * Ed25519, since readGhostTrust verifies without naming a digest, which suits such keys.
 */
const [maker, reviewer, stranger] = [1, 2, 3].map(() => generateKeyPairSync('ed25519'))
const signerOf = (name: string, keys: typeof maker) => ({
  name,
  publicKey: keys?.publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
})
const registry = readGhostTrustRegistry({
  publishers: { acme: signerOf('Acme', maker), broken: { name: 1 } },
  reviewers: { anna: signerOf('Anna', reviewer) },
})

const manifest = { schemaVersion: 3, id: 'notes', name: 'Notes', version: '1.0.0' } as const
const file = (path: string, content: string): PackagedFile => ({
  ...{ path, bytes: Buffer.from(content), isExecutable: false },
})
const files = [file('ghost.json', '{}'), file('main.js', 'marnu')]

/**
 * Each role, publisher or review, comes with the key id it claims and the keys it really signs
 * with, so the two can disagree.
 */
function signedBy(signers: Readonly<Record<string, readonly [string, typeof maker]>>, version = '1.0.0') {
  // Whoever signs may name the files in another order.
  const stated = files.toReversed().map(({ path, bytes }) => ({
    ...{ path, bytes: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') },
  }))
  // Signed as exactly this text and stored as a string inside the file, so reading gives back the
  // same bytes that were signed.
  const statement = JSON.stringify({ schemaVersion: 1, ghostId: 'notes', ghostVersion: version, files: stated })
  const signatures = Object.entries(signers).map(([role, [keyId, keys]]) => {
    if (!keys) throw new Error('no key')
    return [role, { keyId, signature: sign(null, Buffer.from(statement), keys.privateKey).toString('base64') }]
  })
  return file(SIGNATURE_FILE, JSON.stringify({ statement, ...Object.fromEntries(signatures) }))
}

// An unknown key id is no reason to refuse: "somebody" leaves the package unverified, and "bob" as
// reviewer leaves it at the level its publisher has earned.
test.each([
  [[], 'unverified', undefined],
  [[signedBy({ publisher: ['acme', maker] })], 'verified-publisher', 'Acme'],
  [[signedBy({ publisher: ['somebody', stranger] })], 'unverified', undefined],
  [[signedBy({ publisher: ['acme', maker], review: ['anna', reviewer] })], 'reviewed', 'Acme'],
  [[signedBy({ publisher: ['acme', maker], review: ['bob', stranger] })], 'verified-publisher', 'Acme'],
])('a package with %#. signature is %s', (more, level, publisherName) => {
  const trust = readGhostTrust({ manifest, files: [...files, ...more] }, registry)
  expect([trust.level, trust.publisherName]).toEqual([level, publisherName])
})

const good = signedBy({ publisher: ['acme', maker] })
// Each case breaks one thing. "acme" is known, so a signature by other keys can't pass as unknown.
// An added or missing file changes the count, 3 or 1 against the 2 stated. "mArnu" has the same 5
// bytes in length as "marnu", so only its hash gives it away.
test.each([
  ['by a stranger in the name of another', [...files, signedBy({ publisher: ['acme', stranger] })]],
  ['of a version before', [...files, signedBy({ publisher: ['acme', maker] }, '0.9.0')]],
  ['without a file that lies there', [...files, file('more.js', ''), good]],
  ['with a file that is missing', [files[0], good]],
  ['with a file that was exchanged', [files[0], file('main.js', 'mArnu'), good]],
  ['that says nothing', [...files, file(SIGNATURE_FILE, '{}')]],
])('a signature %s is refused', (_, found) => {
  const all = found.filter((one) => one !== undefined)
  expect(() => readGhostTrust({ manifest, files: all }, registry)).toThrow('signature')
})

test('names and servers of the app’s makers are theirs alone', () => {
  // The official level is made by hand, as readGhostTrust doesn't give it to any package.
  const [trust, official] = [readGhostTrust({ manifest, files }), { level: 'marnu-official' } as never]
  const oauth = { authorizeUrl: 'https://a.example', tokenUrl: 'https://a.example', tokenBroker: 'marnu' }
  const secrets = [{ key: 'login', label: 'Login', source: 'oauth', oauth }]
  const brokered = { manifest: { ...manifest, network: { hosts: ['a.example'], secrets } } }
  const named = { manifest: { ...manifest, id: 'marnu-github' } }
  expect(() => assertMayBeInstalled({ manifest }, trust)).not.toThrow()
  // Each has one reason to be refused: the first keeps a free id but names a broker, the second
  // has only the reserved name.
  for (const found of [brokered, named]) {
    expect(() => assertMayBeInstalled(found, trust)).toThrow()
    expect(() => assertMayBeInstalled(found, official)).not.toThrow()
  }
})
