/*
 * Writes files into a vault so that each is published only once its bytes are complete and synced.
 * A small file goes in one call: decoded, written to a temporary file, then published. A large one
 * goes through a stream: begin opens the temporary file, chunks append to it and feed a running
 * hash, and commit checks the hash and publishes. The open streams share one map, and each has its
 * own queue, so chunks, commit, abort and idle expiry of one stream don't overlap. A stream leaves
 * the map when it is committed, aborted, disposed of, left idle too long or hit by a failed
 * append.
 */
import { createHash, randomUUID } from 'node:crypto'
import { type FileHandle, rm } from 'node:fs/promises'
import { createWorkQueue, type WorkQueue } from '@marnu/maker-shared/workQueue'
import { decodeContent } from '../givenFiles'
import { LibraryError } from './answers'
import { MAX_CHUNK_BYTES, MAX_CONTENT_BYTES, MAX_STREAMS, STREAM_IDLE_MS } from './limits'
import type { LibraryVault } from './vault'

/**
 * What a stream must remember between calls. The path and ifNotExists are fixed at the beginning
 * and used only at commit; hash and bytes grow together with what has been appended to the file.
 */
interface Stream {
  readonly path: string
  readonly ifNotExists: boolean
  readonly place: string
  readonly file: FileHandle
  readonly hash: ReturnType<typeof createHash>
  readonly inTurn: WorkQueue
  bytes: number
  idleTimer?: NodeJS.Timeout
}

export interface WrittenFile {
  readonly path: string
  readonly bytes: number
}

export type LibraryWrites = ReturnType<typeof createLibraryWrites>

/** Files on their way into a Library, whole or in pieces. Nobody sees one before it is complete. */
export function createLibraryWrites(vault: LibraryVault) {
  const streams = new Map<string, Stream>()

  async function writeBytes(given: unknown, bytes: Uint8Array, ifNotExists = false): Promise<WrittenFile> {
    vault.checkPath(given)
    await vault.openRoot()
    vault.requireRoom(bytes.length)
    const { place, file } = await vault.createTemporary()
    // The inner finally closes the handle before publish takes the temporary file. The outer catch
    // removes that file when writing, syncing or publishing fails, and force keeps an already
    // absent file from hiding the first error.
    try {
      try {
        await file.writeFile(bytes)
        await file.sync()
      } finally {
        await file.close()
      }
      return await vault.publish(place, given, { ifNotExists })
    } catch (error) {
      await rm(place, { force: true })
      throw error
    }
  }

  function find(streamId: unknown): Stream {
    const stream = typeof streamId === 'string' ? streams.get(streamId) : undefined
    if (!stream) throw new LibraryError('STREAM_INVALID', 'streamId 无效或已过期')
    return stream
  }

  // The entry is deleted before the first await, so a call that is still queued finds nothing when
  // its turn comes. Callers inside a queued job use this directly, as they hold the turn already.
  async function drop(id: string, stream: Stream): Promise<void> {
    streams.delete(id)
    clearTimeout(stream.idleTimer)
    await stream.file.close()
    await rm(stream.place, { force: true })
  }

  const expireLater = (id: string, stream: Stream) => {
    clearTimeout(stream.idleTimer)
    // Expiry waits its turn, so it doesn't close the file under a running append. By then a commit
    // or abort may have dropped the stream, hence the second look at the map.
    const end = () => void stream.inTurn(() => (streams.has(id) ? drop(id, stream) : undefined)).catch(() => {}) // swept later
    // Each new call replaces the former timer, so the idle time counts from the last stored chunk.
    // Without unref a resting stream would keep the process alive.
    stream.idleTimer = setTimeout(end, STREAM_IDLE_MS).unref()
  }

  return {
    writeBytes,
    /** Not one that has rested too long. */
    isOpen: (streamId: string): boolean => streams.has(streamId),

    write(given: unknown, content: unknown, encoding: unknown, ifNotExists = false): Promise<WrittenFile> {
      // This method isn't async: a bad path or undecodable content throws at once, while disk
      // errors arrive through the returned promise.
      vault.checkPath(given)
      const decoded = decodeContent(content, encoding, MAX_CONTENT_BYTES)
      if ('bytes' in decoded) return writeBytes(given, decoded.bytes, ifNotExists)
      switch (decoded.fault) {
        case 'too-large': {
          const message = `内容超限(上限 ${MAX_CONTENT_BYTES} 字节);大文件请走 writeBegin/Chunk/Commit 分块流`
          throw new LibraryError('TOO_LARGE', message)
        }
        case 'not-text':
          throw new LibraryError('PATH_INVALID', '需要 content(字符串)')
        case 'unknown-encoding':
          throw new LibraryError('PATH_INVALID', 'encoding 只支持 "utf8" / "base64"')
        default:
          throw new LibraryError('PATH_INVALID', 'content 不是合法 base64')
      }
    },

    async writeBegin(given: unknown, ifNotExists = false): Promise<{ readonly streamId: string }> {
      const path = vault.checkPath(given)
      if (streams.size >= MAX_STREAMS) throw new LibraryError('RATE_LIMITED', `同时最多 ${MAX_STREAMS} 个分块写入`)
      const streamId = randomUUID()
      const { place, file } = await vault.createTemporary()
      const stream: Stream = {
        ...{ path, ifNotExists, place, file, hash: createHash('sha256'), inTurn: createWorkQueue(), bytes: 0 },
      }
      streams.set(streamId, stream)
      expireLater(streamId, stream)
      return { streamId }
    },

    writeChunk(streamId: unknown, content: unknown): Promise<{ readonly bytes: number }> {
      const stream = find(streamId)
      const piece = decodeStrictBase64(content, MAX_CHUNK_BYTES)
      // The stream is looked up twice: first to refuse an unknown id before decoding, then again
      // in turn, because a job ahead in the queue may have dropped it. A refusal for want of room
      // comes before the append, so the stream stays open.
      return stream.inTurn(async () => {
        find(streamId)
        vault.requireRoom(piece.length)
        // Whole, or the stream can't go on: what comes next would follow a hole.
        await stream.file.appendFile(piece).catch(async (error) => {
          await drop(String(streamId), stream)
          throw error
        })
        // Hash and count follow only a successful append, so both describe exactly what the file
        // holds. The answer is the total so far: pieces of 100 and 50 bytes report 100, then 150.
        stream.hash.update(piece)
        stream.bytes += piece.length
        expireLater(String(streamId), stream)
        return { bytes: stream.bytes }
      })
    },

    /** Only when its content is what the writer says, where he says it. */
    writeCommit(streamId: unknown, sha256?: unknown): Promise<WrittenFile & { readonly sha256: string }> {
      const stream = find(streamId)
      return stream.inTurn(async () => {
        find(streamId)
        try {
          // A hash can be digested only once, so a commit ends the stream whatever its outcome:
          // the finally drops it, and after a mismatch the writer has to begin again. The
          // comparison is with lowercase hex; leaving sha256 undefined skips it.
          const hash = stream.hash.digest('hex')
          if (sha256 !== undefined && sha256 !== hash) throw new LibraryError('ACK_MISMATCH', '内容与 sha256 不一致')
          await stream.file.sync()
          const { path, ifNotExists, place } = stream
          return { ...(await vault.publish(place, path, { ifNotExists })), sha256: hash }
        } finally {
          await drop(String(streamId), stream)
        }
      })
    },

    async writeAbort(streamId: unknown): Promise<{ readonly aborted: boolean }> {
      const stream = streams.get(String(streamId))
      if (!stream) return { aborted: false }
      return stream.inTurn(async () => {
        // An unknown id is an answer here, not an error. A commit queued earlier may have finished
        // the stream, and then this reports false too.
        const isThere = streams.has(String(streamId))
        if (isThere) await drop(String(streamId), stream)
        return { aborted: isThere }
      })
    },

    dispose(): void {
      for (const [id, stream] of streams) drop(id, stream).catch(() => {}) // swept later
    },
  }
}

/** The bytes of one piece. A lenient reader would let a damaged one pass. */
export function decodeStrictBase64(content: unknown, maxBytes: number): Buffer {
  if (typeof content !== 'string') throw new LibraryError('PATH_INVALID', 'content 必须是 base64 字符串')
  const tooLarge = () => new LibraryError('TOO_LARGE', `单块超上限(${maxBytes} 字节)`)
  // Bounds the raw text before the replace runs over it, with allowance for line breaks. For
  // maxBytes 3 this admits 14 characters, the next check 12 without breaks; 12 can still decode to
  // 9 bytes, so the decoded length is checked last.
  if (content.length > 2 * maxBytes + 8) throw tooLarge()
  const text = content.replace(/[\r\n]/g, '')
  if (text.length > Math.floor((maxBytes * 4) / 3) + 8) throw tooLarge()
  const bytes = Buffer.from(text, 'base64')
  // What was skipped or cut would be missing here.
  if (bytes.toString('base64') !== text) throw new LibraryError('PATH_INVALID', 'content 不是合法 base64')
  if (bytes.length > maxBytes) throw tooLarge()
  return bytes
}
