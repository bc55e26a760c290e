import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { HostText, Logger } from '../foundation/types'
import { createWorkerDbClient, DbErrorBoundary } from './client'
import { ownerDatabasePath, type Report } from './databaseFiles'
import { createOwnerEnsureCoordinator } from './ownerStartup'
import { releaseSchemaLease, type SchemaLease } from './schemaLease'
import { createDatabaseSizeWarning, type DatabaseSizeWarning } from './sizeWarning'
import { describeRecovery, describeStartupFailure } from './startupMessages'
import { runStartupThread } from './startupThread'
import { createTransport } from './transport'
import type { DbClient, DbClientSnapshot, StartupResult } from './types'
import { resolveSqliteVecPath } from './vectorExtensionPath'

export { isBackgroundDbRpc, runAsBackgroundDbWork } from './background'
export { createFatalStartupDialog } from './fatalStartupDialog'
export { startMediaRefCompensationReconcile } from './mediaRefCompensation'
export * from './rows/messageRecord'
export * from './rows/sessionSources'
export * as schema from './schema'
export { messageSearchStatement } from './search'
export { type DatabaseSizeWarning, registerDatabaseSizeWarning } from './sizeWarning'
export type * from './types'

export interface LocalDbOptions {
  readonly userDataDir: string
  /** The directory of the migration files. */
  readonly migrationsDir: string
  /** The directory of the built worker scripts. */
  readonly workersDir: string
  readonly text: HostText
  readonly logger?: Logger
  /** This instance joins another one that runs on the same data, and never changes the schema. */
  readonly passive?: boolean
  /** Where the folders lie that the app makes for dialogues. */
  readonly dialogueWorkspaceRoots?: readonly string[]
  /** Runs before an owner's database is opened, such as the adoption of older data. */
  readonly beforeEnsureReady?: (ownerId: string) => Promise<void>
  /** Runs once the owner's client is installed. When it fails, so does the start-up. */
  readonly onReady?: (snapshot: DbClientSnapshot) => Promise<void>
}

export interface LocalDb {
  /**
   * Makes the owner's database ready and installs its client in the place of any other owner's. Asking again for the
   * same owner costs nothing.
   */
  ensureReady(ownerId: string): Promise<StartupResult>
  /** Takes the client away, as a change of the owner begins. A start-up that is still running is dropped. */
  close(): Promise<void>
  /** Fails while no owner's database is ready. */
  getDbClient(): DbClient
  tryGetDbClient(): DbClient | null
  getCurrentDbClientSnapshot(): DbClientSnapshot | null
  getCurrentDbClientUserId(): string | null
  readonly sizeWarning: DatabaseSizeWarning
  dispose(): Promise<void>
}

interface Installed {
  readonly snapshot: DbClientSnapshot
  readonly lease: SchemaLease
}

/** The one way to an owner's database. */
export function createLocalDb(options: LocalDbOptions): LocalDb {
  const { userDataDir, migrationsDir, workersDir, text } = options
  const logger = options.logger ?? createLogger('local-db')
  const boundary = new DbErrorBoundary(logger)
  const report: Report = (level, payload) => logger[level](JSON.stringify(payload))
  let wantedOwner: string | null = null
  let installed: Installed | null = null
  let closing: Promise<void> = Promise.resolve()
  let epoch = 0
  let announcedEpoch = 0
  let lastStart: Promise<unknown> = Promise.resolve()

  const sizeWarning = createDatabaseSizeWarning({
    userDataDir,
    getDbPath: () => (wantedOwner === null ? null : ownerDatabasePath(userDataDir, wantedOwner)),
    logger,
  })

  /** Nobody gets the client from now on; the promise ends when its worker has. */
  function uninstall(): Promise<void> {
    const leaving = installed
    if (!leaving) return closing
    installed = null
    closing = closing.then(async () => {
      try {
        await leaving.snapshot.client.dispose()
      } catch (error) {
        logger.warn('the database worker did not end properly', { error: errorText(error) })
      }
      releaseSchemaLease(leaving.lease)
    })
    return closing
  }

  async function start(ownerId: string): Promise<StartupResult> {
    if (installed?.snapshot.userId === ownerId) return { ready: true }
    // Our own lease would keep us from becoming the writer.
    await uninstall()
    const dbPath = ownerDatabasePath(userDataDir, ownerId)
    const { passive, dialogueWorkspaceRoots } = options
    const outcome = await runStartupThread(
      workersDir,
      { dbPath, migrationsDir, passive, dialogueWorkspaceRoots },
      report,
    )
    if (!outcome.ready) return { ready: false, error: describeStartupFailure(outcome, dbPath, text) }
    try {
      const client = await openClient(ownerId, dbPath)
      installed = { snapshot: { client, clientEpoch: ++epoch, userId: ownerId }, lease: outcome.lease }
    } catch (error) {
      releaseSchemaLease(outcome.lease)
      const failure = { ready: false, code: 'STARTUP_FAILED', detail: errorText(error) } as const
      return { ready: false, error: describeStartupFailure(failure, dbPath, text) }
    }
    return { ready: true, ...(outcome.recovery && { notice: describeRecovery(outcome.recovery, text) }) }
  }

  async function openClient(userId: string, dbPath: string): Promise<DbClient> {
    const sqliteVecExtPath = resolveSqliteVecPath()
    // Starting a thread takes a few milliseconds of its own, so other work may come in between.
    await nextTurn()
    const transport = await createTransport({ userId, dbPath, migrationsDir, sqliteVecExtPath, workersDir })
    transport.on('log', ({ level, payload }) => report(level, payload))
    const client: DbClient = createWorkerDbClient(transport, boundary, () => {
      if (installed?.snapshot.client === client) void uninstall()
    })
    try {
      // The first answer tells whether the worker could open the database.
      await transport.send('echoTransfer')
      return client
    } catch (error) {
      await client.dispose()
      throw error
    }
  }

  const ensure = createOwnerEnsureCoordinator({
    isOwnerCurrent: (ownerId) => wantedOwner === ownerId,
    beforeEnsureReady: options.beforeEnsureReady,
    ensureReady: start,
    discardReadyOwner: async (ownerId) => {
      if (installed?.snapshot.userId === ownerId) await uninstall()
    },
    onReady: async () => {
      if (installed && installed.snapshot.clientEpoch !== announcedEpoch) {
        announcedEpoch = installed.snapshot.clientEpoch
        void sizeWarning.checkAtStartup()
        await options.onReady?.(installed.snapshot)
      }
    },
    onReadyError: (ownerId, error) => logger.error('the ready hook failed', { ownerId, error: errorText(error) }),
  })

  async function close(): Promise<void> {
    wantedOwner = null
    await uninstall()
  }

  return {
    ensureReady(ownerId) {
      wantedOwner = ownerId
      if (installed && installed.snapshot.userId !== ownerId) void uninstall()
      const start = ensure(ownerId)
      lastStart = start.catch(() => undefined)
      return start
    },
    close,
    getDbClient() {
      if (!installed) throw new Error('the local database is not ready')
      return installed.snapshot.client
    },
    tryGetDbClient: () => installed?.snapshot.client ?? null,
    getCurrentDbClientSnapshot: () => installed?.snapshot ?? null,
    getCurrentDbClientUserId: () => installed?.snapshot.userId ?? null,
    sizeWarning,
    async dispose() {
      await close()
      // A start that is still running ends by itself and leaves nothing installed.
      await lastStart
    },
  }
}
