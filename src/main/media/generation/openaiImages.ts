/*
 * Turns a wish into one request of the OpenAI image protocol, and the answer into bytes. The text
 * fields are built first and go out as they are, or inside a multipart form once there are
 * reference pictures. Only the first entry of the answer is used, whether it carries base64 or an
 * address to download from.
 */
import { type ImageEntry, MediaFailure, parseResponse } from './answers'
import { ask, type Connection, download } from './connection'
import { aspectSize, validateSize } from './imageSizes'
import { IMAGE_LIMIT_MS, MAX_IMAGE_ANSWER_BYTES, MAX_IMAGE_BYTES } from './limits'
import type { MediaWish, ReferencePicture } from './types'

/** A picture of OpenAI's API, or of another service that speaks its protocol. */
export async function makeOpenAiImage(connection: Connection, model: string, wish: MediaWish): Promise<Buffer> {
  const fields = imageFields(model, wish)
  const { pictures } = wish
  const response = pictures.length
    ? await ask(connection, '/images/edits', { body: editForm(fields, pictures), limitMs: IMAGE_LIMIT_MS })
    : await ask(connection, '/images/generations', { body: fields, limitMs: IMAGE_LIMIT_MS })
  const { data } = await parseResponse(response, { model, brand: connection.brand }, MAX_IMAGE_ANSWER_BYTES)
  return bytesOf(data[0], connection)
}

/** What the service is told beside the pictures. */
export function imageFields(model: string, { prompt, size, aspectRatio, quality }: MediaWish) {
  // An explicit size wins over the aspect ratio. `requireMakeable` calls this function too and
  // drops its result, so a size that throws here is also refused there.
  const wanted = size ? validateSize(model, size) : aspectRatio && aspectSize(model, aspectRatio)
  return {
    model,
    prompt,
    ...(wanted && { size: wanted }),
    ...(quality && { quality }),
    // The newer models know no other form, and refuse to be asked for it.
    ...(/dall-e/.test(model) && { response_format: 'b64_json' }),
  }
}

function editForm(fields: Readonly<Record<string, string>>, pictures: readonly ReferencePicture[]): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  for (const [index, { bytes, mimeType }] of pictures.entries()) {
    // The file ending is cut from the MIME type, which must therefore begin with `image/`: a
    // second picture of type `image/png` becomes `picture-2.png`.
    const name = `picture-${index + 1}.${mimeType.slice('image/'.length)}`
    form.append('image[]', new Blob([new Uint8Array(bytes)], { type: mimeType }), name)
  }
  return form
}

const WORDS = {
  untrusted: '图像通道返回了不可信的图片地址',
  noLocation: '图片下载重定向缺少 Location',
  tooLong: (limit: number) => `图片下载超过大小上限(${limit} 字节)`,
}

export async function bytesOf({ b64_json: text, url }: ImageEntry, connection: Connection, words = WORDS) {
  // An empty string counts as missing, so the address still gets its turn.
  if (typeof text === 'string' && text) return Buffer.from(text, 'base64')
  if (typeof url === 'string' && url) return download(connection, url, MAX_IMAGE_BYTES, words)
  throw new MediaFailure('图片通道返回为空')
}

export const dataUrlOf = ({ bytes, mimeType }: ReferencePicture): string =>
  `data:${mimeType};base64,${bytes.toString('base64')}`
