/*
 * Offers a user the data of an earlier product and, on consent, copies it in two stages. A run
 * looks for a source database, waits for the answer, prepares a migrated copy beside the owner's
 * database, merges the other files and then renames the copy to its waiting place. A separate
 * call, made before the owner's database is opened, joins that waiting copy into it. `phase`,
 * `answer` and `running` are shared by the run and the calls that confirm, decline or ask for the
 * state.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import type { LegacyMigrationPhase, LegacyMigrationState } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { askThread } from '../../foundation/threads'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { ownerDatabasePath } from '../databaseFiles'
import { releaseSchemaLease } from '../schemaLease'
import { runStartupThread } from '../startupThread'
import type { LegacyDatabaseWork } from './legacyDatabase'
import { mergeCopyDir, pickSourceDb, realFsDeps } from './legacyFiles'
import { legacyAnswerPath, legacyDatabasePath } from './legacyPaths'
import type { LegacyNamespaceClaim } from './namespaceClaim'

/**
 * One hour, 3,600,000 ms, for each request to the thread, be it a copy or a join.
 */
const COPY_LIMIT_MS = 60 * 60_000

/** What belongs to one installation: caches, logs, and secrets that only the earlier product can decipher. */
const SKIPPED_DIRS: ReadonlySet<string> = new Set([
  ...['Cache', 'Code Cache', 'GPUCache', 'DawnCache', 'DawnGraphiteCache', 'DawnWebGPUCache', 'ShaderCache'],
  ...['blob_storage', 'databases', 'IndexedDB', 'Local Storage', 'Network', 'Partitions', 'Service Worker'],
  ...['Session Storage', 'Shared Dictionary', 'WebStorage', 'VideoDecodeStats', 'Crashpad', 'crash-dumps'],
  ...['browser', 'logs', 'safe-storage'],
])
/**
 * Beginnings of names, handed on as `filePrefixes`, not whole names.
 */
const SKIPPED_FILES = [
  ...['Cookies', 'DIPS', 'Local State', 'lockfile', 'Preferences', 'Singleton', 'SharedStorage', 'Trust Tokens'],
  ...['app-session', 'owner-boundary', 'auth-', 'device-id', 'native-login-bindings'],
]

export interface LegacyMigrationOptions {
  readonly userDataDir: string
  /** Where the earlier product may have kept its data. */
  readonly legacyDirs: readonly string[]
  readonly legacyDbPrefixes: readonly string[]
  readonly workersDir: string
  readonly migrationsDir: string
  readonly namespace: LegacyNamespaceClaim
  readonly onChanged: (state: LegacyMigrationState) => void
  readonly log: Logger
}

/** Brings along what the user has made with the earlier product. The sessions are there with the next start. */
export function createLegacyMigration(options: LegacyMigrationOptions) {
  const { userDataDir, legacyDirs, legacyDbPrefixes, workersDir, namespace, log } = options
  const files = realFsDeps(log)
  let phase: LegacyMigrationPhase = 'none'
  // Set just while the question is open; `confirm` and `decline` settle the waiting run through
  // it.
  let answer: ((agrees: boolean) => void) | undefined
  let running: Promise<void> | undefined

  function show(next: LegacyMigrationPhase): void {
    phase = next
    options.onChanged({ phase })
  }

  const work = (data: LegacyDatabaseWork) =>
    askThread<void>(path.join(workersDir, 'legacyDatabase.js'), data, { limitMs: COPY_LIMIT_MS })

  // The first directory with a match wins, so the order of `legacyDirs` counts. With the id
  // `a:b:7` the search is for `b:7`; an id without a colon is used whole, as -1 + 1 gives 0.
  async function findSource(ownerId: string) {
    // An account's own id follows that of its realm.
    const userId = ownerId.slice(ownerId.indexOf(':') + 1)
    const mayTakeAny = async () => !namespace.isLegacyOwnerNamespaceClaimedByOtherOwner(ownerId)
    for (const directory of legacyDirs) {
      const wanted = { directory, userId, prefixes: legacyDbPrefixes }
      const database = await pickSourceDb(files, wanted, mayTakeAny)
      if (database) return { directory, database }
    }
    return null
  }

  /** Fails for a database that this version can't read. */
  async function bringUpToDate(dbPath: string): Promise<void> {
    const report = (level: 'info' | 'warn' | 'error', payload: object) => log[level](JSON.stringify(payload))
    const outcome = await runStartupThread(workersDir, { dbPath, migrationsDir: options.migrationsDir }, report)
    if (!outcome.ready) throw new Error(outcome.detail)
    // Nothing here goes on using the database, and the file is about to be renamed.
    releaseSchemaLease(outcome.lease)
  }

  async function runLegacyUserDataMigration(ownerId: string, signal: AbortSignal): Promise<void> {
    const target = ownerDatabasePath(userDataDir, ownerId)
    const waiting = legacyDatabasePath(target)
    const settled = legacyAnswerPath(target)
    // Both `done` and `declined` leave this file, so the user isn't asked again. A failed copy
    // leaves none, and the next run starts over.
    if (fs.existsSync(settled)) return
    const source = await findSource(ownerId)
    if (!source) return
    const note = (outcome: 'done' | 'declined') => atomicWriteFileSync(settled, JSON.stringify({ version: 1, outcome }))
    // The resolver is in place before `show` announces the question, so even a listener that
    // confirms at once is heard.
    const answered = new Promise<boolean>((resolve) => {
      answer = resolve
    })
    show('confirming')
    const agrees = await untilAborted(answered, signal).finally(() => {
      answer = undefined
    })
    if (!agrees) {
      note('declined')
      return show('none')
    }
    // From here on the signal is no longer looked at: a copy that has begun runs to its end.
    show('copying')
    const preparing = `${waiting}.preparing`
    const removeRest = () => {
      for (const name of fs.readdirSync(userDataDir)) {
        // Matching the beginning also takes what SQLite puts beside the database, such as a `-wal`
        // file.
        if (!name.startsWith(path.basename(preparing))) continue
        fs.rmSync(path.join(userDataDir, name), { recursive: true, force: true })
      }
    }
    try {
      removeRest()
      // Who brings along a database of his own leaves the rest to whoever has it already.
      const isFree = !namespace.isLegacyOwnerNamespaceClaimedByOtherOwner(ownerId)
      if (isFree) namespace.claim(ownerId, false)
      await work({ kind: 'copy', source: source.database, target: preparing })
      await bringUpToDate(preparing)
      // A database prefix `old` adds `old-`, which keeps the earlier databases out of the plain
      // file copy; the chosen one came through the thread.
      const filePrefixes = [...SKIPPED_FILES, ...legacyDbPrefixes.map((prefix) => `${prefix}-`)]
      await mergeCopyDir(files, source.directory, userDataDir, { dirNames: SKIPPED_DIRS, filePrefixes })
      if (isFree) namespace.claim(ownerId, true)
      // Renamed last, so that the waiting place holds a database that is complete and already
      // migrated.
      fs.renameSync(preparing, waiting)
      note('done')
      show('done')
    } catch (error) {
      log.warn('earlier data could not be brought along', { error: errorText(error) })
      show('failed')
    } finally {
      removeRest()
    }
  }

  return {
    /** Asks the user first. There is one run at a time; it ends with the owner's stay. */
    async runForUser(ownerId: string, signal: AbortSignal): Promise<void> {
      // A failure of the previous run belongs to its own caller and mustn't stop this one.
      await running?.catch(() => undefined)
      running = runLegacyUserDataMigration(ownerId, signal).finally(() => {
        running = undefined
        // A wait cut short leaves the question showing, so it is taken back here.
        if (phase === 'confirming') show('none')
      })
      await running
    },
    getState: (): LegacyMigrationState => ({ phase }),
    confirm(): void {
      // Without an open question, this dismisses the message about the result.
      if (answer) answer(true)
      else if (phase === 'done' || phase === 'failed') show('none')
    },
    decline: (): void => answer?.(false),
    /** Before the owner's database is opened, where `legacyDatabasePath` exists. */
    join: (ownerId: string): Promise<void> => work({ kind: 'join', target: ownerDatabasePath(userDataDir, ownerId) }),
  }
}
