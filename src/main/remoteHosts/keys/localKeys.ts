/*
 * Lists the key pairs of a folder from their public halves and never opens a private one. A name
 * counts as a pair only when it stands there with and without `.pub`. All pairs are read at once,
 * then sorted by type and path. An unreadable public half costs the pair its type, comment and
 * fingerprint, but not its place in the list.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import type { LocalSshKey } from '@marnu/maker-shared/remoteHosts/hosts'
import { errorCode } from '../../foundation/errorCode'
import { fingerprintPublicKey } from './publicKeyLine'

const MAX_PUBLIC_KEY_BYTES = 64 * 1024
const TYPE_ORDER = ['ed25519', 'rsa', 'ecdsa']

/** The key pairs in the user's SSH folder. */
export async function listLocalSshKeys(
  folder: string,
  agentFingerprints: ReadonlySet<string>,
): Promise<readonly LocalSshKey[]> {
  const names = new Set(await readNames(folder))
  const pairs = [...names].filter((name) => name.endsWith('.pub') && names.has(name.slice(0, -4)))
  const keys = await Promise.all(
    pairs.map((name) => {
      const publicPath = path.join(folder, name)
      return readKeyMetadata(publicPath.slice(0, -4), publicPath, agentFingerprints)
    }),
  )
  return keys.toSorted((a, b) => placeOf(a.type) - placeOf(b.type) || a.privateKeyPath.localeCompare(b.privateKeyPath))
}

async function readNames(folder: string): Promise<readonly string[]> {
  try {
    return await fs.readdir(folder)
  } catch (error) {
    // A user without an SSH folder simply has no keys, while other errors, such as a lack of
    // rights, reach the caller.
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}

/**
 * Unknown types get 3, after ecdsa with 2. The -1 of a bare `indexOf` would put them first.
 */
const placeOf = (type: string) => (TYPE_ORDER.includes(type) ? TYPE_ORDER.indexOf(type) : TYPE_ORDER.length)

/** A pair whose public half can't be read is listed all the same. */
export async function readKeyMetadata(
  privateKeyPath: string,
  pubkeyPath: string,
  agentFingerprints: ReadonlySet<string>,
): Promise<LocalSshKey> {
  const line = await readBoundedFileFollowLinks(pubkeyPath, MAX_PUBLIC_KEY_BYTES).then(
    (bytes) => bytes?.toString('utf8').trim() ?? '',
    () => '',
  )
  // The second word, the encoded key, is skipped. The rest is the comment, in which a run of
  // spaces becomes a single one.
  const [word = '', , ...comment] = line.split(/\s+/)
  const fingerprintSha256 = fingerprintPublicKey(line)
  // Without a readable time the field is left out, and the pair is still listed.
  const mtime = await fs.stat(privateKeyPath).then(
    (status) => status.mtime,
    () => undefined,
  )
  return {
    privateKeyPath,
    pubkeyPath,
    type: typeOf(word),
    comment: comment.join(' '),
    ...(fingerprintSha256 && { fingerprintSha256 }),
    inAgent: fingerprintSha256 !== undefined && agentFingerprints.has(fingerprintSha256),
    ...(mtime && { mtimeIso: mtime.toISOString() }),
  }
}

const SECURITY_KEY_TYPES = new Map([
  ['sk-ssh-ed25519@openssh.com', 'ed25519-sk'],
  ['sk-ecdsa-sha2-nistp256@openssh.com', 'ecdsa-sk'],
])

function typeOf(word: string): string {
  // "ssh-rsa" becomes "rsa" and "ssh-ed25519" becomes "ed25519". An unfamiliar word is kept as it
  // is, and an empty line gives "unknown".
  if (word.startsWith('ssh-')) return word.slice(4)
  if (word.startsWith('ecdsa-')) return 'ecdsa'
  return SECURITY_KEY_TYPES.get(word) ?? (word || 'unknown')
}
