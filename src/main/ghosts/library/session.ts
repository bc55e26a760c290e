/*
 * Joins the parts of one plug-in's Library and answers its requests by name. `answer` looks up the
 * request's `op` in a table, whose entries pass the untyped fields on to the vault, the writes,
 * the databases, the staging area or the user actions. Two vaults are at work: one for the Library
 * itself, and one for the staging folder, with the same options but another root. Failures leave
 * as thrown errors, and `dispose` ends the databases and both sets of writes.
 */
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { resolveMutationTarget } from '@marnu/host-files/boundary'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import { mkdirInsideRoot } from '@marnu/host-files/heldFolder'
import { readOpenedFile } from '@marnu/host-files/rootFiles'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { Shell } from '../../../shell/types'
import { LibraryError } from './answers'
import { createGhostDatabases } from './databases'
import type { DatabaseOrder } from './databases/work'
import { DEFAULT_LIBRARY_LIMITS, MAX_CONTENT_BYTES } from './limits'
import { createStaging } from './staging'
import type { UserActions } from './userActions'
import { createLibraryVault, type ListOptions, type VaultOptions } from './vault'
import { createLibraryWrites } from './writes'

interface SessionOptions extends VaultOptions {
  /** Where files wait that tasks have made. */
  readonly stagingRoot: string
  readonly startHelper: Shell['startHelper']
  readonly userActions: UserActions
}

type Operation = (request: JsonRecord) => Promise<object>

export type LibrarySession = ReturnType<typeof createLibrarySession>

/** The Library of one plug-in, as long as what the user has approved runs. */
export function createLibrarySession({ stagingRoot, startHelper, userActions, ...options }: SessionOptions) {
  const { ghostKey, root } = options
  const databases = createGhostDatabases({ startHelper, folder: root })
  // The databases have to exist first: the vault sends each publish and each delete through their
  // `apart`.
  const vault = createLibraryVault({ ...options, apart: databases.apart })
  const writes = createLibraryWrites(vault)
  const stagingVault = createLibraryVault({ ...options, root: stagingRoot })
  const stagingWrites = createLibraryWrites(stagingVault)
  const staging = createStaging({ staging: stagingVault, writes: stagingWrites, library: vault })

  /** One after the other: each takes memory, or time. */
  const reading = createWorkQueue()
  // A long hash holds up other `hashFile` requests, but not the reads, lists and image copies that
  // wait in `reading`.
  const hashing = createWorkQueue()

  // `bytes` counts the bytes that were read, not the characters of `content`: three bytes become
  // four characters of base64, and `bytes` is still 3.
  async function read({ path: file, encoding = 'utf8' }: JsonRecord) {
    if (encoding !== 'utf8' && encoding !== 'base64') {
      throw new LibraryError('PATH_INVALID', 'encoding 只支持 "utf8" / "base64"')
    }
    const opened = await vault.openFile(file)
    try {
      const { buffer } = await readOpenedFile({ opened, maxBytes: MAX_CONTENT_BYTES })
      return { content: buffer.toString(encoding), bytes: buffer.length }
    } finally {
      await opened.handle.close()
    }
  }

  // Throws where the databases answer without `ok`, so whatever comes back is a success. `more` is
  // spread last and wins over what the request gave.
  async function askDatabase(op: string, { path: file, ...request }: JsonRecord, more: Partial<DatabaseOrder> = {}) {
    const relativePath = vault.checkPath(file)
    if (!isDatabase(relativePath)) throw new LibraryError('PATH_INVALID', '数据库文件必须以 .sqlite 结尾')
    const workspace = await vault.openRoot()
    const { resolved } = await resolveMutationTarget(workspace, { relativePath })
    await mkdirInsideRoot({ rootReal: workspace.rootReal, targetPath: path.dirname(resolved) })
    const free = freeBytesOf(root)
    // With 5 GiB free and 1 GiB in reserve, 4 GiB are left to grow into. The number is negative
    // once the reserve is touched. Where the free space is unknown, there is no bound.
    const roomBytes = free === null ? Number.MAX_SAFE_INTEGER : free - DEFAULT_LIBRARY_LIMITS.diskReserveBytes
    // Picked by name, so that a request can't bring its own `dbPath`, `roomBytes` or `destAbs`.
    const { sql, params, statements, targetVersion, steps } = request
    const given = { sql, params, statements, targetVersion, steps }
    const answer = await databases.request({ op, dbPath: resolved, roomBytes, ...given, ...more })
    if (!answer.ok) throw new LibraryError(answer.code, answer.message)
    const { ok: _, ...result } = answer
    return result
  }

  /** Complete, or not there at all. */
  async function backup(request: JsonRecord) {
    const target = vault.checkPath(request.to)
    if (!isDatabase(target)) throw new LibraryError('PATH_INVALID', '数据库文件必须以 .sqlite 结尾')
    await vault.openRoot()
    vault.requireRoom((await vault.stat(request.path)).bytes)
    const { place, file } = await vault.createTemporary()
    // Only the name is needed: the backup goes to `place` by its path, and `publish` then renames
    // it over a file that may stand at the target.
    await file.close()
    try {
      await askDatabase('backup', request, { destAbs: place })
      return await vault.publish(place, target)
    } finally {
      await rm(place, { force: true })
    }
  }

  // The keys are the names a request may use, and an unknown one gets them back in its error.
  // Flags count only when they are exactly `true`: a 1 or a string is taken for false.
  const operations: Readonly<Record<string, Operation>> = {
    status: () => vault.status(),
    stat: ({ path: place }) => vault.stat(place),
    list: ({ path: place, recursive, cursor, limit }) =>
      reading(() => vault.list(place, listOptions({ recursive, cursor, limit }))),
    read: (request) => reading(() => read(request)),
    write: ({ path: place, content, encoding, ifNotExists }) =>
      writes.write(place, content, encoding, ifNotExists === true),
    mkdir: ({ path: place }) => vault.mkdir(place),
    delete: ({ path: place, recursive }) => vault.delete(place, { recursive: recursive === true }),
    hashFile: ({ path: place }) => hashing(() => vault.hashFile(place)),
    writeBegin: ({ path: place, ifNotExists }) => writes.writeBegin(place, ifNotExists === true),
    writeChunk: ({ streamId, content }) => writes.writeChunk(streamId, content),
    writeCommit: ({ streamId, sha256 }) => writes.writeCommit(streamId, sha256),
    writeAbort: ({ streamId }) => writes.writeAbort(streamId),
    reveal: ({ path: place }) => userActions.reveal(ghostKey, vault, place),
    saveAs: ({ path: place, name }) => userActions.saveAs(ghostKey, vault, place, name),
    copyImage: ({ path: place }) => reading(() => userActions.copyImage(ghostKey, vault, place)),
    dbExec: (request) => askDatabase('exec', request),
    dbBatch: (request) => askDatabase('batch', request),
    dbMigrate: (request) => askDatabase('migrate', request),
    dbCheck: (request) => askDatabase('check', request),
    dbUserVersion: (request) => askDatabase('userVersion', request),
    dbClose: (request) => askDatabase('close', request),
    dbBackup: backup,
    stagingBegin: staging.begin,
    stagingChunk: staging.chunk,
    stagingCommit: staging.commit,
    stagingAbort: staging.abort,
    stagingList: staging.list,
    stagingCopy: staging.copy,
    stagingRelease: staging.release,
  }

  return {
    vault,
    /** A file as it is. */
    upload: (place: string, bytes: Uint8Array) => writes.writeBytes(place, bytes),
    // Being async, it turns what an operation throws at once, such as the path check in
    // `vault.delete`, into a rejected promise.
    async answer(request: JsonRecord): Promise<object> {
      const op = String(request.op)
      // `hasOwn` keeps inherited names, such as `constructor`, from passing for an operation.
      const operation = Object.hasOwn(operations, op) ? operations[op] : undefined
      if (!operation) {
        throw new LibraryError('INVALID_REQUEST', `op 必须是 ${Object.keys(operations).join(' / ')}`)
      }
      return operation(request)
    },
    dispose(): void {
      databases.dispose()
      writes.dispose()
      stagingWrites.dispose()
    },
  }
}

/**
 * Case counts: `a.sqlite` passes, `a.SQLITE` does not.
 */
const isDatabase = (place: unknown): boolean => typeof place === 'string' && place.endsWith('.sqlite')

/**
 * A field of the wrong type is left out rather than refused, and the defaults of `vault.list`
 * apply: a `limit` of "50" gives a page of the usual size.
 */
const listOptions = ({ recursive, cursor, limit }: JsonRecord): ListOptions => ({
  recursive: recursive === true,
  ...(typeof cursor === 'string' && { cursor }),
  ...(typeof limit === 'number' && { limit }),
})
