import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, CustomProviderRuntime } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { parseProviderUrl } from '@marnu/model-providers/addresses'
import { type HeaderMap, type Secrets, UNRECOVERABLE_PROVIDER_CREDENTIAL } from '../accounts/types'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'

type ApiKeys = Readonly<Partial<Record<AgentKind, string>>>

interface Replacement<T> {
  readonly agent: AgentKind
  /** Null removes the stored one. */
  readonly replacement: T | null
}

/** One kind of secret that every agent of a provider has for itself. */
interface SecretKind<T> {
  readonly noun: 'credential' | 'headers'
  readonly failure: string
  readonly howToReplace: string
  read(storedId: string, agent: AgentKind): T | null | typeof UNRECOVERABLE_PROVIDER_CREDENTIAL
  store(storedId: string, agent: AgentKind, value: T): boolean
  remove(storedId: string, agent: AgentKind): void
}

export interface ProviderCredentials {
  /** Changes the stored keys and headers as the edit asks, all or none. The answer puts the earlier ones back. */
  apply(next: CustomProviderConfig, stored: CustomProviderConfig | undefined, keys: ApiKeys): () => void
  removeAll(providerId: string): void
  /** The configuration with the headers that its runtimes have in the secret store. */
  hydrateHeaders(config: CustomProviderConfig): CustomProviderConfig
}

export function createProviderCredentials(secrets: Secrets, log: Logger): ProviderCredentials {
  const keyKind: SecretKind<string> = {
    noun: 'credential',
    failure: 'provider credential update failed and could not be rolled back',
    howToReplace: 'enter a new API key to replace it first',
    read: secrets.readCustomProviderKeyForMutation,
    store: secrets.storeCustomProviderKey,
    remove: secrets.removeCustomProviderKey,
  }
  const headerKind: SecretKind<HeaderMap> = {
    noun: 'headers',
    failure: 'provider header update failed and could not be rolled back',
    howToReplace: 'enter new headers to replace them first',
    read: secrets.readCustomProviderHeadersForMutation,
    store: secrets.storeCustomProviderHeaders,
    remove: secrets.removeCustomProviderHeaders,
  }

  /** Replaces one after another; a failure undoes what was done and is raised. */
  function replaceAll<T>(kind: SecretKind<T>, providerId: string, plan: readonly Replacement<T>[]): () => void {
    const previous: { readonly agent: AgentKind; readonly value: T | null }[] = []
    const undo = () => {
      try {
        for (const { agent, value } of previous.reverse()) {
          if (value === null) kind.remove(providerId, agent)
          else if (!kind.store(providerId, agent, value)) throw new Error('the earlier value was not stored')
        }
      } catch (error) {
        log.error(kind.failure, { providerId, error: errorText(error) })
        throwIpcError('INTERNAL', kind.failure)
      }
    }
    try {
      for (const { agent, replacement } of plan) {
        const value = readPrevious(kind, providerId, agent)
        if (value === null && replacement === null) continue
        if (value === UNRECOVERABLE_PROVIDER_CREDENTIAL && replacement === null) {
          throwIpcError('INTERNAL', `existing ${agent} provider ${kind.noun} cannot be decrypted; ${kind.howToReplace}`)
        }
        previous.push({ agent, value: value === UNRECOVERABLE_PROVIDER_CREDENTIAL ? null : value })
        write(kind, providerId, agent, replacement)
      }
    } catch (error) {
      undo()
      throw error
    }
    return undo
  }

  function readPrevious<T>(kind: SecretKind<T>, providerId: string, agent: AgentKind) {
    try {
      return kind.read(providerId, agent)
    } catch (error) {
      log.warn('a stored provider secret cannot be read', { providerId, agent, error: errorText(error) })
      return throwIpcError('INTERNAL', `failed to read existing ${agent} provider ${kind.noun}`)
    }
  }

  function write<T>(kind: SecretKind<T>, providerId: string, agent: AgentKind, value: T | null): void {
    let done = true
    try {
      if (value === null) kind.remove(providerId, agent)
      else done = kind.store(providerId, agent, value)
    } catch (error) {
      log.warn('a provider secret cannot be removed', { providerId, agent, error: errorText(error) })
      done = false
    }
    if (!done) throwIpcError('INTERNAL', `failed to update ${agent} provider ${kind.noun}`)
  }

  return {
    apply(next, stored, keys) {
      const keyPlan = planKeys(next, stored, keys, secrets.readCustomProviderKey)
      const headerPlan = planHeaders(next, stored)
      const stores = [...keyPlan, ...headerPlan].some(({ replacement }) => replacement !== null)
      if (stores) requireEncryption(secrets)
      const undoKeys = replaceAll(keyKind, next.id, keyPlan)
      try {
        const undoHeaders = replaceAll(headerKind, next.id, headerPlan)
        return () => {
          undoHeaders()
          undoKeys()
        }
      } catch (error) {
        undoKeys()
        throw error
      }
    },
    removeAll(providerId) {
      for (const agent of AGENT_KINDS) {
        secrets.removeCustomProviderKey(providerId, agent)
        secrets.removeCustomProviderHeaders(providerId, agent)
      }
      secrets.genericOAuthSecretIo.remove(providerId)
    },
    hydrateHeaders(config) {
      const runtimes = Object.entries(config.runtimes).map(([agent, runtime]) => [
        agent,
        { ...runtime, ...readHeaders(secrets, config.id, agent) },
      ])
      return { ...config, runtimes: Object.fromEntries(runtimes) }
    },
  }
}

/** A key is never kept in the clear, so without encryption it can't be kept at all. */
export function requireEncryption(secrets: Pick<Secrets, 'isCredentialEncryptionAvailable'>): void {
  if (secrets.isCredentialEncryptionAvailable()) return
  throwIpcError('CREDENTIAL_STORE_UNAVAILABLE', 'provider credential encryption is unavailable')
}

function readHeaders(
  secrets: Pick<Secrets, 'readCustomProviderHeadersForMutation'>,
  providerId: string,
  agent: string,
): Partial<CustomProviderRuntime> {
  try {
    const headers = secrets.readCustomProviderHeadersForMutation(providerId, agent)
    if (headers === UNRECOVERABLE_PROVIDER_CREDENTIAL) return { headersState: 'unknown' }
    return headers && Object.keys(headers).length ? { headers, headersState: 'configured' } : {}
  } catch {
    // The secret store has logged it; whoever sees the provider is told by the state.
    return { headersState: 'unknown' }
  }
}

const usesKey = (config: CustomProviderConfig | undefined) =>
  config !== undefined && (config.auth?.method ?? 'apiKey') === 'apiKey'

function planKeys(
  next: CustomProviderConfig,
  stored: CustomProviderConfig | undefined,
  keys: ApiKeys,
  readKey: (providerId: string, agent: AgentKind) => string | null,
): Replacement<string>[] {
  const withKey = (usesKey(stored) && stored?.runtimes) || {}
  /** The user gave the provider a key, not each agent: one that joins in, or moves, takes that of the same server. */
  const sharedKey = (runtime: CustomProviderRuntime) => {
    const sharing = AGENT_KINDS.filter((agent) => withKey[agent] && staysWithinOrigins(runtime, withKey[agent]))
    return sharing.map((agent) => readKey(next.id, agent)).find(Boolean) ?? null
  }
  return AGENT_KINDS.flatMap((agent): Replacement<string>[] => {
    const runtime = usesKey(next) ? next.runtimes[agent] : undefined
    const before = withKey[agent]
    const typed = keys[agent]?.trim()
    if (runtime && typed) return [{ agent, replacement: typed }]
    if (runtime && before && staysWithinOrigins(runtime, before)) return []
    const replacement = runtime ? sharedKey(runtime) : null
    return before || replacement ? [{ agent, replacement }] : []
  })
}

/** Headers that are not given stay; an empty map clears them. */
function planHeaders(next: CustomProviderConfig, stored: CustomProviderConfig | undefined): Replacement<HeaderMap>[] {
  return AGENT_KINDS.flatMap((agent): Replacement<HeaderMap>[] => {
    const runtime = next.runtimes[agent]
    const before = stored?.runtimes[agent]
    const headers = runtime?.headers
    if (headers && Object.keys(headers).length) return [{ agent, replacement: headers }]
    const stay = runtime && before && !headers && staysWithinOrigins(runtime, before)
    return before && !stay ? [{ agent, replacement: null }] : []
  })
}

type Addresses = Pick<CustomProviderRuntime, 'baseUrl' | 'modelsUrl'>

/** A secret was entered for the servers of that time. Nobody else gets it without the user entering it again. */
export function staysWithinOrigins(next: Addresses, before: Addresses): boolean {
  const known = originsOf(before)
  return originsOf(next).every((origin) => known.includes(origin))
}

const originsOf = ({ baseUrl, modelsUrl }: Addresses) =>
  [baseUrl, modelsUrl].flatMap((address) => (address ? [parseProviderUrl(address)?.origin] : []))

/** True when a provider that the user added has what it needs to be asked. */
export function hasCustomProviderCredential(
  provider: Pick<CatalogProvider, 'id' | 'source' | 'routing' | 'imageModels'>,
  readKey: (providerId: string, slot: AgentKind | 'image') => string | null,
): boolean {
  const { id, source, routing, imageModels } = provider
  if (source === 'organization' && imageModels?.length && readKey(id, 'image')?.trim()) return true
  return AGENT_KINDS.some((agent) => {
    const route = routing[agent]
    if (!route || route.disabled) return false
    if (route.authStrategy === 'none') return true
    if (route.authStrategy !== 'api-key-header') return false
    // Servers have many names for the header that lets one in, and only their answer tells whether it was among these.
    return (
      !!readKey(id, agent)?.trim() || Object.values(route.headerOverride ?? {}).some((value) => value.trim() !== '')
    )
  })
}
