/*
 * Takes in files in pieces, keeps them on disk under an id, copies them into the Library and drops
 * them on request. The calls come as `begin`, `chunk`, `commit`, `copy` and `release`, while
 * `abort` ends an upload that was not committed. Memory holds only the uploads in progress, in
 * `begun`; the rest is read from the disk each time by `findDurable`, which also compares the
 * bytes with their record. Apart from `chunk`, the calls run one after the other in a single
 * queue, so none meets a folder that another is still changing.
 */
import { createHash } from 'node:crypto'
import { copyFile, open, rm } from 'node:fs/promises'
import { readOpenedFile } from '@marnu/host-files/rootFiles'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { failureOf, LibraryError } from './answers'
import { MAX_RECORD_BYTES, MAX_RECOVERY_BYTES, MAX_TASK_ID_CHARS } from './limits'
import type { LibraryPage, LibraryVault } from './vault'
import type { LibraryWrites } from './writes'

/** A file that some task has made for the plug-in. */
interface StagedFile {
  /**
   * Follows from `taskId` and `sourceRevision`, so that the same pair finds the same folder again,
   * also after a restart.
   */
  readonly stagingId: string
  readonly taskId: string
  /** Another one when the task makes it anew. */
  readonly sourceRevision: string
  /**
   * Promised by `begin`, before any bytes have come. `findDurable` compares it with what really
   * lies on the disk.
   */
  readonly sha256: string
  readonly bytes: number
  readonly mime: string
  /** What the plug-in needs to go on after a crash. */
  readonly recovery: JsonRecord
}

interface StagingOptions {
  /** Of a folder beside the Library. */
  readonly staging: LibraryVault
  /**
   * Has to write into `staging`: the blobs that go through it are hashed and deleted there.
   */
  readonly writes: LibraryWrites
  readonly library: LibraryVault
}

const folderOf = (stagingId: string) => `tasks/${stagingId}`
const intentOf = (stagingId: string) => `${folderOf(stagingId)}/intent.json`
const manifestOf = (stagingId: string) => `${folderOf(stagingId)}/manifest.json`
const blobOf = (stagingId: string) => `${folderOf(stagingId)}/blob`
/**
 * Lies outside the task's folder, so that it is still there when that folder is gone.
 */
const tombstoneOf = (stagingId: string) => `released/${stagingId}.json`

const isAbsent = (error: unknown) => failureOf(error)?.errorCode === 'NOT_FOUND'
/**
 * For a `catch`: what is absent becomes undefined, and any other failure goes on. A file that
 * can't be read is thus not mistaken for one that was never written.
 */
const ignoreAbsent = (error: unknown): undefined => {
  if (!isAbsent(error)) throw error
}

/**
 * Keeps what tasks have made until the plug-in has a copy in its Library and says so. An intent is written before the
 * bytes, and a manifest after them: whatever a crash interrupts is either complete or begins anew.
 */
export function createStaging({ staging, writes, library }: StagingOptions) {
  const inTurn = createWorkQueue()
  const begun = new Map<string, { readonly streamId: string; readonly file: StagedFile }>()
  // Forgets uploads whose stream has ended by itself. Reading `begun` directly would let such an
  // upload block a new `begin` and keep its claim on the disk.
  const uploads = () => {
    for (const [id, { streamId }] of begun) if (!writes.isOpen(streamId)) begun.delete(id)
    return begun
  }

  // Undefined means that there is no such file. One that is there but can't be parsed throws, or
  // `begin` would write over it as if it were new.
  async function readRecord(place: string, label: string): Promise<JsonRecord | undefined> {
    const opened = await staging.openFile(place).catch(ignoreAbsent)
    if (!opened) return undefined
    const read = readOpenedFile({ opened, maxBytes: MAX_RECORD_BYTES }).finally(() => opened.handle.close())
    const record = parseJsonRecord((await read).buffer.toString('utf8'))
    if (!record) throw new LibraryError('LIBRARY_UNAVAILABLE', `staging ${label} 不可读`)
    return record
  }

  async function writeRecord(place: string, record: object): Promise<void> {
    await writes.writeBytes(place, Buffer.from(JSON.stringify(record)))
    // Its folder's own name, and that of the folder above.
    for (const folder of ['tasks', '']) await staging.fsyncDir(folder)
  }

  /** What is complete, also when the app has ended before that was noted. */
  async function findDurable(stagingId: string): Promise<StagedFile | undefined> {
    const manifest = await readRecord(manifestOf(stagingId), 'manifest')
    const record = manifest ?? (await readRecord(intentOf(stagingId), 'intent'))
    if (!record) return undefined
    const file = readStagedFile(record)
    // A record has to name the folder it lies in.
    if (file.stagingId !== stagingId) throw new LibraryError('LIBRARY_UNAVAILABLE', 'staging manifest 字段非法')
    const found = await staging.hashFile(blobOf(stagingId)).catch(ignoreAbsent)
    // With an intent alone, the upload never came to its end, and `begin` may start it again. With
    // a manifest, a missing blob is damage and throws below.
    if (!found && !manifest) return undefined
    if (found?.sha256 !== file.sha256 || found.bytes !== file.bytes) {
      throw new LibraryError('LIBRARY_UNAVAILABLE', 'staging 原件与 manifest 不一致')
    }
    // The blob is complete, and just the note of it is missing. That is so after a crash, but also
    // in each `commit`, which gets its manifest from here.
    if (!manifest) await writeRecord(manifestOf(stagingId), { ...file, version: 1, durable: true })
    return file
  }

  // The tombstone goes last. If a crash comes between the two steps, the next `begin` or `release`
  // finds it and ends the work; the other way round, the folder would count as a staged file
  // again.
  async function finishRelease(stagingId: string): Promise<void> {
    await staging.delete(folderOf(stagingId), { recursive: true }).catch(ignoreAbsent)
    await staging.delete(tombstoneOf(stagingId)).catch(ignoreAbsent)
  }

  // A file that is still being uploaded counts as not found. Each call hashes the whole blob, so
  // its cost grows with the size.
  async function requireDurable(stagingId: unknown): Promise<StagedFile> {
    const id = parseStagingId(stagingId)
    const file = uploads().has(id) ? undefined : await findDurable(id)
    if (!file) throw new LibraryError('NOT_FOUND', 'stagingId 无效')
    return file
  }

  return {
    begin: (request: JsonRecord) =>
      inTurn(async () => {
        const { taskId, sourceRevision } = request
        // As JSON, the pair keeps the border between its parts: "ab" with "c" and "a" with "bc"
        // would be the same text if simply joined, and two tasks would share one id.
        const key = JSON.stringify([taskId, sourceRevision])
        const stagingId = createHash('sha256').update(key).digest('hex').slice(0, 32)
        const file = readStagedFile({ ...request, recovery: request.recovery ?? {}, stagingId })
        if (uploads().has(stagingId)) throw new LibraryError('ALREADY_EXISTS', '该任务产物正在上传')
        // A release was interrupted. Its remains have to go before `findDurable` looks, or the
        // released file would pass for one that is still staged.
        if (await readRecord(tombstoneOf(stagingId), 'tombstone')) await finishRelease(stagingId)
        const known = await findDurable(stagingId)
        if (known) {
          // The same content is here already, so the caller need not send it again.
          if (known.sha256 === file.sha256 && known.bytes === file.bytes) return { stagingId, durable: true }
          throw new LibraryError('ALREADY_EXISTS', '已有 manifest 与当前任务身份冲突')
        }
        // Counts open uploads at their full promised size, however much has come. With 100 MB and
        // 200 MB open, a new file of 50 MB needs room for 350 MB.
        const unwritten = [...uploads().values()].reduce((sum, upload) => sum + upload.file.bytes, 0)
        staging.requireRoom(unwritten + file.bytes)
        await writeRecord(intentOf(stagingId), { ...file, version: 1, intent: true })
        uploads().set(stagingId, { ...(await writes.writeBegin(blobOf(stagingId))), file })
        return { stagingId, durable: false }
      }),

    // Not in the queue, so that pieces still flow while a `list` or a `commit` hashes large files.
    async chunk({ stagingId, content }: JsonRecord) {
      const upload = uploads().get(parseStagingId(stagingId))
      if (!upload) throw new LibraryError('STREAM_INVALID', '没有进行中的上传')
      return writes.writeChunk(upload.streamId, content)
    },

    commit: ({ stagingId }: JsonRecord) =>
      inTurn(async () => {
        const id = parseStagingId(stagingId)
        const upload = uploads().get(id)
        // A repeated `commit` gets the same answer as the first, as long as the file is staged.
        if (!upload) return { stagingId: (await requireDurable(id)).stagingId, durable: true }
        // Has to go before `requireDurable`, which refuses an id that is still among the uploads.
        uploads().delete(id)
        const { bytes } = await writes.writeCommit(upload.streamId, upload.file.sha256)
        if (bytes !== upload.file.bytes) {
          // It would be in the way of the right one.
          await staging.delete(folderOf(id), { recursive: true })
          throw new LibraryError('ACK_MISMATCH', '内容与 bytes 不一致')
        }
        const file = await requireDurable(id)
        return { stagingId: file.stagingId, durable: true }
      }),

    abort: ({ stagingId }: JsonRecord) =>
      inTurn(async () => {
        const id = parseStagingId(stagingId)
        const upload = uploads().get(id)
        if (!upload) {
          // Complete files leave through `release`, which first makes sure of the copy.
          if (await findDurable(id)) throw new LibraryError('STREAM_INVALID', '已提交的原件不能 abort')
          return { aborted: false }
        }
        uploads().delete(id)
        const answer = await writes.writeAbort(upload.streamId)
        await staging.delete(folderOf(id), { recursive: true }).catch(ignoreAbsent)
        return answer
      }),

    list: () =>
      inTurn(async () => {
        const files: StagedFile[] = []
        // The empty cursor asks for the first page. Where no `tasks` folder exists yet, `page` is
        // undefined and the loop ends with an empty list; `strict` makes an unreadable folder
        // throw instead.
        for (let cursor: string | null = ''; cursor !== null; ) {
          const page: LibraryPage | undefined = await staging
            .list('tasks', { strict: true, cursor })
            .catch(ignoreAbsent)
          for (const entry of page?.entries ?? []) {
            const id = entry.path.slice('tasks/'.length)
            if (uploads().has(id)) continue
            // One that is damaged hides no others. Its bytes stay for whoever looks.
            const file = await findDurable(id).catch(() => undefined)
            if (file) files.push(file)
          }
          cursor = page?.nextCursor ?? null
        }
        return { files }
      }),

    /** Makes the plug-in's own copy. */
    copy: ({ stagingId, path, ifNotExists }: JsonRecord) =>
      inTurn(async () => {
        library.checkPath(path)
        const { stagingId: id, bytes } = await requireDurable(stagingId)
        // Opened just to have the path checked and to learn `realPath`, which `copyFile` needs.
        const { handle, realPath } = await staging.openFile(blobOf(id))
        await handle.close()
        const { place, file } = await library.createTemporary()
        await file.close()
        try {
          // Comes after `createTemporary`, which opens the Library: the count that `requireRoom`
          // looks at is made then.
          library.requireRoom(bytes)
          await copyFile(realPath, place)
          // The bytes have to be on the disk before the file gets its name, or a power cut could
          // leave the name with half a file. Windows flushes only a handle that may write, hence
          // "r+".
          const copied = await open(place, 'r+')
          await copied.sync().finally(() => copied.close())
          return await library.publish(place, path, { ifNotExists: ifNotExists === true })
        } finally {
          await rm(place, { force: true })
        }
      }),

    /** Lets it go once the copy is what was staged. */
    release: ({ stagingId, path }: JsonRecord) =>
      inTurn(async () => {
        const id = parseStagingId(stagingId)
        // An earlier call has already compared the copy, so the file is not needed again. Once a
        // release has ended, the tombstone is gone too, and a further call gets NOT_FOUND.
        if (await readRecord(tombstoneOf(id), 'tombstone')) {
          await finishRelease(id)
          return { released: true }
        }
        const file = await requireDurable(id)
        // Any failure to read the copy counts as a mismatch, and the staged file stays.
        const copy = await library.hashFile(path).catch(() => undefined)
        if (copy?.sha256 !== file.sha256 || copy.bytes !== file.bytes) {
          throw new LibraryError('ACK_MISMATCH', 'Library 正本已变化,原件已保留')
        }
        // From here on the release can be ended after a crash, even if the plug-in has changed its
        // copy by then.
        await writes.writeBytes(
          tombstoneOf(id),
          Buffer.from(JSON.stringify({ version: 1, stagingId: id, released: true })),
        )
        await finishRelease(id)
        return { released: true }
      }),
  }
}

/**
 * The id becomes part of a path. 32 lowercase hex digits leave no room for a slash or a dot.
 */
function parseStagingId(id: unknown): string {
  if (typeof id === 'string' && /^[\da-f]{32}$/.test(id)) return id
  throw new LibraryError('PATH_INVALID', 'stagingId 无效')
}

/**
 * Checks requests and records from the disk alike. It builds a new object, so that `version`,
 * `durable` and other extra fields stay behind. An empty file is fine, an empty name is not.
 */
function readStagedFile(record: JsonRecord): StagedFile {
  const { stagingId, taskId, sourceRevision, sha256, bytes, mime, recovery } = record
  const isName = (value: unknown, max: number): value is string =>
    typeof value === 'string' && value.length > 0 && value.length <= max
  const isSound =
    isName(taskId, MAX_TASK_ID_CHARS) &&
    isName(sourceRevision, MAX_TASK_ID_CHARS) &&
    isName(mime, 255) &&
    typeof sha256 === 'string' &&
    /^[\da-f]{64}$/.test(sha256) &&
    Number.isSafeInteger(bytes) &&
    Number(bytes) >= 0
  if (!isSound) throw new LibraryError('INVALID_REQUEST', 'staging 字段非法')
  if (!isRecord(recovery)) throw new LibraryError('PATH_INVALID', 'recovery 必须是 JSON 对象')
  if (Buffer.byteLength(JSON.stringify(recovery)) > MAX_RECOVERY_BYTES) {
    throw new LibraryError('TOO_LARGE', `recovery 超上限(${MAX_RECOVERY_BYTES} 字节)`)
  }
  return {
    ...{ stagingId: parseStagingId(stagingId), taskId, sourceRevision, sha256 },
    bytes: Number(bytes),
    mime,
    recovery,
  }
}
