/*
 * Gives access to one folder by relative paths, and keeps count of what it holds. Methods that
 * take a path pass it through `checkPath` and wait for `openRoot`, which prepares the folder once
 * and makes the first count. Changes take turns in `change` and keep `usage` up to date; `publish`
 * and `delete` go through `apart` before that. New content needs two steps: the caller fills a
 * file from `createTemporary`, and `publish` renames it into its place.
 */
import { createHash, randomUUID } from 'node:crypto'
import { type FileHandle, lstat, mkdir, open, readdir, rename, rm, rmdir, unlink } from 'node:fs/promises'
import path from 'node:path'
import { ignoreAbsent, openWorkspaceRoot, resolveMutationTarget, type WorkspaceRoot } from '@marnu/host-files/boundary'
import { syncFolder } from '@marnu/host-files/durableFiles'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import { type HeldFolder, holdFolder, mkdirInsideRoot } from '@marnu/host-files/heldFolder'
import { type OpenedFile, openFileInRoot } from '@marnu/host-files/rootFiles'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { findPathFault, type PathRules } from '../givenFiles'
import { LibraryError } from './answers'
import { type GhostDatabases, refuseCompanion } from './databases'
import { COUNT_AGAIN_AFTER, COUNT_AGAIN_MS, DEFAULT_LIBRARY_LIMITS, type LibraryLimits, STATUS_AGE_MS } from './limits'
import { META_DIR, readLibraryMeta, writeLibraryMeta } from './meta'
import { type LibraryEntry, scanUsage, type Usage, walkEntries } from './usage'

export interface VaultOptions {
  readonly root: string
  /**
   * Written into the folder's meta file. A folder that carries another one is not opened.
   */
  readonly ghostKey: string
  readonly log: Logger
  readonly limits?: Partial<LibraryLimits>
  readonly now?: () => number
  /**
   * Null means unknown, and then `requireRoom` lets everything pass that the count allows.
   */
  readonly freeBytes?: (folder: string) => number | null
  /** Lets a file be replaced or removed, or a whole folder, while nobody works on databases there. */
  readonly apart?: GhostDatabases['apart']
}

export interface LibraryStatus {
  readonly state: 'ready' | 'unavailable'
  /**
   * `too-many-files` can stand beside the state `ready`: reading still works, but nothing new is
   * taken.
   */
  readonly reason: string | null
  /**
   * When the count was broken off, this is just what had been seen until then.
   */
  readonly usedBytes: number
  readonly fileCount: number
  readonly diskFreeBytes: number | null
  readonly softLimitBytes: number
  readonly softLimitExceeded: boolean
  readonly location: 'default'
}

export type LibraryVault = ReturnType<typeof createLibraryVault>

/** The folder of one plug-in, in which no path leads out. All that fails throws a reason that `failureOf` can tell. */
export function createLibraryVault(options: VaultOptions) {
  const { root: rootDir, ghostKey, log, now = Date.now, freeBytes = freeBytesOf } = options
  const apart: GhostDatabases['apart'] = options.apart ?? ((_name, _isFolder, work) => work())
  const limits = { ...DEFAULT_LIBRARY_LIMITS, ...options.limits }
  const rules: PathRules = {
    ...{ maxChars: limits.pathMaxChars, maxSegments: limits.pathMaxSegments, example: 'canvases/c1/assets/x.png' },
    whyNotHidden: '点开头目录是宿主命名空间,刻意不可写',
  }
  // Inside the root, so that a rename from here stays on one disk and happens in a single step.
  // The count skips this folder.
  const temporary = path.join(rootDir, META_DIR, 'tmp')
  const inTurn = createWorkQueue()
  let opening: Promise<WorkspaceRoot> | undefined
  let usage: Usage & { readonly at: number } = { files: 0, bytes: 0, tripped: false, at: 0 }
  let changes = 0

  /** A folder that can't be used is never taken for an empty one. The next request looks again. */
  function openRoot(): Promise<WorkspaceRoot> {
    // Requests that come together share one `prepare`, and don't write the meta file at the same
    // time.
    opening ??= prepare().catch((error) => {
      opening = undefined
      log.warn('the Library of a plug-in is unavailable', { ghostId: ghostKey, error: errorText(error) })
      throw new LibraryError('LIBRARY_UNAVAILABLE', 'Library 不可用(io);不会当作空库处理')
    })
    return opening
  }

  async function prepare(): Promise<WorkspaceRoot> {
    // Has to be asked before `mkdir`, which makes the root along with the folder in it.
    const isNew = !(await lstat(rootDir).catch(ignoreAbsent))
    await mkdir(temporary, { recursive: true, mode: 0o700 })
    // `lstat` doesn't follow links, so a root that is a symbolic link is refused as well.
    if (!(await lstat(rootDir)).isDirectory()) throw new Error('the root is no folder')
    const meta = await readLibraryMeta(rootDir)
    if (meta && meta.ghostId !== ghostKey) throw new Error('library meta belongs to a different plugin')
    // Writing it anew drops the `orphaned` mark but keeps the day the Library was made.
    if (!meta || meta.orphaned) {
      await writeLibraryMeta(rootDir, { version: 1, ghostId: ghostKey, createdAt: meta?.createdAt ?? now() })
    }
    if (isNew) for (const folder of [rootDir, path.dirname(rootDir)]) await syncFolder(folder)
    // Neither this nor the count may wait for `openRoot`: that promise is itself waiting for them.
    await sweepStaleTmp()
    await countAgain()
    return openWorkspaceRoot(rootDir)
  }

  async function sweepStaleTmp(): Promise<void> {
    for (const name of await readdir(temporary)) {
      const place = path.join(temporary, name)
      const status = await lstat(place).catch(ignoreAbsent)
      // What is younger stays, since it can belong to a write that is still going on.
      if (status && status.mtimeMs < now() - limits.tmpMaxAgeMs) await rm(place, { recursive: true, force: true })
    }
  }

  // Has to run in the queue, or before the root is open. A change during the scan could otherwise
  // be lost from the total or counted twice.
  async function countAgain(): Promise<void> {
    changes = 0
    usage = { ...(await scanUsage(rootDir, META_DIR, limits.usageScanFuse)), at: now() }
  }

  function checkPath(given: unknown): string {
    const fault = findPathFault(given, rules)
    if (fault !== null) throw new LibraryError('PATH_INVALID', fault)
    return given as string
  }

  /** Before anything is added. */
  function requireRoom(bytes: number): void {
    if (usage.tripped) {
      throw new LibraryError('LIBRARY_UNAVAILABLE', 'Library 结构过大,无法核算占用;请清理后重试')
    }
    const free = freeBytes(rootDir)
    // With 1.5 GiB free and 1 GiB in reserve, 512 MiB still fit, and one byte more does not.
    if (free === null || free - bytes >= limits.diskReserveBytes) return
    const reserve = `磁盘剩余空间低于保留水位(${limits.diskReserveBytes} 字节);请清理磁盘或迁移 Library`
    throw new LibraryError('DISK_FULL', reserve)
  }

  /** One change after the other. */
  const change = <T>(given: unknown, work: (root: WorkspaceRoot, name: string) => Promise<T>): Promise<T> => {
    // Checked before the turn comes: a bad path throws at once, and not through the promise.
    const name = checkPath(given)
    return inTurn(async () => {
      const root = await openRoot()
      // Other programs write here too, so the running total drifts. The 1001st change since the
      // last count, or one that comes after ten minutes, starts with a new count.
      if (++changes > COUNT_AGAIN_AFTER || now() - usage.at > COUNT_AGAIN_MS) await countAgain()
      return work(root, name)
    })
  }

  // Holds the parent folder while `work` runs and lets it go even on failure. `work` names its
  // entry through `folder.at`; those that change something call `assertSame` right before.
  async function inFolderOf<T>(
    root: WorkspaceRoot,
    relativePath: string,
    { makeFolders }: { readonly makeFolders: boolean },
    work: (folder: HeldFolder, name: string, place: string) => Promise<T>,
  ): Promise<T> {
    const { resolved } = await resolveMutationTarget(root, { relativePath })
    const parent = path.dirname(resolved)
    if (makeFolders) await mkdirInsideRoot({ rootReal: root.rootReal, targetPath: parent })
    const folder = await holdFolder(root.rootReal, parent)
    try {
      return await work(folder, path.basename(resolved), resolved)
    } finally {
      await folder.close()
    }
  }

  /** A file of the host's own, which takes its place once it is complete. */
  async function createTemporary(): Promise<{ readonly place: string; readonly file: FileHandle }> {
    await openRoot()
    const place = path.join(temporary, randomUUID())
    // "wx" fails rather than open a file that exists. The caller closes the file, and removes it
    // if it doesn't get published; what is forgotten waits for `sweepStaleTmp`.
    return { place, file: await open(place, 'wx', 0o600) }
  }

  /** Puts a complete file into its place. What stood there is seen until then. */
  async function publish(place: string, given: unknown, { ifNotExists = false } = {}) {
    const name = checkPath(given)
    refuseCompanion(name)
    const put = (root: WorkspaceRoot) =>
      inFolderOf(root, name, { makeFolders: true }, async (folder, last) => {
        const old = await lstat(folder.at(last)).catch(ignoreAbsent)
        if (old && !old.isFile()) throw new LibraryError('ALREADY_EXISTS', `目标已存在且不是文件:${name}`)
        if (old && ifNotExists) throw new LibraryError('ALREADY_EXISTS', `目标已存在:${name}`)
        const { size } = await lstat(place)
        await folder.assertSame()
        await rename(place, folder.at(last))
        await folder.sync()
        // Where 500 bytes replace 300, the files stay as many and the bytes grow by 200. A new
        // file adds 1 and its whole size.
        usage = {
          ...{ ...usage, files: usage.files + (old ? 0 : 1) },
          bytes: usage.bytes + size - (old?.size ?? 0),
        }
        return { path: name, bytes: size }
      })
    // `apart` comes first and the queue second, here as in `delete`. The other way round, a wait
    // for the databases would hold up every other change.
    return apart(name, false, () => change(name, put))
  }

  // Doesn't wait for its turn, so it can run beside a change. The caller has to close the handle.
  async function openFile(given: unknown): Promise<OpenedFile> {
    const relativePath = checkPath(given)
    return openFileInRoot(await openRoot(), { relativePath, symlinks: 'reject', hardlinks: 'allow' })
  }

  return {
    ...{ root: rootDir, checkPath, requireRoom, createTemporary, publish, openFile, openRoot },

    async status(): Promise<LibraryStatus> {
      // A folder that can't be used is an answer here, and not a failure.
      const reason = await openRoot().then(
        () => null,
        () => 'io',
      )
      if (reason === null && now() - usage.at > STATUS_AGE_MS) await inTurn(countAgain)
      return {
        ...{ state: reason === null ? 'ready' : 'unavailable', reason: usage.tripped ? 'too-many-files' : reason },
        ...{ usedBytes: usage.bytes, fileCount: usage.files, diskFreeBytes: freeBytes(rootDir) },
        ...{ softLimitBytes: limits.softLimitBytes, softLimitExceeded: usage.bytes > limits.softLimitBytes },
        location: 'default',
      }
    },

    // Makes no folders on the way, and throws where nothing is found. What is neither a file nor a
    // folder, such as a symbolic link, is refused.
    async stat(given: unknown) {
      const name = checkPath(given)
      const root = await openRoot()
      return inFolderOf(root, name, { makeFolders: false }, async (folder, last) => {
        const status = await lstat(folder.at(last))
        const mtime = Math.floor(status.mtimeMs)
        if (status.isDirectory()) return { path: name, kind: 'dir' as const, bytes: 0, mtime }
        if (status.isFile()) return { path: name, kind: 'file' as const, bytes: status.size, mtime }
        throw new LibraryError('PATH_INVALID', `不是普通文件或目录:${name}`)
      })
    },

    async list(
      given: unknown,
      { recursive = false, strict = false, cursor = '', limit = limits.listPageSize }: ListOptions = {},
    ): Promise<LibraryPage> {
      const name = given === undefined || given === '' ? '' : checkPath(given)
      const root = await openRoot()
      const folder = name ? (await resolveMutationTarget(root, { relativePath: name })).resolved : root.rootReal
      const status = await lstat(folder).catch(ignoreAbsent)
      if (!status?.isDirectory()) throw new LibraryError('NOT_FOUND', '目录不存在')
      const prefix = name && `${name}/`
      // In the folder `a`, the cursor `a/b/c.txt` becomes `b` and `c.txt`, the way to the last
      // entry given. A cursor from another folder starts from the beginning.
      const after = cursor.startsWith(prefix) ? cursor.slice(prefix.length).split('/').filter(Boolean) : []
      // 0 and NaN become 1, 2.7 becomes 2, and 5000 is cut to the usual page size.
      const size = Math.min(Math.max(1, Math.trunc(limit) || 1), limits.listPageSize)
      const entries: LibraryEntry[] = []
      for await (const entry of walkEntries({ folder, prefix, recursive, strict, after })) {
        // One entry more than fits is fetched and thrown away, to know that there is more. A
        // folder that fills its page exactly therefore has no next one.
        if (entries.length === size) return { entries, hasMore: true, nextCursor: entries.at(-1)?.path ?? null }
        entries.push(entry)
      }
      return { entries, hasMore: false, nextCursor: null }
    },

    mkdir: (given: unknown) =>
      change(given, async (root, name) => {
        // A folder adds no bytes to the count, but a full disk or a broken-off count still refuses
        // it.
        requireRoom(0)
        const { resolved } = await resolveMutationTarget(root, { relativePath: name })
        const status = await lstat(resolved).catch(ignoreAbsent)
        if (status && !status.isDirectory()) {
          throw new LibraryError('ALREADY_EXISTS', `目标已存在且不是目录:${name}`)
        }
        await mkdirInsideRoot({ rootReal: root.rootReal, targetPath: resolved })
        // A folder that was there already is a success.
        return { path: name, existed: status !== undefined }
      }),

    /** A file, or a folder: with all that it holds only when that is said. */
    delete(given: unknown, { recursive = false } = {}) {
      const remove = (root: WorkspaceRoot, name: string) =>
        inFolderOf(root, name, { makeFolders: false }, async (folder, last) => {
          const status = await lstat(folder.at(last))
          await folder.assertSame()
          if (!status.isDirectory()) await unlink(folder.at(last))
          else if (recursive) {
            // Gone at once, however long it takes.
            const waste = path.join(temporary, randomUUID())
            await rename(folder.at(last), waste)
            // If a crash comes before this ends, the rest lies among the temporary files and goes
            // with `sweepStaleTmp`.
            await rm(waste, { recursive: true, force: true })
          } else {
            await rmdir(folder.at(last)).catch((error) => {
              throw error.code === 'ENOTEMPTY' ? new LibraryError('ALREADY_EXISTS', `目录不为空:${name}`) : error
            })
          }
          await folder.sync()
          // Of a file the size is known and can be taken off. What a folder held is not known, so
          // everything is counted anew.
          if (status.isFile()) usage = { ...usage, files: usage.files - 1, bytes: usage.bytes - status.size }
          else await countAgain()
          return { path: name }
        })
      return apart(checkPath(given), recursive, () => change(given, remove))
    },

    async hashFile(given: unknown) {
      const { handle } = await openFile(given)
      const hash = createHash('sha256')
      let bytes = 0
      // Read in pieces of 1 MiB, so that a large file doesn't fill the memory. The stream closes
      // the handle when it ends or fails.
      for await (const piece of handle.createReadStream({ highWaterMark: 1024 * 1024 })) {
        hash.update(piece)
        bytes += piece.length
      }
      return { sha256: hash.digest('hex'), bytes }
    },

    /** Makes new and removed names of a folder outlast a power cut. */
    async fsyncDir(given = ''): Promise<void> {
      const root = await openRoot()
      // An empty name means the root itself, which `checkPath` is not asked about.
      const name = given && checkPath(given)
      await syncFolder(name ? (await resolveMutationTarget(root, { relativePath: name })).resolved : root.rootReal)
    },
  }
}

export interface ListOptions {
  readonly recursive?: boolean
  /**
   * Without it, a folder that can't be read looks empty.
   */
  readonly strict?: boolean
  /**
   * The path of the last entry the caller has. That entry may be gone by now: the walk goes on
   * with the names after it.
   */
  readonly cursor?: string
  readonly limit?: number
}

export interface LibraryPage {
  readonly entries: readonly LibraryEntry[]
  readonly hasMore: boolean
  /** Leads to the next page. */
  readonly nextCursor: string | null
}
