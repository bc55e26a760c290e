/*
 * Does one of three jobs on local profile data, picked by the `kind` of the message, and answers
 * with the result that `AdoptionAnswers` lists for it. Adopting and settling are handed on with
 * the caller's `belongings`; measuring is done here, by counting sessions over a read-only
 * connection. Copy progress doesn't travel with the answer but through memory shared with the
 * caller.
 */
import fs from 'node:fs'
import Sqlite from 'better-sqlite3'
import { databaseBytes, ownerDatabasePath } from '../databaseFiles'
import { type AdoptionOutcome, adoptLocalProfile, type Belongings, settleAdoption } from './adoptProfile'
import { LOCAL_PROFILE_DATA_OWNER_ID } from './claimFile'

/** What is done away from the host's event loop. */
export type AdoptionWork = { readonly userDataDir: string } & (
  | {
      readonly kind: 'adopt'
      readonly ownerId: string
      /** One number of 32 bits: how many thousandths are copied. */
      readonly progress: SharedArrayBuffer
    }
  | { readonly kind: 'settle'; readonly ownerId: string | null }
  | { readonly kind: 'measure' }
)

/** What was made without an account. */
export interface LocalProfile {
  readonly sessions: number
  readonly bytes: number
  readonly hasKeys: boolean
}

export interface AdoptionAnswers {
  readonly adopt: AdoptionOutcome
  readonly settle: null
  readonly measure: LocalProfile
}

export async function doAdoptionWork(
  work: AdoptionWork,
  belongings: Belongings,
): Promise<AdoptionAnswers[AdoptionWork['kind']]> {
  const { userDataDir } = work
  switch (work.kind) {
    case 'adopt': {
      // The view lies on the caller's own memory, so a store can be read there while the copy
      // still runs. A share of 0.4567 is stored as 457.
      const progress = new Int32Array(work.progress)
      return adoptLocalProfile(userDataDir, work.ownerId, belongings, (done) =>
        Atomics.store(progress, 0, Math.round(done * 1000)),
      )
    }
    case 'settle':
      await settleAdoption(userDataDir, work.ownerId, belongings)
      return null
    case 'measure':
      return {
        ...measure(ownerDatabasePath(userDataDir, LOCAL_PROFILE_DATA_OWNER_ID)),
        hasKeys: belongings.hasKeys(LOCAL_PROFILE_DATA_OWNER_ID),
      }
  }
}

function measure(file: string): Omit<LocalProfile, 'hasKeys'> {
  // With `fileMustExist` a missing database would throw, yet here it only means that there is
  // nothing to count.
  if (!fs.existsSync(file)) return { sessions: 0, bytes: 0 }
  const connection = new Sqlite(file, { readonly: true, fileMustExist: true })
  try {
    const sql = "SELECT count(*) FROM sessions WHERE status <> 'deleted' AND hidden_at IS NULL"
    // `pluck` makes `get` answer the bare number instead of a row.
    return { sessions: connection.prepare<[], number>(sql).pluck().get() ?? 0, bytes: databaseBytes(file) }
  } finally {
    connection.close()
  }
}
