/*
 * Reads public keys and turns them into fingerprints, by which the agent's keys are chosen and
 * hosts are compared with what is shown to the user. The file lookups report failure as flags and
 * don't throw.
 */
import { createHash } from 'node:crypto'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import ssh2, { type ParsedKey } from 'ssh2'
import { errorCode } from '../../foundation/errorCode'

/** The longest RSA key with a long comment stays far below. */
const MAX_PUBLIC_KEY_BYTES = 64 * 1024

/**
 * A type, the key in base64 and perhaps a comment. A private key in PEM form begins with dashes,
 * doesn't match and isn't parsed.
 */
const PUBLIC_KEY = /^(?:ssh-|ecdsa-|sk-)[\w@.-]{1,64}\s+[A-Za-z0-9+/=]+(?:\s|$)/

export interface FingerprintOfFile {
  readonly fingerprint?: string
  /**
   * Only for a file that doesn't exist; anything else that yields no key is `invalid`. With a
   * fingerprint both are false.
   */
  readonly missing: boolean
  readonly invalid: boolean
}

export interface IdentityFingerprints {
  readonly fingerprints: readonly string[]
  readonly missing: boolean
  readonly invalid: boolean
}

/** As `ssh-keygen -l` shows it. */
export const fingerprintOf = (publicKey: Uint8Array): string =>
  `SHA256:${createHash('sha256').update(publicKey).digest('base64').replaceAll('=', '')}`

export function parseKey(text: string | Buffer | ParsedKey): ParsedKey | Error {
  const parsed: ParsedKey | readonly ParsedKey[] | Error = ssh2.utils.parseKey(text)
  // ssh2 can answer with a list; the first key counts, and an empty list becomes an Error like any
  // other failure.
  if (!Array.isArray(parsed)) return parsed as ParsedKey | Error
  return parsed[0] ?? new Error('the file holds no key')
}

export async function fingerprintPublicKeyFile(path: string): Promise<FingerprintOfFile> {
  try {
    // No content becomes an empty text, which fails the pattern and ends as `invalid`.
    const text = (await readBoundedFileFollowLinks(path, MAX_PUBLIC_KEY_BYTES))?.toString('utf8').trim() ?? ''
    const key = PUBLIC_KEY.test(text) ? parseKey(text) : undefined
    if (!key || key instanceof Error) return { missing: false, invalid: true }
    return { fingerprint: fingerprintOf(key.getPublicSSH()), missing: false, invalid: false }
  } catch (error) {
    const missing = errorCode(error) === 'ENOENT'
    return { missing, invalid: !missing }
  }
}

/** Of an identity file, whose private part is never read: its public one lies beside it. */
export async function resolveIdentityFingerprints(path: string): Promise<IdentityFingerprints> {
  // `id` leads to `id`, then `id.pub`; a path that already ends in `.pub` stands alone. The first
  // fingerprint found ends the search.
  const candidates = /\.pub$/i.test(path) ? [path] : [path, `${path}.pub`]
  const looks: FingerprintOfFile[] = []
  for (const candidate of candidates) {
    const look = await fingerprintPublicKeyFile(candidate)
    if (look.fingerprint) return { fingerprints: [look.fingerprint], missing: false, invalid: false }
    looks.push(look)
  }
  // Missing means that no candidate exists. A private `id` without `id.pub` is therefore invalid
  // and not missing.
  return {
    fingerprints: [],
    missing: looks.every(({ missing }) => missing),
    invalid: looks.some(({ invalid }) => invalid),
  }
}
