/*
 * Reads one file into memory for sending and refuses what cannot be sent, with a code on each
 * error it makes itself. Type, size and content are taken from the same open handle, so a path
 * that changes meanwhile cannot mix two files.
 */
import { constants } from 'node:fs'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { sniffMediaMime } from '../../media'
import { WECHAT_MEDIA_MAX_BYTES } from './ilink/media'
import type { OutboundFile } from './tasks/delivery'

/**
 * The end of the name is kept, and with it the extension.
 */
const MAX_NAME_CHARS = 200

/** What is sent of a file: all of it, as it is at this moment. */
export async function readOutboundWechatFile(absPath: string, name = path.basename(absPath)): Promise<OutboundFile> {
  if (!path.isAbsolute(absPath)) throw failure('ENOENT', 'WeChat outbound path must be absolute.')
  // Nobody may ever write into a pipe.
  const handle = await open(absPath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const status = await handle.stat()
    if (!status.isFile()) throw failure('ENOENT', 'WeChat outbound path is not a regular file.')
    if (!status.size) throw failure('WECHAT_FILE_EMPTY', 'WeChat outbound file is empty.')
    if (status.size > WECHAT_MEDIA_MAX_BYTES)
      throw failure('WECHAT_FILE_TOO_LARGE', 'WeChat outbound file exceeds 5 MB.')
    // One byte more than expected: for a file of 100 bytes, reading 101 shows that it has grown
    // and 99 that it has shrunk.
    const bytes = Buffer.alloc(status.size + 1)
    const { bytesRead } = await handle.read(bytes, 0, bytes.length, 0)
    if (bytesRead !== status.size) throw failure('WECHAT_OUTBOUND_FILE_CHANGED', 'WeChat outbound file has changed.')
    const read = bytes.subarray(0, bytesRead)
    // Judged by the content, not by the name; what is not recognised goes out as a plain file.
    const [kind] = (sniffMediaMime(read) ?? '').split('/')
    return {
      bytes: read,
      fileName: name.replace(/[\p{Cc}\p{Cf}\\/]/gu, '_').slice(-MAX_NAME_CHARS),
      kind: kind === 'image' || kind === 'video' ? kind : 'file',
    }
  } finally {
    await handle.close()
  }
}

const failure = (code: string, message: string) => Object.assign(new Error(message), { code })
