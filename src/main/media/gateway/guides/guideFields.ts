import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { GUIDE_LIMITS } from '../limits'
import {
  type GuideMediaKind,
  MEDIA_ENCODINGS,
  MEDIA_KINDS,
  type MediaEntry,
  type MultipartFile,
  type ObjectPath,
  type Parsed,
} from './types'

/** A guide breaks its format. The message names the field. */
class GuideFault extends Error {}

export function refuse(message: string): never {
  throw new GuideFault(message)
}

/** The first fault is the answer. */
export function parsed<T>(parse: () => T): Parsed<T> {
  try {
    return { ok: true, value: parse() }
  } catch (error) {
    if (error instanceof GuideFault) return { ok: false, error: error.message }
    throw error
  }
}

/** A record that holds no other fields than these. */
export function readFields(
  value: unknown,
  label: string,
  fields: readonly string[],
  message = `${label} must be an object`,
): JsonRecord {
  if (!isRecord(value)) refuse(message)
  const unknown = Object.keys(value).find((name) => !fields.includes(name))
  if (unknown !== undefined) refuse(`${label}.${unknown.slice(0, 128)} is not a known field`)
  return value
}

export const readRecord = (value: unknown, label: string): JsonRecord =>
  isRecord(value) ? value : refuse(`${label} must be an object`)

export function readText(value: unknown, maxLength: number, message: string, pattern?: RegExp): string {
  const isFit = typeof value === 'string' && value.length <= maxLength && (!pattern || pattern.test(value))
  return isFit ? value : refuse(message)
}

export function readList<T>(value: unknown, max: number, message: string, read: (one: unknown, index: number) => T) {
  if (!Array.isArray(value) || !value.length || value.length > max) refuse(message)
  return value.map(read)
}

export const readObjectPath = (value: unknown, label: string): ObjectPath =>
  readList(value, 16, `${label} must be a non-empty array with at most 16 keys`, (key, index) =>
    readText(key, 128, `${label}[${index}] must be a bounded string`, /./s),
  )

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const UNSAFE_IN_PATH = /^\/\/|:\/\/|[\\\u0000-\u001f\u007f]/

/** A path on the gateway's own origin. */
export function readRelativePath(value: unknown, label: string, { isPoll = false } = {}): string {
  const message = `${label} must be a relative HTTP path`
  const path = readText(value, 2048, message, /^\//)
  if (UNSAFE_IN_PATH.test(path)) refuse(message)
  if (!isPoll && path.includes('{taskId}')) refuse(`${label} cannot contain {taskId}`)
  if (path.replaceAll('{taskId}', '').includes('{')) refuse(`${label} contains an unsupported template`)
  return path
}

/** What the app itself says about a request, and what would speak in somebody's name. */
const FORBIDDEN_HEADERS: ReadonlySet<string> = new Set([
  ...['authorization', 'proxy-authorization', 'x-api-key', 'api-key', 'cookie', 'set-cookie'],
  ...['host', 'origin', 'referer', 'forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-forwarded-proto', 'via'],
  ...['content-type', 'content-length', 'content-encoding', 'transfer-encoding', 'accept-encoding', 'range'],
  ...['connection', 'proxy-connection', 'keep-alive', 'upgrade', 'te', 'trailer', 'expect'],
])

export function readFixedHeaders(value: unknown, label: string): Readonly<Record<string, string>> | undefined {
  if (value === undefined) return undefined
  const message = `${label} must be an object with at most 16 fields`
  const headers = isRecord(value) ? Object.entries(value) : refuse(message)
  if (headers.length > 16) refuse(message)
  const checked = headers.map(([name, text]): [string, string] => {
    const isAllowed = /^[A-Za-z0-9-]{1,64}$/.test(name) && !FORBIDDEN_HEADERS.has(name.toLowerCase())
    if (!isAllowed) refuse(`${label}.${name.slice(0, 128)} is not an allowed fixed header`)
    return [name, readText(text, 1024, `${label}.${name} must be a bounded string`, /^[^\r\n]*$/)]
  })
  return Object.fromEntries(checked)
}

const readKind = (value: unknown, label: string): GuideMediaKind =>
  MEDIA_KINDS.find((kind) => kind === value) ?? refuse(`${label}.kind must be image, video or audio`)

export function readMultipart(value: unknown, label: string): readonly MultipartFile[] | undefined {
  if (value === undefined) return undefined
  const known = new Set<string>()
  return readList(value, 16, `${label} must be a non-empty array with at most 16 entries`, (one, index) => {
    const entry = `${label}[${index}]`
    const fields = readFields(one, entry, ['bodyField', 'formField', 'kind', 'maxItems'])
    const unsafe = `${entry}.bodyField must be a safe bounded string`
    const bodyField = readText(fields.bodyField, 128, unsafe, /^[\w.-]+$/)
    if (known.has(bodyField)) refuse(`${label} must not repeat bodyField`)
    known.add(bodyField)
    const unfit = `${entry}.formField must be a bounded string`
    const formField = readText(fields.formField, 128, unfit)
    if (!/^[\w.-]+$/.test(formField.replace(/[[\]]/g, ''))) refuse(unfit)
    const kind = readKind(fields.kind, entry)
    const { maxItems } = fields
    const isCount = Number.isInteger(maxItems) && Number(maxItems) >= 1 && Number(maxItems) <= 16
    if (!isCount) refuse(`${entry}.maxItems must be a whole number from 1 to 16`)
    return { bodyField, formField, kind, maxItems: Number(maxItems) }
  })
}

export const readMediaList = (value: unknown, label: string): readonly MediaEntry[] =>
  readList(value, 16, `${label} must be a non-empty array with at most 16 entries`, (one, index) => {
    const entry = `${label}[${index}]`
    const fields = readFields(one, entry, ['path', 'encoding', 'kind'])
    const encoding = MEDIA_ENCODINGS.find((known) => known === fields.encoding)
    return {
      path: readObjectPath(fields.path, `${entry}.path`),
      encoding: encoding ?? refuse(`${entry}.encoding must be url, base64 or data-url`),
      kind: readKind(fields.kind, entry),
    }
  })

export function readMaxBytes(value: unknown, label: string): number {
  const isFit = Number.isInteger(value) && Number(value) >= 1 && Number(value) <= GUIDE_LIMITS.requestBytes
  return isFit ? Number(value) : refuse(`${label} must be a whole number from 1 to ${GUIDE_LIMITS.requestBytes}`)
}
