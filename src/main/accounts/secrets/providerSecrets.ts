/*
 * Names, reads and writes the credentials of providers: keys, header sets and OAuth texts, with a
 * prefix for each kind, in the active owner's namespace. Ordinary reads and writes go through the
 * owner's `io`. Reads that precede an edit go past it to the ciphertext on disk, because they must
 * tell a missing secret from one that exists but can't be used. The lenient reads ask
 * `customProviderSource` where a custom provider's secrets lie; strict reads, stores and removals
 * take the stored id directly.
 */
import { createHook } from '@marnu/maker-shared/hook'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import {
  type CustomProviderSource,
  type HeaderMap,
  type ProviderKey,
  type ProviderSecrets,
  UNRECOVERABLE_PROVIDER_CREDENTIAL,
} from '../types'
import type { OwnerSecrets } from './ownerSecrets'
import { isMissing, type SecretStorage } from './secretFiles'

const BUILTIN_KEY = 'provider_key_'
const CUSTOM_KEY = 'custom_provider_key_'

/** The gateway's key has the name under which the pages store it. */
const providerSecretKey = (providerId: string) => (providerId === 'pelim' ? 'api_key' : BUILTIN_KEY + providerId)
/**
 * The agent has to stay last, since `findProviderOfKey` cuts at the last underscore. The id may
 * hold underscores itself: `custom_provider_key_my_corp_pi` gives `my_corp`. That rests on an
 * agent kind without any.
 */
const customKey = (storedId: string, agentKind: string) => `${CUSTOM_KEY}${storedId}_${agentKind}`
const customHeadersKey = (storedId: string, agentKind: string) => `custom_provider_headers_${storedId}_${agentKind}`
const oauthKey = (providerId: string) => `provider_oauth_${providerId}`

const MAX_KEY_LENGTH = 300

/**
 * Cuts the provider id out of the key. `provider_key_openai` has start 13 and end 19, which gives
 * `openai`; `custom_provider_key_mine_pi` has start 20 and end 24, which gives `mine`.
 */
function findProviderOfKey(key: unknown): ProviderKey | null {
  if (typeof key !== 'string' || key.length > MAX_KEY_LENGTH) return null
  if (key === providerSecretKey('pelim')) return { key, providerId: 'pelim', isCustom: false }
  const isCustom = key.startsWith(CUSTOM_KEY)
  const end = isCustom ? key.lastIndexOf('_') : key.length // the agent comes last
  // With an unknown prefix start equals end, so header and OAuth keys answer null. A custom key
  // without an agent, such as `custom_provider_key_mine`, has its last underscore at 19, before
  // start 20, and is refused too.
  const start = isCustom ? CUSTOM_KEY.length : key.startsWith(BUILTIN_KEY) ? BUILTIN_KEY.length : end
  return end > start ? { key, providerId: key.slice(start, end), isCustom } : null
}

export function createProviderSecrets(owner: OwnerSecrets, storage: SecretStorage, log: Logger): ProviderSecrets {
  const { io } = owner
  const customProviderSource = createHook<(providerId: string) => CustomProviderSource>((storedId) => ({ storedId }))

  /** Null when there is none. Whoever changes a secret must never mistake an unreadable one for a missing one. */
  function readStrict(key: string, unreadable: string, logAs?: string): string | null {
    const storageKey = owner.resolveStorageKey(key)
    if (storageKey === null) throw new Error('provider secret owner is unavailable')
    let ciphertext: string
    try {
      ciphertext = storage.readCiphertext(storageKey)
    } catch (error) {
      if (isMissing(error)) return null
      if (logAs) log.warn(logAs, { code: errorCode(error) })
      throw new Error(unreadable)
    }
    // Tested after the read on purpose: a secret that doesn't exist can be called missing even
    // while there is no encryption.
    if (!storage.isCredentialEncryptionAvailable()) throw new Error('provider credential encryption is unavailable')
    return ciphertext
  }

  // `parse` runs inside the `try`, so headers that decipher well but have the wrong shape count as
  // unrecoverable too. The symbol keeps this case apart from null, which means that nothing is
  // stored.
  function decipherOr<T>(ciphertext: string, logAs: string, parse: (text: string) => T) {
    try {
      return parse(storage.decipher(ciphertext))
    } catch {
      log.warn(logAs)
      return UNRECOVERABLE_PROVIDER_CREDENTIAL
    }
  }

  // Covers what `io.read` doesn't turn into null itself, such as an error while the headers are
  // parsed.
  function lenient<T>(logAs: string, providerId: string, agentKind: string, read: () => T | null): T | null {
    try {
      return read()
    } catch (error) {
      log.warn(logAs, { providerId, agent: agentKind, error: errorText(error) })
      return null
    }
  }

  return {
    findProviderOfKey,
    customProviderSource,
    providerKeys: {
      get: (providerId) => io.read(providerSecretKey(providerId)),
      has: (providerId) => io.read(providerSecretKey(providerId)) !== null,
      set: (providerId, key) => io.write(providerSecretKey(providerId), key),
      remove: (providerId) => io.remove(providerSecretKey(providerId)),
    },

    readCustomProviderKey: (providerId, agentKind) =>
      lenient('read custom provider key failed', providerId, agentKind, () => {
        const { storedId, ownKey } = customProviderSource.call(providerId)
        // The test is for the object, not for its value: `{ value: null }` answers null and
        // doesn't fall back to a key stored under the same id.
        return ownKey ? ownKey.value : io.read(customKey(storedId, agentKind))
      }),
    readCustomProviderHeaders: (providerId, agentKind) =>
      lenient('read custom provider headers failed', providerId, agentKind, () => {
        const text = io.read(customHeadersKey(customProviderSource.call(providerId).storedId, agentKind))
        return text === null ? null : parseCustomProviderHeaders(text)
      }),

    readCustomProviderKeyForMutation(storedId, agentKind) {
      const ciphertext = readStrict(
        customKey(storedId, agentKind),
        'existing provider credential is unreadable',
        'read custom provider key snapshot failed',
      )
      if (ciphertext === null) return null
      return decipherOr(ciphertext, 'decrypt custom provider key snapshot failed', (text) => text)
    },
    readCustomProviderHeadersForMutation(storedId, agentKind) {
      const ciphertext = readStrict(
        customHeadersKey(storedId, agentKind),
        'existing provider header credentials are unreadable',
      )
      if (ciphertext === null) return null
      return decipherOr(ciphertext, 'decrypt custom provider headers snapshot failed', parseCustomProviderHeaders)
    },
    storeCustomProviderKey: (storedId, agentKind, key) => io.write(customKey(storedId, agentKind), key),
    storeCustomProviderHeaders: (storedId, agentKind, headers) =>
      io.write(customHeadersKey(storedId, agentKind), JSON.stringify(headers)),
    removeCustomProviderKey: (storedId, agentKind) => io.remove(customKey(storedId, agentKind)),
    removeCustomProviderHeaders: (storedId, agentKind) => io.remove(customHeadersKey(storedId, agentKind)),

    genericOAuthSecretIo: {
      readStrict(providerId) {
        const unreadable = 'existing OAuth credential is unreadable'
        const ciphertext = readStrict(oauthKey(providerId), unreadable, 'read generic oauth blob snapshot failed')
        if (ciphertext === null) return null
        const text = decipherOr(ciphertext, 'decrypt generic oauth blob snapshot failed', (blob) => blob)
        // The answer here is a text or null, with no room for the symbol, so an undecipherable
        // blob fails with the same message as an unreadable file.
        if (text === UNRECOVERABLE_PROVIDER_CREDENTIAL) throw new Error(unreadable)
        return text
      },
      write: (providerId, text) => io.write(oauthKey(providerId), text),
      remove: (providerId) => io.remove(oauthKey(providerId)),
    },
  }
}

/**
 * One bad pair refuses the whole set: `{"a":1}` throws instead of just losing `a`. The routing
 * read turns the exception into null, the read for edits into the unrecoverable symbol. Arrays and
 * null need their own tests because `typeof` calls both an object.
 */
function parseCustomProviderHeaders(text: string): HeaderMap {
  const value: unknown = JSON.parse(text)
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('custom provider headers must be an object')
  }
  const entries = Object.entries(value)
  if (entries.some(([name, header]) => !name || typeof header !== 'string')) {
    throw new Error('custom provider headers must be string pairs')
  }
  return Object.fromEntries(entries)
}
