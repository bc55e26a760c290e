/*
 * Orders films from xAI and later asks for them by the request id. Both calls read the answer
 * through `readAnswer`, which limits its size and yields a record whatever was sent. The kind of
 * error matters to the caller that polls: a `MediaFailure` ends the waiting, while a plain error
 * means asking again.
 */
import { isRecord, type JsonRecord, parseJson, textOf } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { codeOf, MediaFailure, shortWords, toldReason } from './answers'
import { ask, type Connection, download, isPassing, pathPart } from './connection'
import { MAX_FILM_BYTES, MAX_STATUS_BYTES, REQUEST_LIMIT_MS } from './limits'
import { dataUrlOf } from './openaiImages'
import type { MediaWish } from './types'
import { blocked } from './xaiImages'

const WORDS = {
  untrusted: 'xAI 视频任务返回了不可信的下载地址',
  noLocation: 'xAI 视频下载重定向缺少 Location',
  tooLong: (limit: number) => `xAI 视频下载超过大小上限(${limit} 字节)`,
}

/** Orders a film, and answers by which name the service knows it from then on. */
export async function submitXaiVideo(connection: Connection, model: string, wish: MediaWish): Promise<string> {
  const { prompt, durationSeconds, aspectRatio, resolution, pictures } = wish
  // Only the first picture is sent; `requireMakeable` refuses a wish with more than one for this
  // protocol.
  const [picture] = pictures
  const body = {
    model,
    prompt,
    ...(durationSeconds && { duration: durationSeconds }),
    ...(aspectRatio && { aspect_ratio: aspectRatio }),
    ...(resolution && { resolution: resolution.toLowerCase() }),
    ...(picture && { image: { url: dataUrlOf(picture) } }),
  }
  const response = await ask(connection, '/videos/generations', { body, limitMs: REQUEST_LIMIT_MS })
  const answer = await readAnswer(response)
  const id = textOf(answer.request_id)
  // A successful status without an id is a refusal too, since the film could never be asked for.
  if (response.ok && id) return id
  throw refusalOf(connection, response.status, answer)
}

/** The film, or null while it is being made. What isn't a `MediaFailure` says nothing of the film. */
export async function fetchXaiVideo(connection: Connection, id: string): Promise<Buffer | null> {
  const response = await ask(connection, `/videos/${pathPart(id)}`, { limitMs: REQUEST_LIMIT_MS })
  const { status: code } = response
  const answer = await readAnswer(response)
  // This must come before the check of `response.ok`, which would turn a passing trouble into a
  // final refusal and give up a film still being made.
  if (isPassing(code)) throw new Error(`the service can't say how the film goes (HTTP ${code})`)
  const { status, video } = answer
  if (!response.ok || status === 'failed' || status === 'expired') throw refusalOf(connection, code, answer)
  const { url, respect_moderation: isDecent } = isRecord(video) ? video : {}
  if (isDecent === false) throw blocked()
  if (typeof url === 'string' && url) return download(connection, url, MAX_FILM_BYTES, WORDS)
  // Finished without an address is final, because asking again would go on until the time limit.
  // Any other status without an address means that it is still being made.
  if (status === 'done') throw new MediaFailure('the service has made a film and names no file')
  return null
}

async function readAnswer(response: Response): Promise<JsonRecord> {
  const tooLong = () => new MediaFailure(`response exceeds ${MAX_STATUS_BYTES} byte limit`)
  const text = await readBoundedText(response, MAX_STATUS_BYTES, tooLong)
  const answer = parseJson(text)
  // An answer that is no JSON object, such as an HTML error page, is wrapped so that its first 200
  // characters can serve as the reason.
  return isRecord(answer) ? answer : { message: text.slice(0, 200) }
}

function refusalOf({ brand }: Connection, status: number, answer: JsonRecord): MediaFailure {
  // The service's own reason comes first, then the `status` field, then the HTTP code. An expired
  // film answered with HTTP 200 and no reason is thus told as `expired`, not as `HTTP 200`.
  const told = toldReason(answer) ?? shortWords(String(answer.status ?? `HTTP ${status}`))
  return new MediaFailure(`${brand} (HTTP ${status}): ${told}`, { told, code: codeOf(status) })
}
