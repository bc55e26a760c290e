/*
 * Turns a JSON body into a form, field by field. Fields that the guide lists become files decoded
 * from base64 data URLs, and the others become text, with objects and lists written as JSON.
 */
import type { JsonRecord } from '@marnu/maker-shared/records'
import { MediaInvocationError } from '../failures'
import type { MultipartFile } from '../guides/types'
import { normalizeBase64Payload, parseDataUrl } from '../mediaText'

/** The body as a form, where the guide wants the media in it as files. */
export function formBodyOf(body: JsonRecord, files: readonly MultipartFile[]): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(body)) {
    const file = files.find(({ bodyField }) => bodyField === name)
    // A null here isn't left out like other nulls: it becomes a list of one and is refused.
    if (file) appendFiles(form, file, value)
    else if (value !== undefined && value !== null) {
      form.append(name, typeof value === 'object' ? JSON.stringify(value) : String(value))
    }
  }
  return form
}

function appendFiles(form: FormData, { bodyField, formField, kind, maxItems }: MultipartFile, value: unknown): void {
  const media = Array.isArray(value) ? value : [value]
  if (media.length > maxItems) {
    throw new MediaInvocationError('REQUEST_INVALID', `请求 body 的 ${bodyField} 最多 ${maxItems} 项`)
  }
  for (const [index, one] of media.entries()) {
    // Whatever isn't a data URL ends up without a payload, and fails the test below.
    const { mimeType = '', base64, payload = '' } = (typeof one === 'string' && parseDataUrl(one)) || {}
    const text = base64 ? normalizeBase64Payload(payload) : null
    if (!text || !mimeType.startsWith(`${kind}/`)) {
      throw new MediaInvocationError('MEDIA_INPUT_INVALID', `请求 body 的 ${bodyField} 必须是 Marnu 本地媒体引用`)
    }
    // Counts from 1 and keeps word characters of the subtype: the first "image/svg+xml" is named
    // "image-1.svgxml".
    const name = `${kind}-${index + 1}.${mimeType.slice(kind.length + 1).replace(/[^\w]/g, '')}`
    form.append(formField, new Blob([Buffer.from(text, 'base64')], { type: mimeType }), name)
  }
}
