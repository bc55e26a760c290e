import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { type Accounts, LOCAL_DATA_OWNER_ID } from '../accounts/types'
import { errorText } from '../foundation/errorCode'
import { withSecurityBoundaryLock } from '../foundation/locks'
import type { Logger } from '../foundation/types'

// The agents' own logins lie on the computer, outside of any data owner. Each is bound to the one owner who may use it.

type LoginSource = 'native-harness-inherited' | 'explicit-provider-oauth'

export interface LoginBindings {
  /** A login that nobody has is bound to the active owner with this, unless it was given up. */
  mayUse(providerId: string): boolean
  /** The user wants this login. False when it is another owner's. */
  claim(providerId: string, source: LoginSource): Promise<boolean>
  /** The logins from before there was an account go to the first one whose data is opened. */
  takeFromLocalOwner(): Promise<void>
  /** The user has signed out. What somebody signs in to afterwards is used only when it is claimed. */
  revoke(providerId: string): Promise<void>
}

interface Bindings {
  readonly owners: Readonly<Record<string, string>>
  readonly sources: Readonly<Record<string, unknown>>
  readonly revoked: Readonly<Record<string, unknown>>
}

export interface LoginBindingsOptions {
  readonly userDataDir: string
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'isAppSessionBoundaryPending'>
  readonly log: Logger
}

export function createLoginBindings({ userDataDir, accounts, log }: LoginBindingsOptions): LoginBindings {
  const file = path.join(userDataDir, 'native-login-bindings.json')
  /** Once is enough, also where nothing can be written. */
  const tried = new Set<string>()
  const activeOwner = () => (accounts.isAppSessionBoundaryPending() ? null : accounts.getActiveAppSession().dataOwnerId)

  function read(): Bindings | undefined {
    try {
      const text = readAtomicFileSync(file)
      const stored = text === null ? {} : parseJsonRecord(text)
      if (!stored) return undefined
      const { sources, revoked, ...owners } = stored
      return {
        owners: Object.fromEntries(
          Object.entries(owners).filter(([, owner]) => typeof owner === 'string'),
        ) as Bindings['owners'],
        sources: isRecord(sources) ? sources : {},
        revoked: isRecord(revoked) ? revoked : {},
      }
    } catch {
      return undefined // Nobody knows whose the logins are.
    }
  }

  /** Answers what the change answers; nothing is written when that is false. */
  function change(label: string, decide: (bindings: Bindings) => Bindings | boolean): Promise<boolean> {
    return withSecurityBoundaryLock(`${file}.lock`, { label }, ({ held }) => {
      if (!held) throw new Error('the bindings of logins are in use')
      const bindings = read()
      if (!bindings) throw new Error('the bindings of logins can not be read')
      const next = decide(bindings)
      if (typeof next === 'boolean') return next
      const { owners, sources, revoked } = next
      atomicWriteFileSync(file, JSON.stringify({ ...owners, sources, revoked }))
      return true
    })
  }

  function claim(providerId: string, source: LoginSource): Promise<boolean> {
    const owner = activeOwner()
    if (!owner) return Promise.resolve(false)
    return change('native-login-claim', ({ owners, sources, revoked }) => {
      const isWanted = source === 'explicit-provider-oauth'
      if (activeOwner() !== owner) return false
      if (owners[providerId]) return owners[providerId] === owner
      if (revoked[providerId] && !isWanted) return false
      const { [providerId]: _, ...stillRevoked } = revoked
      return {
        owners: { ...owners, [providerId]: owner },
        sources: { ...sources, [providerId]: source },
        revoked: stillRevoked,
      }
    })
  }

  return {
    mayUse(providerId) {
      const owner = activeOwner()
      const bindings = read()
      if (!owner || !bindings) return false
      const bound = bindings.owners[providerId]
      if (bound) return bound === owner
      if (bindings.revoked[providerId]) return false
      const key = `${owner}:${providerId}`
      if (!tried.has(key)) {
        tried.add(key)
        claim(providerId, 'native-harness-inherited').catch((error) =>
          log.warn('native provider auth binding claim failed', { providerId, error: errorText(error) }),
        )
      }
      return true
    },
    claim,
    async takeFromLocalOwner() {
      const owner = activeOwner()
      const isLocal = (bound: string) => bound === LOCAL_DATA_OWNER_ID
      if (!owner || isLocal(owner) || !Object.values(read()?.owners ?? {}).some(isLocal)) return
      await change('native-login-migration', ({ owners, ...rest }) => {
        if (activeOwner() !== owner) return false
        const moved = Object.entries(owners).map(([id, bound]) => [id, isLocal(bound) ? owner : bound])
        return { ...rest, owners: Object.fromEntries(moved) }
      })
      log.info('migrated local native provider bindings to first cloud owner')
    },
    async revoke(providerId) {
      const owner = activeOwner()
      await change('native-login-revoke', ({ owners, sources, revoked }) => {
        if (owners[providerId] && owners[providerId] !== owner) return false
        const { [providerId]: _owner, ...others } = owners
        const { [providerId]: _source, ...otherSources } = sources
        return { owners: others, sources: otherSources, revoked: { ...revoked, [providerId]: true } }
      })
    },
  }
}
