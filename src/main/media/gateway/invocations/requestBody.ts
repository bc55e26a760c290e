/*
 * Makes the body that is sent from the one a caller wrote. It walks the value and builds a copy in
 * which addresses of local media are replaced by data URLs, then writes the model id where the
 * guide wants it, and measures the result last. One set of counters goes through the whole walk,
 * so the limits on values, files and bytes hold for the body as a whole and not per branch.
 */
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import type { MediaFiles } from '../../mediaStore'
import { MediaInvocationError } from '../failures'
import type { ObjectPath, PreparedMediaInvocationGuide } from '../guides/types'
import { MAX_LOCAL_MEDIA_INPUT_BYTES, MAX_LOCAL_MEDIA_INPUT_TOTAL_BYTES, MAX_LOCAL_MEDIA_INPUTS } from '../limits'

type Files = Pick<MediaFiles, 'pathOf'>

/** They would reach what all objects share. */
const FORBIDDEN_PATH_SEGMENTS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor'])

const MAX_DEPTH = 24
const MAX_VALUES = 10_000

interface Counters {
  values: number
  inputs: number
  bytes: number
}

/** What is sent: local media stand in it as they are, and the model is the one that the guide was made for. */
export async function prepareRequestBody(
  body: unknown,
  { modelId, request }: Pick<PreparedMediaInvocationGuide, 'modelId' | 'request'>,
  files: Files,
): Promise<JsonRecord> {
  const expanded = await expandLocalMediaRefs(body, { values: 0, inputs: 0, bytes: 0 }, 0, files)
  if (!isRecord(expanded)) throw new MediaInvocationError('REQUEST_INVALID', '请求 body 必须是 JSON 对象')
  // Comes after the walk, so it overrides a model that the caller wrote, and changes the copy
  // rather than the caller's object.
  setObjectPath(expanded as Record<string, unknown>, request.bodyModelPath, modelId)
  // Measured with the media inside. Base64 takes four characters for three bytes, so 300 bytes of
  // picture count as 400 here.
  if (Buffer.byteLength(JSON.stringify(expanded)) <= request.maxRequestBytes) return expanded
  throw new MediaInvocationError('REQUEST_TOO_LARGE', `请求 body 超过 ${request.maxRequestBytes} 字节限制`)
}

function setObjectPath(target: Record<string, unknown>, path: ObjectPath, value: unknown): void {
  // Everything is checked before the first write, so a bad path leaves the body untouched.
  if (!path.length || path.some((key) => !key || key === '*' || FORBIDDEN_PATH_SEGMENTS.has(key))) {
    throw new MediaInvocationError('GUIDE_INVALID', '调用说明包含不安全的注入路径')
  }
  let place = target
  for (const key of path.slice(0, -1)) {
    // Anything but an object of the body's own is replaced: for the path input, model, the body
    // {"input": ["x"]} becomes {"input": {"model": "m"}}.
    const next = Object.hasOwn(place, key) && isRecord(place[key]) ? place[key] : {}
    place[key] = next
    place = next as Record<string, unknown>
  }
  place[path.at(-1) ?? ''] = value
}

async function expandLocalMediaRefs(value: unknown, counters: Counters, depth: number, files: Files): Promise<unknown> {
  // Lists and objects count as well as what they hold: {"a": [1, 2]} makes four values.
  counters.values++
  if (depth > MAX_DEPTH || counters.values > MAX_VALUES) {
    throw new MediaInvocationError('REQUEST_INVALID', '请求 body 嵌套过深或字段过多')
  }
  if (typeof value === 'string') return (await localMediaDataUrl(value, counters, files)) ?? value
  if (Array.isArray(value)) {
    const entries: unknown[] = []
    // One after the other on purpose of the limits: when a file exceeds them, the walk stops
    // before the next one is read.
    for (const entry of value) entries.push(await expandLocalMediaRefs(entry, counters, depth + 1, files))
    return entries
  }
  if (!isRecord(value)) return value
  const members: [string, unknown][] = []
  for (const [key, member] of Object.entries(value)) {
    // Refused rather than dropped, so the caller learns that the body wouldn't be sent as written.
    if (FORBIDDEN_PATH_SEGMENTS.has(key)) {
      throw new MediaInvocationError('REQUEST_INVALID', `请求 body 包含非法字段 ${key}`)
    }
    members.push([key, await expandLocalMediaRefs(member, counters, depth + 1, files)])
  }
  return Object.fromEntries(members)
}

const invalid = (message: string) => new MediaInvocationError('MEDIA_INPUT_INVALID', message)

/** Undefined for a text that names no medium of the app. */
async function localMediaDataUrl(text: string, counters: Counters, files: Files): Promise<string | undefined> {
  // The text must begin with the address; one that merely mentions it is sent unchanged.
  if (!text.startsWith('marnu-media://')) return undefined
  const unfit = () => invalid(`本地参考媒体必须是 ${MAX_LOCAL_MEDIA_INPUT_BYTES} 字节以内的受支持文件`)
  const blob = parseBlobUrl(text)
  const mimeType = blob && MEDIA_TYPES[blob.ext]
  if (!mimeType || !/^(?:image|video|audio)\//.test(mimeType)) throw unfit()
  // A failed read gives null, so a missing file and one over the limit end in the same error.
  const bytes = await readBoundedFileFollowLinks(files.pathOf(blob), MAX_LOCAL_MEDIA_INPUT_BYTES).catch(() => null)
  if (!bytes) throw unfit()
  // Counted per mention: the same file named twice is two inputs, and its bytes count twice.
  counters.inputs++
  counters.bytes += bytes.length
  if (counters.inputs > MAX_LOCAL_MEDIA_INPUTS || counters.bytes > MAX_LOCAL_MEDIA_INPUT_TOTAL_BYTES) {
    throw invalid('本地参考媒体数量或总大小超过限制')
  }
  return `data:${mimeType};base64,${bytes.toString('base64')}`
}
