import { readFile, stat } from 'node:fs/promises'
import { readBoundedBytes } from '../foundation/boundedText'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { FileSendResult, ImHost, ImInboundMessage, SentFile, StagedFile } from './types'

const DOWNLOAD_MS = 60_000

/** One after the other. What can't be had is named, with the reason. */
export async function stageFiles(sent: readonly SentFile[]) {
  const attachments: StagedFile[] = []
  const missing: NonNullable<ImInboundMessage['unavailable']>[number][] = []
  for (const { name, stage } of sent) {
    try {
      attachments.push(await stage())
    } catch (error) {
      missing.push({ name, reason: errorText(error) })
    }
  }
  return { attachments, missing }
}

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
