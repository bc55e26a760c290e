/*
 * Makes one picture through xAI's image endpoints, sending reference pictures as data URLs inside
 * the JSON fields. The moderation flag is checked before the shared `bytesOf` decodes or downloads
 * the result.
 */
import { MediaFailure, parseResponse } from './answers'
import { ask, type Connection } from './connection'
import { IMAGE_LIMIT_MS, MAX_IMAGE_ANSWER_BYTES } from './limits'
import { bytesOf, dataUrlOf } from './openaiImages'
import type { MediaWish } from './types'

const WORDS = {
  untrusted: 'xAI 图像通道返回了不可信的图片地址',
  noLocation: 'xAI 图片下载重定向缺少 Location',
  tooLong: (limit: number) => `xAI 图片下载超过大小上限(${limit} 字节)`,
}

export async function makeXaiImage(connection: Connection, model: string, wish: MediaWish): Promise<Buffer> {
  const { prompt, aspectRatio, resolution, pictures } = wish
  // With no picture `image` is undefined and the request goes to `/images/generations`. One
  // picture is sent as `image`; three are sent together as `images`, the first included.
  const [image, ...others] = pictures.map((picture) => ({ url: dataUrlOf(picture) }))
  const body = {
    model,
    prompt,
    n: 1,
    response_format: 'b64_json',
    ...(aspectRatio && { aspect_ratio: aspectRatio }),
    ...(resolution && { resolution: resolution.toLowerCase() }),
    ...(image && (others.length ? { images: [image, ...others] } : { image })),
  }
  const path = image ? '/images/edits' : '/images/generations'
  const response = await ask(connection, path, { body, limitMs: IMAGE_LIMIT_MS })
  const { data } = await parseResponse(response, { model, brand: connection.brand }, MAX_IMAGE_ANSWER_BYTES)
  // Only an explicit `false` blocks; an answer without the flag goes on.
  if (data[0].respect_moderation === false) throw blocked()
  return bytesOf(data[0], connection, WORDS)
}

/** The service has made something, and keeps it to itself. It says no more about it. */
export const blocked = (): MediaFailure =>
  new MediaFailure('xAI has blocked the result by its moderation. Change the prompt before you try again.', {
    told: 'respect_moderation: false',
  })
