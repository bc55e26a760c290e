/*
 * Orders a picture over the user's ChatGPT connection and returns its bytes. The wish is turned
 * into JSON fields and sent to the path for edits if it has pictures, else to the one for new
 * images; the answer is read up to a size limit. A refusal goes through `httpError` instead, which
 * sorts out whether the login has ended.
 */
import { parseJson } from '@marnu/maker-shared/records'
import { readBoundedText } from '../../foundation/boundedText'
import { detectChatgptBridgeAuthInvalidationReason } from '../../providers'
import { codeOf, MediaFailure, parseResponse, shortWords, toldReason } from './answers'
import { ask, type Connection } from './connection'
import { IMAGE_LIMIT_MS, MAX_IMAGE_ANSWER_BYTES, MAX_STATUS_BYTES } from './limits'
import { bytesOf, dataUrlOf, imageFields } from './openaiImages'
import type { MediaWish } from './types'

/** A picture that the user's ChatGPT subscription pays for. */
export async function makeCodexImage(connection: Connection, model: string, wish: MediaWish): Promise<Buffer> {
  const fields = imageFields(model, wish)
  const images = wish.pictures.map((picture) => ({ image_url: dataUrlOf(picture) }))
  const path = images.length ? '/images/edits' : '/images/generations'
  const body = { ...fields, ...(images.length && { images }) }
  const response = await ask(connection, path, { body, limitMs: IMAGE_LIMIT_MS })
  // Has to come before `parseResponse`, which would turn every 401 into LOGIN_REFUSED.
  if (!response.ok) throw await httpError(response)
  const { data } = await parseResponse(response, { model, brand: connection.brand }, MAX_IMAGE_ANSWER_BYTES)
  return bytesOf(data[0], connection)
}

async function httpError(response: Response): Promise<MediaFailure> {
  const { status } = response
  const body = await readBoundedText(response, MAX_STATUS_BYTES).catch(() => '')
  const told = toldReason(parseJson(body)) ?? (shortWords(body) || '未知错误')
  const message = `Codex 图像请求失败(HTTP ${status}):${told}`
  // The body counts as well as the status: a 401 in which no reason is detected becomes REFUSED,
  // while a 504 without one goes through `codeOf` to OUTCOME_UNKNOWN.
  const endsLogin = detectChatgptBridgeAuthInvalidationReason(status, body) !== null
  // A refusal can also be about something else than the login.
  const code = endsLogin ? 'LOGIN_REFUSED' : status === 401 ? 'REFUSED' : codeOf(status)
  return new MediaFailure(message, { told, code })
}
