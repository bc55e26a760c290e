/*
 * Keeps the OAuth logins and connections of a plug-in in one JSON record among its secrets, beside
 * the values stored under names of their own. Each read parses the record anew; nothing is cached
 * here. A change waits for a lock file, reads, lets the caller's function build the next state and
 * writes the whole record back. The secrets are reached only through a check that the owner
 * captured at creation is still the current one, so a store is of no use after a switch of owner.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import type { GhostSecrets } from '../../accounts/types'
import { withCrossProcessLock } from '../../foundation/locks'
import { type CaptureOwner, OwnerScopeSupersededError } from '../../foundation/ownerWork'
import { LOCK_WAIT_MS } from './limits'

/**
 * Keys not named here are dropped on reading and so are gone after the next change. A new field
 * must be optional or have a default, or records written before it no longer fit.
 */
const account = z.object({
  id: z.string(),
  label: z.string().nullable(),
  avatarDataUrl: z.string().nullable(),
  /** The program that the user has signed in to. Its tokens are of no use to another one. */
  clientId: z.string(),
  accessToken: z.string(),
  refreshToken: z.string().nullable(),
  expiresAt: z.number().nullable(),
  isExpired: z.boolean(),
  insufficientScopes: z.array(z.string()),
})
/**
 * `usualId` names one of the accounts, or is null while there are none; `changeLogins` restores
 * this after each change.
 */
const logins = z.object({
  /** The user's own, where the plug-in brings none. */
  client: z.object({ id: z.string(), secret: z.string().nullable() }).nullable(),
  usualId: z.string().nullable(),
  accounts: z.array(account),
})
const connection = z.object({
  id: z.string(),
  host: z.string(),
  label: z.string().nullable(),
  createdAt: z.number(),
  token: z.string(),
})
const kept = z.object({
  logins: z.record(z.string(), logins),
  connections: z.record(z.string(), z.object({ usualId: z.string().nullable(), connections: z.array(connection) })),
})

export type OauthAccount = z.infer<typeof account>
export type OauthLogins = z.infer<typeof logins>
export type GhostConnection = z.infer<typeof connection>
type Kept = z.infer<typeof kept>

/** No declared secret can have this name. */
const RECORD = '_logins'
/**
 * Shared by all readers that find no logins, so a `next` function must build a new object and
 * leave this one as it is.
 */
const NO_LOGINS: OauthLogins = { client: null, usualId: null, accounts: [] }

export type LoginStore = ReturnType<typeof createLoginStore>

interface LoginStoreDeps {
  readonly secrets: GhostSecrets
  readonly captureOwner: CaptureOwner
  /** Of the data owner. */
  readonly ownerDir: string
}

/** What the user has given to plug-ins, enciphered, for one owner: nothing of the next one's can be reached from here. */
export function createLoginStore({ secrets, captureOwner, ownerDir }: LoginStoreDeps) {
  const owner = captureOwner()
  const locks = path.join(ownerDir, 'ghost-logins')
  // Asked at each use, not once: the owner may change while a change waits for its lock.
  const own = (): GhostSecrets => {
    if (!owner.isCurrent()) throw new OwnerScopeSupersededError()
    return secrets
  }

  function read(ghostKey: string): Kept {
    // The record fits as a whole or counts as empty: a single account without its `label` makes
    // all logins and connections of this plug-in read as none.
    const found = kept.safeParse(parseJson(own().readGhostSecretStrict(ghostKey, RECORD) ?? ''))
    return found.success ? found.data : { logins: {}, connections: {} }
  }

  /** Another instance of the app may be changing the same. */
  async function change(ghostKey: string, next: (kept: Kept) => Kept): Promise<void> {
    await mkdir(locks, { recursive: true })
    const lock = { label: 'ghost-oauth-mutation', waitMs: LOCK_WAIT_MS }
    // Reading and writing both happen under the lock, with no await between them. With the read
    // outside, two instances could start from the same record, and the later write would drop the
    // login that the earlier one added.
    await withCrossProcessLock(path.join(locks, `${ghostKey}.lock`), lock, ({ held }) => {
      if (!held) throw new Error('Plugin OAuth mutation lock is busy or unavailable')
      write(ghostKey, RECORD, JSON.stringify(next(read(ghostKey))))
    })
  }

  function write(ghostKey: string, name: string, value: string): void {
    if (!own().storeGhostSecret(ghostKey, name, value)) throw new Error('the key could not be stored encrypted')
  }

  return {
    isCurrent: owner.isCurrent,
    push: owner.push,
    readTyped: (ghostKey: string, key: string) => own().readGhostSecretStrict(ghostKey, key),
    readTail: (ghostKey: string, key: string) => own().readGhostSecretTail(ghostKey, key),
    writeTyped: write,
    removeTyped: (ghostKey: string, key: string) => own().removeGhostSecret(ghostKey, key),
    removeAll: (ghostKey: string) => own().removeGhostSecrets(ghostKey),

    loginsOf: (ghostKey: string, secretKey: string): OauthLogins => read(ghostKey).logins[secretKey] ?? NO_LOGINS,
    // The usual account is settled after `next`, so a caller that removes an account needn't look
    // after `usualId`.
    changeLogins: (ghostKey: string, secretKey: string, next: (logins: OauthLogins) => OauthLogins) =>
      change(ghostKey, (all) => ({
        ...all,
        logins: { ...all.logins, [secretKey]: withUsual(next(all.logins[secretKey] ?? NO_LOGINS), 'accounts') },
      })),

    connections: (ghostKey: string) => read(ghostKey).connections,
    changeConnections: (
      ghostKey: string,
      key: string,
      next: (connections: readonly GhostConnection[]) => readonly GhostConnection[],
      usualId?: string,
    ) =>
      change(ghostKey, (all) => {
        const before = all.connections[key] ?? { usualId: null, connections: [] }
        // A given `usualId` wins over the earlier one, but only if a connection with that id is in
        // the new list; otherwise `withUsual` takes the first.
        const after = { usualId: usualId ?? before.usualId, connections: [...next(before.connections)] }
        return { ...all, connections: { ...all.connections, [key]: withUsual(after, 'connections') } }
      }),
  }
}

/** Where the usual one is gone, the first takes its place. */
function withUsual<List extends string, T extends { usualId: string | null } & Record<List, { id: string }[]>>(
  record: T,
  list: List,
): T {
  // With accounts a and b and a as the usual one, removing a leaves b as the usual one; removing b
  // as well leaves null.
  const entries = record[list]
  return entries.some(({ id }) => id === record.usualId) ? record : { ...record, usualId: entries[0]?.id ?? null }
}
