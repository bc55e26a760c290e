/*
 * Tells whether an account gets canary features, from one JSON file in the user data folder that
 * the service's answers keep up to date. A sync hands its own way of storing to a plain function
 * that fetches the flags, checks them and the sign-in, and only then stores; the outcome is logged
 * and returned. Reads and syncs share one record in memory, so a read after a successful sync
 * needs no disk.
 */
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { ServerApiError } from './serverApi'

export interface CanaryFlag {
  read(accountKey: string): boolean
  /** Asks the service. Never fails: without a good answer the stored flag stays. */
  sync(accountKey: string, options: Omit<CanarySyncOptions, 'persist'>): Promise<CanarySync | null>
}

/** Whether an account gets what isn't for everybody yet. */
export function createCanaryFlag(userDataDir: string, log: Logger): CanaryFlag {
  const file = path.join(userDataDir, 'account-flags.json')
  // Holds one account at a time: once a sync has stored another account, the earlier one reads as
  // false.
  let known: { readonly accountKey?: unknown; readonly isCanary?: unknown } | undefined
  return {
    read(accountKey) {
      try {
        known ??= parseJsonRecord(readAtomicFileSync(file)) ?? {}
      } catch (error) {
        log.warn('the flags of the account cannot be read', { error: errorText(error) })
        // An empty record ends the attempts: later reads answer false without trying the file
        // again, until a sync stores something.
        known = {}
      }
      return known.accountKey === accountKey && known.isCanary === true
    },
    async sync(accountKey, options) {
      try {
        const persist = (isCanary: boolean) => {
          // Memory comes first, so if the write throws, this run still goes by the new value
          // although the sync gives null.
          known = { accountKey, isCanary }
          atomicWriteFileSync(file, JSON.stringify(known))
        }
        const sync = await syncCanaryFlagAfterAuth({ ...options, persist })
        logCanarySync(sync, log)
        return sync
      } catch (error) {
        log.error('canary feature flag sync threw unexpectedly', { error: errorText(error) })
        return null
      }
    },
  }
}

export type CanarySync =
  | { readonly kind: 'synced'; readonly isCanary: boolean; readonly defaultEnableBeta?: boolean }
  | {
      readonly kind: 'preserved'
      readonly reason: 'request-failed' | 'invalid-response' | 'stale-auth'
      readonly status?: number
      readonly defaultEnableBeta?: boolean
    }

export interface CanarySyncOptions {
  readonly fetchFlags: () => Promise<unknown>
  /** Whether the sign-in that the question was asked for is still the one in use. */
  readonly isCurrent: () => boolean
  readonly persist: (isCanary: boolean) => void
}

export async function syncCanaryFlagAfterAuth(options: CanarySyncOptions): Promise<CanarySync> {
  const { fetchFlags, isCurrent, persist } = options
  let answer: unknown
  try {
    answer = await fetchFlags()
  } catch (error) {
    // Status 0 marks a failure that didn't come as an error of the service, so there is no HTTP
    // status to tell.
    const status = error instanceof ServerApiError ? error.statusCode : 0
    return { kind: 'preserved', reason: 'request-failed', status }
  }
  const flags = recordOf(recordOf(answer).data)
  const { isCanary } = flags
  // Stays absent unless it is a real boolean, and travels with the outcome even where the canary
  // flag itself is refused.
  const beta = typeof flags.defaultEnableBeta === 'boolean' ? { defaultEnableBeta: flags.defaultEnableBeta } : {}
  if (typeof isCanary !== 'boolean') return { kind: 'preserved', reason: 'invalid-response', status: 200, ...beta }
  // The sign-in may have changed during the fetch, so this is asked after it and right before
  // storing.
  if (!isCurrent()) return { kind: 'preserved', reason: 'stale-auth', ...beta }
  persist(isCanary)
  return { kind: 'synced', isCanary, ...beta }
}

function logCanarySync(sync: CanarySync, log: Logger): void {
  if (sync.kind === 'synced') log.info(`canary feature flag synced: isCanary=${sync.isCanary}`)
  else if (sync.reason === 'stale-auth') log.debug('discarded stale canary feature-flags response')
  else {
    const { reason, status = '<none>' } = sync
    log.warn(`canary feature flag sync preserved local value: reason=${reason} status=${status}`)
  }
}
