import path from 'node:path'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { errorCode } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { WechatIlinkError } from '../ilink/ilinkError'
import type { WechatIlinkTransport } from '../ilink/transport'
import { MAX_FILES, type ReplyFile } from './replyChunks'
import type { DueChunk, WechatTaskStore } from './taskStore'

/** A text or a file that was refused so often is left out, for the rest to arrive. */
const MAX_TRIES = 3

export interface OutboundFile {
  readonly bytes: Uint8Array
  readonly fileName: string
  readonly kind: 'image' | 'video' | 'file'
}

export interface DeliveryDeps {
  readonly store: Pick<WechatTaskStore, 'listDueOutbox' | 'markSent' | 'markSendFailed'>
  readonly transport: Pick<WechatIlinkTransport, 'sendMessage' | 'uploadMedia' | 'sendMedia'>
  readonly readFile: (absPath: string, name?: string) => Promise<OutboundFile>
  /** Nobody needs the copy of a file any more that was sent. */
  readonly deleteFile: (absPath: string) => Promise<unknown>
  /** Stands in for a file that can't be sent. */
  readonly describeMissing: (fileName: string) => string
  readonly onSent?: (clientId: string) => void
  /** Stands in for a text that the service refuses. */
  readonly refusedText: string
  readonly log: Pick<Logger, 'warn'>
  readonly now?: () => number
}

/**
 * Sends what is due, in order, and answers how much of it arrived. After a failure the rest of the person's messages waits.
 * It fails when the login has expired or `signal` ends the connection: all that is not sent then stays due.
 */
export async function deliverDueChunks(deps: DeliveryDeps, bindingEpoch: string, signal: AbortSignal): Promise<number> {
  const { store, log, now = Date.now } = deps
  const waiting = new Set<string>()
  let sent = 0
  for (const chunk of await store.listDueOutbox(bindingEpoch, now())) {
    if (waiting.has(chunk.peerId)) continue
    signal.throwIfAborted()
    let isThere = false
    try {
      isThere = await sendChunk(deps, chunk, signal)
    } catch (error) {
      signal.throwIfAborted()
      const isAnswer = error instanceof WechatIlinkError
      if (isAnswer && error.code === 'LOGIN_EXPIRED') throw error
      const code = codeOf(error)
      log.warn('a part of an answer was not sent to WeChat', { task: chunk.taskId.slice(-8), code })
      waiting.add(chunk.peerId)
      await store.markSendFailed(chunk, now(), { errorCode: code, isRefused: isAnswer || isFileError(error) })
      continue
    }
    // A question of which nothing but a note got there was not asked. An answer can come before the database has written.
    if (isThere) deps.onSent?.(chunk.clientId)
    await store.markSent(chunk)
    // One that stays is swept with all that was staged long ago.
    await Promise.allSettled(parseOutboxMedia(chunk.mediaJson).map(({ absPath }) => deps.deleteFile(absPath)))
    sent++
  }
  return sent
}

/** Whether its text is there, and not only a note in its place. */
async function sendChunk(deps: DeliveryDeps, chunk: DueChunk, signal: AbortSignal): Promise<boolean> {
  const { peerId, contextToken } = chunk
  const isThere = !chunk.text || (await sendText(deps, chunk, signal))
  for (const media of parseOutboxMedia(chunk.mediaJson)) {
    signal.throwIfAborted()
    const to = { peerId, contextToken, clientId: media.clientId }
    try {
      await sendFile(deps, to, media, signal)
    } catch (error) {
      signal.throwIfAborted()
      if (chunk.attempts < MAX_TRIES && mayStillArrive(error, chunk.attempts)) throw error
      const fileName = media.name ?? path.basename(media.absPath)
      deps.log.warn('a file of an answer can not be sent to WeChat', { code: codeOf(error) })
      await deps.transport.sendMessage({ ...to, text: deps.describeMissing(fileName) }, signal)
    }
  }
  return isThere
}

async function sendText(
  { transport, log, refusedText }: DeliveryDeps,
  { peerId, contextToken, clientId, text, attempts }: DueChunk,
  signal: AbortSignal,
): Promise<boolean> {
  const to = { peerId, contextToken }
  try {
    await transport.sendMessage({ ...to, clientId, text }, signal)
    return true
  } catch (error) {
    signal.throwIfAborted()
    if (mayStillArrive(error, attempts)) throw error
    log.warn('WeChat refuses a text of an answer', { code: codeOf(error) })
    // When this is refused, too, the service takes nothing at all: then everything waits until the person writes again.
    await transport.sendMessage({ ...to, clientId: `${clientId}-2`, text: refusedText }, signal)
    return false
  }
}

async function sendFile(
  { transport, readFile }: DeliveryDeps,
  to: { readonly peerId: string; readonly contextToken: string; readonly clientId: string },
  { absPath, name }: OutboxMedia,
  signal: AbortSignal,
): Promise<void> {
  const file = await readFile(absPath, name)
  const uploaded = await transport.uploadMedia({ ...file, peerId: to.peerId }, signal)
  signal.throwIfAborted()
  await transport.sendMedia({ ...to, uploaded }, signal)
}

/** What has no answer from the service is a fault of the connection, but for a file that can't be read. */
function mayStillArrive(error: unknown, attempts: number): boolean {
  if (error instanceof WechatIlinkError) {
    return error.code === 'LOGIN_EXPIRED' || (error.retryable && attempts < MAX_TRIES)
  }
  return !isFileError(error)
}

const isFileError = (error: unknown): boolean =>
  /^(?:WECHAT_|E(?:NOENT|ACCES|PERM|ISDIR)$)/.test(errorCode(error) ?? '')

const codeOf = (error: unknown): string => {
  const code = errorCode(error) ?? errorCode((error as Error).cause) ?? ''
  return /^\w{1,64}$/.test(code) ? code : 'SEND_FAILED'
}

interface OutboxMedia extends ReplyFile {
  readonly clientId: string
}

export function parseOutboxMedia(text: string): readonly OutboxMedia[] {
  const list = parseJson(text)
  const items = Array.isArray(list) && list.length <= MAX_FILES ? list : [null]
  return items.map((item) => {
    const { absPath, clientId, name } = isRecord(item) ? item : {}
    if (typeof absPath === 'string' && path.isAbsolute(absPath) && typeof clientId === 'string' && clientId) {
      return { absPath, clientId, ...(typeof name === 'string' && name && { name }) }
    }
    throw Object.assign(new Error('The files of a stored answer are not understood.'), {
      code: 'WECHAT_OUTBOX_MEDIA_INVALID',
    })
  })
}
