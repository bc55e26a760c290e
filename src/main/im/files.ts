import { readFile, stat } from 'node:fs/promises'
import { readBoundedBytes } from '../foundation/boundedText'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import type { FileSendResult, ImAttachment, ImHost, ImInboundMessage, SentFile, StagedFile } from './types'

const DOWNLOAD_MS = 60_000

/** All at once: the user waits for the answer. What can't be had is named, with the reason. */
export async function stageFiles(sent: readonly SentFile[]) {
  const attachments: StagedFile[] = []
  const missing: NonNullable<ImInboundMessage['unavailable']>[number][] = []
  const results = await Promise.allSettled(sent.map(async ({ stage }) => stage()))
  for (const [index, result] of results.entries()) {
    if (result.status === 'fulfilled') attachments.push(result.value)
    else missing.push({ name: sent[index]?.name ?? '', reason: errorText(result.reason) })
  }
  return { attachments, missing }
}

/** No message came to hold them. */
export const discardFiles = (files: readonly StagedFile[]): Promise<unknown> =>
  Promise.allSettled(files.map((file) => file.discard()))

/** For a message that may not get where it is to be kept: without it they go, too. */
export async function orDiscard<T>(files: readonly StagedFile[], work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    await discardFiles(files)
    throw error
  }
}

/** As an input holds them: what the conversation shows, and what the agent gets. */
export function inputFilesOf(attachments: readonly ImAttachment[]) {
  const files = attachments.map(({ kind, absPath: path, name, mimeType, url }) => ({
    ...{ kind, path, name, mimeType },
    ...(url && { url }),
  }))
  return {
    attached: {
      images: files.flatMap(({ url, name, mimeType }) => (url ? [{ url, name, mimeType }] : [])),
      files: files.flatMap(({ url, path, name, mimeType }) => (url ? [] : [{ path, name, mimeType }])),
    },
    files,
  }
}

/** What stands for a file where only its name is told. */
export const fileLabelOf = ({ name, isPicture }: Pick<SentFile, 'name' | 'isPicture'>): string =>
  isPicture ? '[图片]' : `[文件: ${name}]`

/** From an address that the platform has given for it. */
export async function fetchSentFile(
  { network }: Pick<ImHost, 'network'>,
  url: string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Buffer> {
  if (!/^https:/.test(url)) throw new Error('it has no safe address')
  const limit = timeLimit(DOWNLOAD_MS)
  const response = await network.fetch(url, { signal: signal ? AbortSignal.any([signal, limit]) : limit })
  if (!response.ok) throw new Error(`the platform answers ${response.status}`)
  return readBoundedBytes(response, maxBytes, () => new Error('it is too large'))
}

interface OutgoingFile {
  readonly absPath: string
  readonly maxBytes: number
  readonly log: Pick<Logger, 'warn'>
  /** The platform has said so, whatever is known here. */
  readonly isTooLarge?: (error: unknown) => boolean
}

/** Sends all of a file. Never rejects: whoever waits for it hears why it did not go. */
export async function sendWholeFile(
  { absPath, maxBytes, log, isTooLarge }: OutgoingFile,
  send: (bytes: Buffer) => Promise<{ readonly messageId: string }>,
): Promise<FileSendResult> {
  const file = await readOutgoing(absPath, maxBytes)
  if (!file.ok) return file
  try {
    return { ok: true, messageId: (await send(file.bytes)).messageId }
  } catch (error) {
    log.warn('a file was not sent', { error: errorText(error) })
    return { ok: false, reason: isTooLarge?.(error) ? 'TOO_LARGE' : 'UPLOAD_FAIL' }
  }
}

/** All of a file that is to leave, or why the platform won't take it. */
export async function readOutgoing(
  absPath: string,
  maxBytes: number,
): Promise<{ readonly ok: true; readonly bytes: Buffer } | Extract<FileSendResult, { readonly ok: false }>> {
  const found = await stat(absPath).catch(() => undefined)
  if (!found?.isFile()) return { ok: false, reason: 'NOT_FOUND' }
  if (!found.size) return { ok: false, reason: 'EMPTY' }
  if (found.size > maxBytes) return { ok: false, reason: 'TOO_LARGE' }
  const bytes = await readFile(absPath).catch(() => undefined)
  return bytes ? { ok: true, bytes } : { ok: false, reason: 'NOT_FOUND' }
}
