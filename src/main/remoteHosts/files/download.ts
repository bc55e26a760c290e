import { randomUUID } from 'node:crypto'
import fs, { constants } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Attributes, SFTPWrapper } from 'ssh2'
import type { TransferWatch } from '../../foundation/pageTransfers'
import { untilAborted } from '../../foundation/untilAborted'
import type { RemoteHost } from '../types'
import { askFiles, typeOf, withFiles } from './remoteFiles'

/** So much stays free on the disk. */
const FREE_DISK_BYTES = 64 * 1024 * 1024
const WRITE_AHEAD_BYTES = 8 * 1024 * 1024

/** Brings a file of a host here. It has its name once all of it is there, and what stood there goes only then. */
export async function downloadRemoteFile(
  host: RemoteHost,
  source: string,
  target: string,
  watch: TransferWatch,
): Promise<void> {
  const partial = `${target}.${randomUUID().slice(0, 8)}.part`
  try {
    await withFiles(host, (files) => receive(host, files, source, partial, watch))
    watch.signal.throwIfAborted()
    await rename(partial, target)
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
}

async function receive(
  host: RemoteHost,
  files: SFTPWrapper,
  source: string,
  partial: string,
  { signal, onProgress }: TransferWatch,
): Promise<void> {
  // A line that is silent answers nothing, and yet the user can end it.
  const look = () => untilAborted(lookAt(files, source), signal)
  const before = await look()
  const { size } = before
  const free = freeBytesOf(path.dirname(partial))
  if (free !== null && free < size + FREE_DISK_BYTES) throwIpcError('PRECONDITION_FAILED', 'the disk is full')
  onProgress(0, size)
  // One stream is as fast as the line, however long the way is.
  const content = await host.openCommand('bash -s')
  content.end(`exec cat -- ${bashWord(source)}\n`)
  let received = 0
  content.on('data', (bytes: Buffer) => {
    received += bytes.length
    onProgress(Math.min(received, size), size)
  })
  const file = fs.createWriteStream(partial, { flags: 'wx', mode: 0o666, highWaterMark: WRITE_AHEAD_BYTES })
  await pipeline(content, file, { signal })
  const after = await look()
  const isSame = received === size && after.size === size && after.mtime === before.mtime
  if (!isSame) throwIpcError('SOURCE_CHANGED', 'the file has changed, or its end is missing')
}

/** Fails for what its user may not read, or can't. */
async function lookAt(files: SFTPWrapper, source: string): Promise<Attributes> {
  const status = await askFiles<Attributes>((done) => files.stat(source, done))
  if (typeOf(status) !== constants.S_IFREG) throwIpcError('INVALID_PARAMS', 'this is no file')
  await askFiles<Buffer>((done) => files.open(source, 'r', done))
  return status
}

/** One word for bash, whatever stands in it: each byte by its number. */
const bashWord = (text: string) => `$'${Buffer.from(text).toString('hex').replace(/../g, '\\x$&')}'`
