/*
 * Turns a stored message into the one its session gets, by loading the files it refers to.
 * `fetchFiles` describes each file with a `stage` callback and leaves it to `receiveParts` to
 * combine the results. Behind each callback, `download` fetches the bytes, a voice is decoded, and
 * the host stages the result. One time limit covers the message's own files and those of the
 * message it replies to.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { errorText } from '../../../foundation/errorCode'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import { sniffMediaMime } from '../../../media'
import type { StagedMessage } from '../../bot'
import { receiveParts } from '../../messageParts'
import type { ImHost, SentFile, StagedFile } from '../../types'
import { WechatIlinkError } from '../ilink/ilinkError'
import { downloadWechatMedia } from '../ilink/media'
import type { InboundMedia } from '../ilink/messages'
import type { StoredMessage } from './taskPayload'

/** For all files of a message. What comes after it waits for them. */
const FILES_MS = 30_000
/**
 * Pauses before the second and the third attempt, so a file is tried three times at most.
 */
const DOWNLOAD_WAITS_MS = [500, 2000]

export interface ReceivedFilesDeps {
  readonly fetch: typeof globalThis.fetch
  readonly files: ImHost['files']
  /** Makes a sound file of a voice message that the service has not understood. */
  readonly decodeVoice: (clip: Uint8Array) => Promise<Uint8Array>
  readonly log: Pick<Logger, 'warn'>
  readonly limitMs?: number
}

/** The message as its session gets it. A file that can't be had is named to the agent, and its message arrives all the same. */
export async function fetchFiles(
  deps: ReceivedFilesDeps,
  { media = [], quotedMedia = [], isOrder: _, ...message }: StoredMessage,
  signal: AbortSignal,
): Promise<StagedMessage> {
  // Made once per message, not per file: the limit runs from here for all downloads together, and
  // the caller's abort ends them as well.
  const limited = AbortSignal.any([signal, timeLimit(deps.limitMs ?? FILES_MS)])
  const sentFileOf = (one: InboundMedia): SentFile => ({
    ...{ name: one.fileName?.slice(0, 200) ?? LABELS[one.kind], isPicture: one.kind === 'image' },
    stage: () => stage(deps, one, limited),
  })
  const answered = message.replyTo && { ...message.replyTo, files: quotedMedia.map(sentFileOf) }
  // The result of `receiveParts` is spread last, so its fields replace those of the same name in
  // the message. `isOrder` was taken out above and does not reach the session.
  return { ...message, ...(await receiveParts({ files: media.map(sentFileOf), answered, isGroup: false })) }
}

const LABELS = { image: '图片', video: '视频', file: '文件', voice: '语音' } as const
/**
 * Names for staging when the sender gave none. A voice is called `.wav` because it is decoded
 * before it is staged.
 */
const NAMES = { image: 'picture', video: 'video.mp4', file: 'file', voice: 'voice.wav' } as const

async function stage(
  { fetch, files, decodeVoice, log }: ReceivedFilesDeps,
  media: InboundMedia,
  signal: AbortSignal,
): Promise<StagedFile> {
  const { kind, fileName: givenName } = media
  try {
    const loaded = await download(fetch, media, signal)
    const buffer = kind === 'voice' ? await decodeVoice(loaded) : loaded
    // The type is read from the bytes, not from the name, and is left out when they are not
    // recognised.
    const mimeType = sniffMediaMime(buffer)
    const fileName = (givenName ?? NAMES[kind]).slice(0, 1024)
    // The `await` is needed here: without it a failed staging would skip the `catch` below.
    return await files.stage({ fileName, buffer, ...(mimeType && { mimeType }) })
  } catch (error) {
    log.warn('a file that came with a WeChat message was not taken', { kind, error: errorText(error) })
    // This text becomes the `reason` under which the file is listed as unavailable; the real error
    // stays in the log and in `cause`.
    throw new Error('下载失败', { cause: error })
  }
}

async function download(fetch: typeof globalThis.fetch, media: InboundMedia, signal: AbortSignal): Promise<Buffer> {
  for (const waitMs of DOWNLOAD_WAITS_MS) {
    try {
      return await downloadWechatMedia(media, fetch, signal)
    } catch (error) {
      // Another try can't help after an abort or an error marked as not retryable. Everything
      // else, such as a lost connection, is tried again.
      if (signal.aborted || (error instanceof WechatIlinkError && !error.retryable)) throw error
    }
    await wait(waitMs, undefined, { signal })
  }
  // The last attempt stands outside the loop, so its error goes to the caller.
  return downloadWechatMedia(media, fetch, signal)
}
