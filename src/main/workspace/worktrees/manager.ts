import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import type { WorktreeInOverview, WorktreeLoss } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { Logger } from '../../foundation/types'
import { enqueueGitRepoWrite, gitExec } from '../git'
import type { Archives } from './archive'
import { inFolder, toBytes } from './archive/archivedTree'
import { type CreateProgress, createWorktree, type NewWorktree, undoCreation } from './create'
import { deleteWorktree, readLoss } from './deletion'
import { HandOverError, handOverToBase } from './handOver'
import { newRecycleRecord, type RecycleJournal, type RecycleRecord } from './journal'
import { listWorktrees, measureFolder } from './overview'
import { WorktreeRecycler } from './recycler'
import { forgetModules, refuseKept, removeCondemned, removeWorktree, WorktreeKeptError } from './remove'
import { withWorktreeResourceLock } from './resourceLocks'
import { restoreWorktree } from './restoreWorktree'
import { forgetStrays, isInPlace } from './strays'
import type { CarryTexts, HandOver, ManagedWorktree, WorktreeNotice } from './types'
import { undoHandOver } from './undoHandOver'
import { holdsUnsavedWork } from './unsavedWork'
import { exists } from './worktreeFiles'
import { getTakenNames, NamespaceTakenError, suggestName } from './worktreeNames'
import type { WorktreeRegistry } from './worktreeRegistry'
import { type KnownSession, type SessionFacts, worktreeRootOf } from './worktreeSessions'
import { forgetSnapshot, isInOperation } from './worktreeSnapshot'

const DAY_MS = 24 * 60 * 60_000
/** A deleted session can't return, but its worktree can. */
const KEEP_OF_DELETED_MS = 30 * DAY_MS
const KEEP_AFTER_RETURN_MS = 7 * DAY_MS
/** A session that has not come by then never will. */
const AWAIT_SESSION_MS = DAY_MS
const LEFT_CHECK_MS = 60 * 60_000

export interface ManagerDeps {
  readonly registry: WorktreeRegistry
  readonly journal: RecycleJournal
  readonly archives: Archives
  readonly sessions: SessionFacts
  readonly log: Logger
  /** False when the agent can't be ended just now. */
  readonly restSession: (sessionId: string) => Promise<boolean>
  readonly onNotice: (notice: WorktreeNotice, worktree: string) => void
  readonly carryTexts: CarryTexts
  readonly now?: () => number
}

/** "none": the session works elsewhere. "missing": neither folder, archive nor branch is left. */
export type Readiness = 'none' | 'ready' | 'restored' | 'missing'
export type DiscardStatus = 'discarded' | 'absent' | 'path-mismatch' | 'preserved'

export interface HandedOver {
  readonly workingDir: string
  /** Files and folders that git ignores and of which the main folder has others. */
  readonly leftBehind: readonly string[]
}

/** The life of the worktrees: made for a session, saved when it is put away, brought back when it returns. */
export class WorktreeManager {
  readonly #deps: ManagerDeps
  readonly #now: () => number
  readonly #startedAt: number
  readonly #recycler: WorktreeRecycler
  readonly #inRepository = createKeyedQueue()
  readonly #creations = new Map<string, { readonly abort: AbortController; readonly done: Promise<unknown> }>()
  readonly #preparations = new Map<string, Promise<Readiness>>()
  #lookingForLeft: NodeJS.Timeout | undefined
  #hasEnded = false

  constructor(deps: ManagerDeps) {
    this.#deps = deps
    this.#now = deps.now ?? Date.now
    this.#startedAt = this.#now()
    this.#recycler = new WorktreeRecycler({ ...deps, isInUse: (folder) => deps.sessions.isInUse(folder) })
  }

  /** One after another in a repository: each needs a name that nobody else has. */
  async create(request: NewWorktree, onProgress: CreateProgress['onProgress']): Promise<ManagedWorktree> {
    const abort = new AbortController()
    const progress = { signal: abort.signal, ...(onProgress && { onProgress }) }
    const reservedNames = (baseRepo: string) => this.#reservedNames(baseRepo)
    const made = this.#inRepository(path.resolve(request.baseRepo), async () => {
      abort.signal.throwIfAborted()
      return createWorktree({ ...this.#deps, reservedNames }, request, progress)
    })
    const creation = { abort, done: made.catch(() => undefined) }
    this.#creations.set(request.sessionId, creation)
    try {
      return await made
    } finally {
      if (this.#creations.get(request.sessionId) === creation) this.#creations.delete(request.sessionId)
    }
  }

  async suggestName(baseRepo: string): Promise<string> {
    const taken = await getTakenNames(baseRepo, await this.#deps.registry.getAll()).catch((error) => {
      if (error instanceof NamespaceTakenError) return new Set<string>() // said when somebody wants a worktree
      throw error
    })
    for (const name of await this.#reservedNames(baseRepo)) taken.add(name.toLowerCase())
    return suggestName(taken)
  }

  /** Takes back a worktree whose session never came to be. One that holds anything stays. */
  async discardPrecreated(sessionId: string, worktree?: string): Promise<DiscardStatus> {
    const { registry, sessions } = this.#deps
    const creation = this.#creations.get(sessionId)
    creation?.abort.abort()
    await creation?.done
    const record = await registry.get(sessionId)
    if (!record) return creation ? 'discarded' : 'absent'
    if (worktree !== undefined && path.resolve(worktree) !== path.resolve(record.path)) return 'path-mismatch'
    if ((await sessions.folderOf(sessionId)) !== undefined || !(await isUntouched(record))) return 'preserved'
    await undoCreation(this.#deps, record)
    return (await registry.get(sessionId)) ? 'preserved' : 'discarded'
  }

  /** The session was archived or deleted: its worktree is saved and goes, once nobody needs it. */
  async requestRecycle(sessionId: string): Promise<void> {
    const { registry, sessions } = this.#deps
    const folder = await sessions.folderOf(sessionId)
    const root = worktreeRootOf(folder)
    for (const worktree of await registry.getAll()) {
      const isOwn = worktree.sessionId === sessionId || path.resolve(worktree.path) === root
      const settled = isOwn && (await this.#findRegistered(path.resolve(worktree.path)))
      if (settled) await this.#recycler.request(settled)
    }
    if (root) await this.#recycler.notifyOpportunity(root)
  }

  /** Makes sure that the session finds its worktree, before it works there. Callers of one worktree share the work. */
  async prepareSession(sessionId: string): Promise<Readiness> {
    const root = worktreeRootOf(await this.#deps.sessions.folderOf(sessionId))
    return root ? this.#prepare(root) : 'none'
  }

  /**
   * The session goes on in the project's main folder. What the worktree held is saved as ever; it stays in its place
   * when it holds files that could not go along.
   */
  async handOver(sessionId: string): Promise<HandedOver> {
    const { registry, sessions, restSession } = this.#deps
    const folder = (await sessions.folderOf(sessionId)) ?? ''
    const root = worktreeRootOf(folder)
    if (root) await this.#prepare(root)
    const worktree = root && (await this.#findRegistered(root))
    if (!root || !worktree) throw new HandOverError('no-worktree')
    if (!(await restSession(sessionId))) throw new HandOverError('busy')
    if (await sessions.isInUse(root, sessionId)) throw new HandOverError('shared')
    const target = projectFolderOf(folder)
    return withWorktreeResourceLock(root, async () => {
      const texts = await this.#deps.carryTexts(root, worktree.baseRepo)
      const handOver = await handOverToBase(registry, worktree, sessionId, async () =>
        sessions.moveTo(sessionId, (await exists(target)) ? target : worktree.baseRepo),
      ).catch(async (error) => {
        await texts.settle(false)
        throw error
      })
      await texts.settle(true)
      const kept = texts.leftBehind.map((name) => Buffer.from(name).toString('latin1'))
      await this.#finishHandOver(worktree, { ...handOver, leftBehind: [...handOver.leftBehind, ...kept] })
      const leftBehind = [...handOver.leftBehind, ...kept].map((name) => toBytes(name).toString())
      return { workingDir: (await sessions.folderOf(sessionId)) ?? target, leftBehind }
    })
  }

  /** The session goes on in another folder. What it has worked on stays where it is, a worktree too. */
  async moveSession(sessionId: string, folder: string): Promise<void> {
    const { sessions, restSession } = this.#deps
    const before = await sessions.folderOf(sessionId)
    if (before === undefined) return throwIpcError('NOT_FOUND', `there is no session ${sessionId}`)
    if (path.resolve(before) === folder) return
    if (!(await restSession(sessionId))) throwIpcError('SESSION_RUNNING', 'the agent is at work')
    await sessions.moveTo(sessionId, folder)
  }

  /** The folder of the worktree that stands for one of the repository, where its branch has it. */
  async folderIn(worktree: ManagedWorktree, subfolder: string): Promise<string> {
    const folder = path.join(worktree.path, subfolder)
    return (await exists(folder)) ? folder.replace(/[\\/]$/, '') : worktree.path
  }

  /** Brings back the worktree of a session that is gone for good. */
  async restore(generation: string): Promise<Readiness> {
    const record = (await this.#deps.journal.list()).find(({ meta }) => meta.generation === generation)
    if (!record) return 'missing'
    const readiness = await this.#prepare(path.resolve(record.meta.path))
    const registered = await this.#findRegistered(path.resolve(record.meta.path))
    if (registered) await this.#deps.registry.set({ ...registered, isWanted: true })
    return readiness
  }

  async list(): Promise<readonly WorktreeInOverview[]> {
    const { registry, journal, sessions } = this.#deps
    return listWorktrees(await registry.getAll(), await journal.list(), sessions)
  }

  /** How much room it takes, in its place or saved. */
  async measure(generation: string): Promise<number> {
    const { meta, record } = await this.#find(generation)
    if (record?.archive && !(await isInPlace(meta))) return this.#deps.archives.sizeOf(record.archive)
    return measureFolder(meta.path)
  }

  async readLoss(generation: string): Promise<WorktreeLoss> {
    const { meta, record } = await this.#find(generation)
    return readLoss(meta, record)
  }

  /** At once, unless a session works there. */
  async putAway(generation: string): Promise<void> {
    const { meta } = await this.#find(generation)
    if (await this.#deps.sessions.isInUse(meta.path)) throw new WorktreeKeptError('in-use')
    await this.#recycler.request(meta)
    await this.retry(generation)
  }

  /** Fails when the worktree could not be put away once no session works there. */
  async tryPutAway(generation: string): Promise<void> {
    const { meta } = await this.#find(generation)
    if (await isInPlace(meta)) await refuseKept(meta.path)
  }

  /** Without any way back. Nothing happens when more would be lost than `seen` tells of. */
  async deleteForGood(generation: string, seen: string): Promise<'deleted' | 'stale'> {
    const { sessions } = this.#deps
    const { meta } = await this.#find(generation)
    await this.#recycler.release(meta)
    return withWorktreeResourceLock(meta.path, async () => {
      const { record } = await this.#find(generation)
      if (await sessions.isInUse(meta.path)) throw new WorktreeKeptError('in-use')
      if ((await this.tryDelete(generation, seen)) === 'stale') return 'stale'
      const mayReturn = usersOf(meta, await sessions.listAll()).length > 0
      await deleteWorktree(this.#deps, meta, { record, mayReturn })
      return 'deleted'
    })
  }

  /** The same, but for the deletion, and whoever works there. */
  async tryDelete(generation: string, seen: string): Promise<'stale' | 'possible'> {
    const { meta, record } = await this.#find(generation)
    if ((await isInPlace(meta)) && (await isInOperation(meta.path))) throw new WorktreeKeptError('git-operation')
    return (await readLoss(meta, record)).version === seen ? 'possible' : 'stale'
  }

  async #find(generation: string) {
    const { registry, journal } = this.#deps
    const record = (await journal.list()).find(({ meta }) => meta.generation === generation)
    const registered = (await registry.getAll()).find((worktree) => worktree.generation === generation)
    const meta = registered ?? record?.meta
    if (!meta) return throwIpcError('NOT_FOUND', 'nothing is left of this worktree')
    const settled = registered?.handOver && (await this.#findRegistered(path.resolve(meta.path)))
    return { meta: settled ?? meta, record }
  }

  async listRecords(): Promise<readonly RecycleRecord[]> {
    return this.#deps.journal.list()
  }

  /** Saves and removes every worktree whose time has come. */
  recycleNow(): Promise<void> {
    return this.#recycler.run()
  }

  /** The user has removed what kept a worktree, or wants one more try. */
  async retry(generation: string): Promise<void> {
    const { journal } = this.#deps
    const record = (await journal.list()).find(({ meta }) => meta.generation === generation)
    if (!record || (record.phase !== 'requested' && record.phase !== 'removing')) return
    await journal.write({ ...record, state: 'waiting', failures: 0, failedWorkMs: 0, nextAttemptAt: this.#now() })
    void this.#recycler.run()
  }

  /** Finishes or undoes what the last run of the app was in the middle of, then goes on with the rest. */
  async start(): Promise<void> {
    const { registry, journal, archives, log } = this.#deps
    const steps: readonly (() => Promise<unknown>)[] = [
      async () => {
        for (const worktree of await registry.getAll()) await this.#settleHandOver(worktree)
      },
      async () => {
        for (const worktree of await registry.getAll()) await this.#settleCreation(worktree)
      },
      async () => {
        const interrupted = (await journal.list()).filter(({ phase }) => phase === 'restoring')
        for (const { meta } of interrupted) await this.#prepare(path.resolve(meta.path))
      },
      async () => {
        const sessions = await this.#deps.sessions.listAll()
        for (const worktree of await registry.getAll()) {
          if (isLeft(worktree, sessions) && (await isInPlace(worktree))) await this.#recycler.request(worktree)
        }
      },
      async () => {
        const records = new Map((await journal.list()).map((record) => [record.meta.generation, record]))
        const all = new Set(await journal.listGenerations())
        await archives.removeLeftovers((owner, file) => {
          const record = records.get(owner)
          return record ? record.archive?.file === file : all.has(owner)
        })
        for (const { meta } of records.values()) await removeCondemned(this.#deps, meta)
        await this.#forgetOld([...records.values()])
      },
    ]
    for (const step of steps) {
      await step().catch((error) => log.warn('worktree audit postponed', { error }))
    }
    this.#recycler.start()
    void this.#recycler.run(true)
    if (!this.#hasEnded) this.#lookingForLeft = setInterval(() => void this.takeBackLeft(), LEFT_CHECK_MS).unref()
  }

  /** Worktrees for sessions that never came. Whoever wanted them may be another computer, which is gone for good. */
  async takeBackLeft(): Promise<void> {
    try {
      for (const worktree of await this.#deps.registry.getAll()) await this.#settleCreation(worktree)
    } catch (error) {
      this.#deps.log.warn('worktrees without a session are looked for later', { error })
    }
  }

  async stop(): Promise<void> {
    this.#hasEnded = true
    clearInterval(this.#lookingForLeft)
    for (const { abort, done } of this.#creations.values()) {
      abort.abort()
      await done
    }
    await this.#recycler.stop()
  }

  #prepare(root: string): Promise<Readiness> {
    const running = this.#preparations.get(root)
    if (running) return running
    const preparation = this.#bringBack(root)
      .catch(async (error) => {
        if (!(await isInPlace({ path: root }))) throw error
        // What has its name is complete. Nobody must wait for a file of the app that can't be read.
        this.#deps.log.warn('a worktree is used as it is', { worktree: root, error })
        return 'ready' as const
      })
      .finally(() => this.#preparations.delete(root))
    this.#preparations.set(root, preparation)
    return preparation
  }

  async #bringBack(root: string): Promise<Readiness> {
    const { registry, journal, log, onNotice } = this.#deps
    const registered = await this.#findRegistered(root)
    const known = registered ? await journal.get(registered) : await journal.find(root)
    if (known) await this.#recycler.release(known.meta)
    return withWorktreeResourceLock(root, async () => {
      const record = known && (await journal.get(known.meta))
      const meta = registered ?? record?.meta
      // Of a folder that the app didn't make nobody can tell more.
      const isThere = await (meta ? isInPlace(meta) : exists(root))
      if (isThere && (!record || record.phase === 'requested' || record.phase === 'restored')) {
        if (record?.phase === 'requested') await journal.delete(record)
        if (registered?.awaitsSession || registered?.isWanted) await registry.set(withoutMarks(registered))
        return 'ready'
      }
      if (!meta) return 'missing'
      if (!(await exists(meta.baseRepo))) return 'missing'
      // The user has deleted the folder by hand: its branch is left, and what git has noted of it.
      const isOpen = record && record.phase !== 'requested' && record.phase !== 'restored'
      const saved = isOpen ? record : await this.#noteMissing(meta)
      await restoreWorktree(this.#deps, saved)
      if (!isOpen) {
        log.warn('a worktree was gone and was made again from its branch', { worktree: root })
        onNotice('worktreeRebuilt', root)
      } else if (await lacksPackages(root, saved)) onNotice('worktreeWithoutPackages', root)
      return 'restored'
    })
  }

  /** A hand-over that the last run of the app was in the middle of is settled before anybody sees the worktree. */
  async #findRegistered(root: string): Promise<ManagedWorktree | undefined> {
    const find = async () =>
      (await this.#deps.registry.getAll()).find((worktree) => path.resolve(worktree.path) === root)
    const found = await find()
    if (!found?.handOver) return found
    await this.#settleHandOver(found)
    return find()
  }

  async #settleHandOver(worktree: ManagedWorktree): Promise<void> {
    if (!worktree.handOver) return
    const { registry, sessions, log } = this.#deps
    await withWorktreeResourceLock(worktree.path, async () => {
      const { handOver, ...meta } = (await registry.get(worktree.sessionId)) ?? worktree
      const folder = handOver && (await sessions.folderOf(handOver.sessionId))
      if (!handOver || folder === undefined) return // it has ended meanwhile, or belongs to another owner
      if (worktreeRootOf(folder) !== path.resolve(meta.path)) return this.#finishHandOver(meta, handOver)
      await enqueueGitRepoWrite(meta.baseRepo, () => undoHandOver(meta, handOver))
      await registry.set(meta)
      log.warn('the main folder went back to its branch: the app ended while a session moved there', {
        sessionId: handOver.sessionId,
        folder: meta.baseRepo,
      })
    })
  }

  async #finishHandOver(worktree: ManagedWorktree, { leftBehind }: HandOver): Promise<void> {
    if (leftBehind.length) {
      this.#deps.log.info('a worktree stays for files that the main folder has otherwise', {
        worktree: worktree.path,
        files: leftBehind.slice(0, 20),
      })
    } else await this.#recycler.request(worktree)
    await this.#deps.registry.set(worktree)
  }

  async #noteMissing(meta: ManagedWorktree): Promise<RecycleRecord> {
    const record = await this.#deps.journal.write(newRecycleRecord(meta, this.#now()))
    return removeWorktree(this.#deps, record, new AbortController().signal)
  }

  /** A worktree that was made in an earlier run, or long ago, and whose session is not there. */
  async #settleCreation(worktree: ManagedWorktree): Promise<void> {
    const { registry, sessions } = this.#deps
    if (!(worktree.isUnfinished || worktree.awaitsSession) || this.#creations.has(worktree.sessionId)) return
    const createdAt = Date.parse(worktree.createdAt)
    if (createdAt >= this.#startedAt && this.#now() - createdAt < AWAIT_SESSION_MS) return
    if (worktree.isUnfinished) return undoCreation(this.#deps, worktree)
    if ((await sessions.folderOf(worktree.sessionId)) !== undefined) return registry.set(withoutMarks(worktree))
    if (await sessions.isOfOther(worktree.sessionId)) return
    if (await isUntouched(worktree)) await undoCreation(this.#deps, worktree)
  }

  async #forgetOld(records: readonly RecycleRecord[]): Promise<void> {
    const { journal, archives, sessions } = this.#deps
    if (!records.length) return
    const all = await sessions.listAll()
    for (const record of records) {
      const age = this.#now() - Date.parse(record.phaseAt)
      const isOver =
        (record.phase === 'removed' && age > KEEP_OF_DELETED_MS && isAbandoned(record.meta, all)) ||
        (record.phase === 'restored' && age > KEEP_AFTER_RETURN_MS)
      if (!isOver) continue
      // The whole repository may be gone.
      for (const forget of [forgetSnapshot, forgetModules, forgetStrays])
        await forget(record.meta).catch(() => undefined)
      await journal.delete(record)
      if (record.archive) await archives.remove(record.archive)
    }
  }

  async #reservedNames(baseRepo: string): Promise<readonly string[]> {
    const records = await this.#deps.journal.list()
    return records.flatMap(({ meta }) => (path.resolve(meta.baseRepo) === path.resolve(baseRepo) ? [meta.name] : []))
  }
}

/** Its sessions were put away, maybe so shortly before a crash that nobody heard of it. */
function isLeft(worktree: ManagedWorktree, sessions: readonly KnownSession[]): boolean {
  if (worktree.isWanted) return false
  const users = usersOf(worktree, sessions)
  return users.length ? users.every(({ status }) => status === 'archived') : isAbandoned(worktree, sessions)
}

/** Its session was deleted, and no other one works there, a fork for example, or will when it comes back. */
const isAbandoned = (worktree: ManagedWorktree, sessions: readonly KnownSession[]) =>
  sessions.some(({ id, status }) => id === worktree.sessionId && status === 'deleted') &&
  usersOf(worktree, sessions).length === 0

const usersOf = ({ path: root }: ManagedWorktree, sessions: readonly KnownSession[]) =>
  sessions.filter(
    // First what is quick: there can be thousands of sessions for each of many worktrees.
    ({ status, workingDir }) => status !== 'deleted' && workingDir?.startsWith(root) && isWithin(root, workingDir),
  )

/** Those that any tool can install again were not saved. */
async function lacksPackages(root: string, { archive }: RecycleRecord): Promise<boolean> {
  for (const name of archive?.leftOut ?? []) {
    const isInstalled = PACKAGE_FOLDERS.has(path.posix.basename(name))
    if (isInstalled && !(await exists(inFolder(root, name)))) return true
  }
  return false
}

const PACKAGE_FOLDERS: ReadonlySet<string> = new Set(['node_modules', '.venv', 'venv'])

function withoutMarks({
  awaitsSession: _,
  isUnfinished: __,
  isWanted: ___,
  ...worktree
}: ManagedWorktree): ManagedWorktree {
  return worktree
}

/** Whether its branch and its files are as they were made. */
async function isUntouched(worktree: ManagedWorktree): Promise<boolean> {
  if (!(await exists(worktree.path))) return true
  const head = await gitExec(['rev-parse', 'HEAD'], worktree.path).catch(() => undefined)
  return head?.stdout.trim() === worktree.startCommit && !(await holdsUnsavedWork(worktree))
}
