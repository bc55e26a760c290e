import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { HostText, Logger } from '../foundation/types'
import { ownerDatabasePath, type Report } from './databaseFiles'
import { createWorkerDbClient, DbErrorBoundary } from './dbClient'
import { MAX_REOPENINGS, REOPENINGS_WITHIN_MS } from './limits'
import { createOwnerEnsureCoordinator } from './ownerStartup'
import { releaseSchemaLease, type SchemaLease } from './schemaLease'
import { createDatabaseSizeWarning, type DatabaseSizeWarning } from './sizeWarning'
import { describeNotice, describeStartupFailure } from './startupMessages'
import { runStartupThread } from './startupThread'
import { createTransport, type WorkerThreadTransport } from './transport'
import type { DbClient, DbClientSnapshot, StartupNotice, StartupResult } from './types'

export { findAdoptedConversation, forgetAdoptedConversation } from './adoption/adoptedConversations'
export { runAsBackgroundDbWork } from './background'
export { slimmingBackupIndexPath } from './databaseFiles'
export { repeatAfterLoss } from './dbClient'
export { createFatalStartupDialog } from './fatalStartupDialog'
export { MAX_OUTBOX_CHUNKS } from './limits'
export { createOtherOwners } from './otherOwners'
export { freeSessionId, idsOf, removeMessages, removeUnfinished } from './partialSessions'
export { IS_SPOKEN, type MessageSearchRequest, messageSearchStatement, sessionConditions } from './search'
export { registerDatabaseSizeWarning } from './sizeWarning'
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
  /**
   * The installed client lost its database and has opened it again, or, when the result is not ready, can't: then there
   * is no client any more.
   */
  readonly onReopened?: (result: StartupResult) => void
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
  /** Another one after the database was opened again. */
  lease: SchemaLease
}

type Opened =
  | {
      readonly ready: true
      readonly transport: WorkerThreadTransport
      readonly lease: SchemaLease
      readonly notice?: StartupNotice
    }
  | Extract<StartupResult, { readonly ready: false }>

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
  let reopenings: readonly number[] = []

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
    const opened = await open(ownerId)
    if (!opened.ready) return opened
    const { transport, lease, notice } = opened
    const client = createWorkerDbClient(transport, boundary, () => reopen(own))
    const own: Installed = { snapshot: { client, clientEpoch: ++epoch, userId: ownerId }, lease }
    installed = own
    return { ready: true, ...(notice && { notice }) }
  }

  /** Looks into the file, brings it up to date and starts the worker that serves it. Never fails. */
  async function open(ownerId: string): Promise<Opened> {
    const dbPath = ownerDatabasePath(userDataDir, ownerId)
    const { passive, dialogueWorkspaceRoots } = options
    const startup = { dbPath, migrationsDir, passive, dialogueWorkspaceRoots }
    const looking = runStartupThread(workersDir, startup, report)
    // Its thread comes up meanwhile, and opens nothing before it is asked.
    const worker = startWorker(ownerId, dbPath)
    const endWorker = () =>
      worker.then(
        (transport) => transport.close(),
        () => {}, // there is none
      )
    worker.catch(() => {}) // told below
    let lease: SchemaLease | undefined
    try {
      const outcome = await looking
      if (!outcome.ready) {
        await endWorker()
        return { ready: false, error: describeStartupFailure(outcome, dbPath, text) }
      }
      lease = outcome.lease
      const transport = await worker
      if (!transport.isAlive) throw new Error('the database worker ended as it began')
      // The first answer tells whether the worker could open the database.
      await transport.send('echoTransfer')
      const notice = describeNotice(outcome, text)
      return { ready: true, transport, lease, ...(notice && { notice }) }
    } catch (error) {
      await endWorker()
      if (lease) releaseSchemaLease(lease)
      return startupFailed(ownerId, errorText(error))
    }
  }

  function startupFailed(ownerId: string, detail: string) {
    const failure = { ready: false, code: 'STARTUP_FAILED', detail } as const
    const error = describeStartupFailure(failure, ownerDatabasePath(userDataDir, ownerId), text)
    return { ready: false, error } as const
  }

  async function startWorker(userId: string, dbPath: string): Promise<WorkerThreadTransport> {
    const { resolveSqliteVecPath } = await import('./vectorExtensionPath')
    const sqliteVecExtPath = resolveSqliteVecPath()
    // Starting a thread takes a few milliseconds of its own, so other work may come in between.
    await nextTurn()
    const transport = await createTransport({ userId, dbPath, migrationsDir, sqliteVecExtPath, workersDir })
    transport.on('log', ({ level, payload }) => report(level, payload))
    return transport
  }

  /** A worker was lost once more: the file itself may be the cause. */
  async function reopen(lost: Installed): Promise<WorkerThreadTransport | null> {
    const { userId } = lost.snapshot
    reopenings = [...reopenings.filter((time) => time > Date.now() - REOPENINGS_WITHIN_MS), Date.now()]
    // Our own lease would keep us from becoming the writer.
    releaseSchemaLease(lost.lease)
    const opened =
      reopenings.length > MAX_REOPENINGS
        ? startupFailed(userId, 'its worker ended again and again')
        : await open(userId)
    if (opened.ready) lost.lease = opened.lease
    // Whoever closes the database meanwhile waits for this, and wants to hear nothing.
    if (installed === lost) {
      if (!opened.ready) void uninstall()
      options.onReopened?.(opened.ready ? { ready: true, ...(opened.notice && { notice: opened.notice }) } : opened)
    }
    return opened.ready ? opened.transport : null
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
