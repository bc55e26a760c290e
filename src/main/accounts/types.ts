import type { Hook } from '@marnu/maker-shared/hook'
import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import type { Unsubscribe } from '../../shell/types'

/** The one owner of everything that is made without a cloud account. */
export const LOCAL_DATA_OWNER_ID = 'local'

export type AppSessionMode = 'local' | 'cloud' | 'signed-out'

/** Whose data the host works on. A copy: it never changes under its reader. */
export interface AppSession {
  readonly mode: AppSessionMode
  /** Null exactly when signed out. */
  readonly dataOwnerId: string | null
  /** Rises with every commit that takes effect. */
  readonly generation: number
}

/**
 * Names a stretch of time with one owner. Capture it before the first `await`, compare it after each one. It begins
 * with the owner's storage key, then "#"; only that part means anything in a later run.
 */
export type OwnerScopeKey = string

/** What a result that is pushed or stored later was made under. */
interface DataOwnerBroadcastScope {
  readonly ownerScopeKey?: OwnerScopeKey
  readonly ownerStamp?: DataOwnerPushStamp
}

export interface AppCapabilities {
  readonly canUseMarnuAccountServices: boolean
  readonly canUseMarnuGateway: boolean
  readonly canUseDeviceLink: boolean
}

export interface OwnerChange {
  readonly previous: AppSession
  readonly next: Omit<AppSession, 'generation'>
}

export interface AppSessions {
  getActiveAppSession(): AppSession
  /** Persists the mode. Cloud mode needs the verified owner's id. */
  commitActiveAppSession(mode: AppSessionMode, ownerId?: string, force?: boolean): AppSession
  /** The same without a trace on disk, for a second instance on the same user data. */
  commitVolatileAppSession(mode: AppSessionMode, ownerId?: string, force?: boolean): AppSession
  /**
   * Runs synchronously inside a commit that changes owner or mode, before anybody can see the new one. Set it before
   * the first commit; what it stops must be stopped when it returns or must test its scope itself.
   */
  readonly appSessionCommitBoundaryHook: Hook<(change: OwnerChange) => void>

  /** Opens an owner boundary; call the answer in every case. */
  beginAppSessionBoundary(): () => void
  isAppSessionBoundaryPending(): boolean

  /** Throws while there is no owner. */
  activeOwnerScopeKey(): OwnerScopeKey
  /** True while that key is the active one and no owner change is pending. */
  isOwnerScopeCurrent(key: OwnerScopeKey): boolean
  captureDataOwnerBroadcastScope(): DataOwnerBroadcastScope
  isDataOwnerBroadcastScopeCurrent(scope: DataOwnerBroadcastScope): boolean
  getActiveDataOwnerPushStamp(): DataOwnerPushStamp

  getAppCapabilities(): AppCapabilities
  /** Throws an `IpcError` when the active session hasn't this capability. */
  requireAppCapability(capability: keyof AppCapabilities, message?: string): void
}

export interface OwnerFolders {
  /** The short text that names an owner's data on disk and in logs; safe as a file name. */
  dataOwnerStorageKey(ownerId: string): string
  /** Where the files of this owner lie. It need not exist yet. */
  ownerDir(ownerId: string): string
  /** A path inside the active owner's folder. Throws while there is no owner. */
  ownerScopedUserDataPath(...segments: readonly string[]): string
  /** Where the settings lie that are the active owner's and not the computer's. While there is none, beside all owners. */
  ownSettingsDir(): string
}

/** Guards what is bound to one owner and shared between the instances on one user-data folder. Not re-entrant. */
export interface StableOwnerBoundary {
  withStableOwnerBoundaryMutation<T>(ownerId: string | null, task: () => T | Promise<T>): Promise<T>
  withGhostSkillProjectionReadOnlyOwner<T>(ownerId: string | null, task: () => T | Promise<T>): Promise<T>
  isGhostSkillProjectionBoundaryStableForOwner(ownerId: string | null): boolean
}

/** The secrets of the active owner, by logical key. */
export interface SecretIo {
  /** Null when there is none, or when it can't be read. */
  read(key: string): string | null
  /** False when nothing was stored: no owner, no encryption, or a failed write. */
  write(key: string, text: string): boolean
  /** A missing secret is no error; one that can't be removed is. */
  remove(key: string): void
  list(): readonly string[]
}

/** Secrets by physical key. Reads answer null and writes false instead of failing. */
export interface SecretFiles {
  isCredentialEncryptionAvailable(): boolean
  readSafe(key: string): string | null
  writeSafe(key: string, text: string): boolean
  removeSafe(key: string): void
  isPersistedSecretAbsent(key: string): boolean
  /** Removes the secret only if it still is this text. */
  removeSafeIfUnchanged(key: string, expected: string): 'deleted' | 'changed' | 'failed'
  readAtomicSafe(key: string): string | null
  writeAtomicSafe(key: string, text: string): boolean
  removeAtomicSafeOrThrow(key: string): void
  isAtomicPersistedSecretAbsent(key: string): boolean
  readAtomicSafeCiphertext(key: string): string | null
  writeAtomicSafeCiphertext(key: string, ciphertext: string): boolean
  /** The file of a key, or null for a key that can't be stored. */
  prepareSecretPath(key: string): string | null
}

/** Stands for a stored provider secret that can't be deciphered. */
export const UNRECOVERABLE_PROVIDER_CREDENTIAL: unique symbol = Symbol('unrecoverable provider credential')
type Strict<T> = T | null | typeof UNRECOVERABLE_PROVIDER_CREDENTIAL
export type HeaderMap = Readonly<Record<string, string>>

/** Where the key of a custom provider lies. */
export interface CustomProviderSource {
  /** The id under which its secrets are stored. */
  readonly storedId: string
  /** Set for an installed bring-your-own-key provider: its own key counts, and no other. */
  readonly ownKey?: { readonly value: string | null }
}

/** A key by which pages may store and read something. */
export interface ProviderKey {
  readonly key: string
  readonly providerId: string
  /** Of a provider that the user has added. */
  readonly isCustom: boolean
}

export interface ProviderSecrets {
  /** Null for every other secret: tokens of accounts and logins never reach a page. */
  findProviderOfKey(key: unknown): ProviderKey | null
  /** Supplied by the provider registry; without it a provider's secrets lie under its own id. */
  readonly customProviderSource: Hook<(providerId: string) => CustomProviderSource>
  /** The key of one of the built-in providers, "pelim" (the gateway) among them. */
  readonly providerKeys: {
    get(providerId: string): string | null
    has(providerId: string): boolean
    set(providerId: string, key: string): boolean
    remove(providerId: string): void
  }
  /** For routing: null on any failure. */
  readCustomProviderKey(providerId: string, agentKind: string): string | null
  readCustomProviderHeaders(providerId: string, agentKind: string): HeaderMap | null
  /** For edits: tells a missing secret from one that can't be read, and throws when neither can be said. */
  readCustomProviderKeyForMutation(storedId: string, agentKind: string): Strict<string>
  readCustomProviderHeadersForMutation(storedId: string, agentKind: string): Strict<HeaderMap>
  storeCustomProviderKey(storedId: string, agentKind: string, key: string): boolean
  storeCustomProviderHeaders(storedId: string, agentKind: string, headers: HeaderMap): boolean
  removeCustomProviderKey(storedId: string, agentKind: string): void
  removeCustomProviderHeaders(storedId: string, agentKind: string): void
  readonly genericOAuthSecretIo: {
    /** Null when there is none; throws when it can't be read. */
    readStrict(providerId: string): string | null
    write(providerId: string, text: string): boolean
    remove(providerId: string): void
  }
}

export interface GhostSecrets {
  /** Null when there is none; throws when it can't be read. */
  readGhostSecretStrict(ghostId: string, key: string): string | null
  storeGhostSecret(ghostId: string, key: string, value: string): boolean
  /** A few last characters for display. */
  readGhostSecretTail(ghostId: string, key: string): string | null
  removeGhostSecret(ghostId: string, key: string): void
  removeGhostSecrets(ghostId: string): void
}

interface CompanionSecretScope {
  readonly storageKey: string
  /** Throws once the owner or the encryption is no longer what it was. */
  assertOwner(): void
}

export interface CompanionSecrets {
  companionSecretScope(key: string, check?: () => void): CompanionSecretScope
  writeChunkedSecret(path: string, key: string, secret: string, assertOwner: () => void): Promise<void>
  /** Null when there is none; throws when the file is not a whole secret of this key. */
  readChunkedSecret(path: string, key: string): Promise<string | null>
}

export interface Secrets extends SecretIo, SecretFiles, ProviderSecrets, GhostSecrets, CompanionSecrets {
  /** The storage key of a logical key in the active owner's namespace; null without an owner. */
  resolveOwnerScopedSecretStorageKey(key: string): string | null
  /** Supplied by whoever keeps the claim on files from before owners had folders of their own. */
  readonly hasLegacyOwnerNamespaceClaim: Hook<(ownerId: string) => boolean>
  migrateLegacySecretsForCloudOwner(ownerId: string): void
}

/** Begins what works for the owner whose data is open now. A function that it answers ends that again. */
export type BeginForOwner = () => unknown

export interface OwnerStay {
  /** Called with each owner whose data is open, at once where that is so already. */
  onOwnerOpened(begin: BeginForOwner): Unsubscribe
  /** The owner's data is open: what works for him begins. */
  ownerOpened(): void
  /** The owner is about to leave. Resolves when nothing works for him any more; until then his data has to stay open. */
  endOwnerWork(): Promise<void>
  /** From the end of his work until the next owner is there: what begins now would outlast him. */
  isOwnerLeaving(): boolean
  ownerEntered(): void
}

export interface Accounts extends AppSessions, OwnerFolders, StableOwnerBoundary, OwnerStay {
  readonly secrets: Secrets
  /**
   * Commits whose data the host works on, and keeps the mode for the next start. Without a writable disk or the lock on
   * the user data the session is volatile.
   */
  enterOwner(mode: AppSessionMode, ownerId?: string): Promise<AppSession>
  /** The mode that the last run has kept; null where it is not known. */
  readLastMode(): AppSessionMode | null
}
