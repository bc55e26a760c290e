/*
 * Works out which file an `IdentityFile` value names and which fingerprints a list of such files
 * stands for. Expansion fills in the percent tokens and the home folder for one host; the paths it
 * yields can then be looked up, with a cache that the caller owns and may share between calls.
 * Either step can answer with a token or reason in place of its result, so callers have to check
 * which one they got.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import { type IdentityFingerprints, resolveIdentityFingerprints } from '../connection/identities'
import type { LocalUser } from './localUser'

/** What OpenSSH tries where nothing is configured. */
export const DEFAULT_IDENTITIES = ['id_rsa', 'id_ecdsa', 'id_ecdsa_sk', 'id_ed25519', 'id_ed25519_sk']

interface IdentityHost {
  readonly alias: string
  readonly hostname: string
  readonly port: number
  readonly user: string
  readonly proxyJump?: string | undefined
  readonly hostKeyAlias?: string | undefined
}

type IdentityPath = { readonly filePath: string } | { readonly unsupportedToken: string }

/** The file that an `IdentityFile` means for a host. */
export function expandIdentityFile(value: string, host: IdentityHost, user: LocalUser): IdentityPath {
  const { alias, hostname, port, proxyJump = '', hostKeyAlias = alias } = host
  // Functions, so that the hash for `%C` is computed only when a value asks for it.
  const tokens = new Map<string, () => string>([
    ['%', () => '%'],
    [
      'C',
      () => createHash('sha1').update([user.hostName, hostname, port, host.user, proxyJump].join('')).digest('hex'),
    ],
    ['d', () => user.home],
    ['h', () => hostname],
    ['i', () => String(user.id)],
    ['j', () => proxyJump],
    ['k', () => hostKeyAlias],
    ['L', () => user.hostName.split('.')[0] ?? ''],
    ['l', () => user.hostName],
    ['n', () => alias],
    ['p', () => String(port)],
    ['r', () => host.user],
    ['u', () => user.name],
  ])
  let expanded = ''
  for (let at = 0; at < value.length; at++) {
    if (value[at] !== '%') {
      expanded += value[at]
      continue
    }
    // Moves past the letter too: in `%%h` the pair gives `%` and the `h` then stands for itself. A
    // `%` at the very end finds no letter and is reported as the unsupported token `%`.
    const letter = value.charAt(++at)
    const token = tokens.get(letter)
    if (!token) return { unsupportedToken: `%${letter}` }
    expanded += token()
  }
  const isHome = /^~(?:[\\/]|$)/.test(expanded)
  return { filePath: isHome ? path.join(user.home, expanded.slice(1)) : path.resolve(expanded) }
}

/** Lookups of one reading of the configuration: each file is read once. */
export type FingerprintCache = Map<string, Promise<IdentityFingerprints>>

export type FingerprintSet = { readonly fingerprints: readonly string[] } | { readonly unsupportedReason: string }

/** The keys that an agent may offer where only those of the configured files count. */
export async function resolveCompleteFingerprintSet(
  paths: readonly string[],
  defaultsOnly: boolean,
  cache: FingerprintCache,
): Promise<FingerprintSet> {
  const found = new Set<string>()
  for (const file of paths) {
    // The promise is stored before it is awaited, so a path that comes again shares the lookup
    // even while that is still running.
    const lookup = cache.get(file) ?? resolveIdentityFingerprints(file)
    cache.set(file, lookup)
    const { fingerprints, missing } = await lookup
    // A default identity that doesn't exist is normal and skipped. A configured one goes on to the
    // check below, where having no fingerprint ends the whole search.
    if (defaultsOnly && missing) continue
    if (!fingerprints.length) {
      return {
        unsupportedReason: defaultsOnly
          ? `default identity ${file} exists but Marnu cannot resolve its public key`
          : `IdentityFile ${file} has no public key Marnu can resolve without reading the private key`,
      }
    }
    for (const fingerprint of fingerprints) found.add(fingerprint)
  }
  if (!found.size) return { unsupportedReason: 'IdentitiesOnly yes has no identity Marnu can pin in ssh-agent' }
  return { fingerprints: [...found] }
}
