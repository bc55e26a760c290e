import { isDeviceName } from '@marnu/host-files/deviceNames'

// What plug-ins name and write. Each store says in its own words what is wrong.

export interface PathRules {
  readonly maxChars: number
  readonly maxSegments: number
  /** A good path, for who has given none. */
  readonly example: string
  /** Why nobody can name hidden files there. */
  readonly whyNotHidden: string
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there
const SAFE_SEGMENT = /^[\p{L}\p{N}_](?:[^\x00-\x1f\x7f\\/:*?"<>|]*[^\x00-\x20\x7f\\/:*?"<>|])?$/u

/** Null for a path that every computer keeps below the folder for which it is meant. */
export function findPathFault(path: unknown, rules: PathRules): string | null {
  const { maxChars, maxSegments, example, whyNotHidden } = rules
  if (typeof path !== 'string' || !path) return `path 必填(相对路径,如 "${example}")`
  if (path.length > maxChars) return `path 超长(上限 ${maxChars} 字符)`
  const segments = path.split('/')
  if (!segments.every((segment) => SAFE_SEGMENT.test(segment))) {
    return `path 必须是安全相对路径:正斜杠分段、无 "."/".."、每段以字母/数字/下划线开头(${whyNotHidden})`
  }
  if (segments.length > maxSegments) return `path 层级过深(上限 ${maxSegments} 段)`
  for (const segment of segments) {
    if (isDeviceName(segment)) return `path 含 Windows 保留设备名段:${segment}`
    if (segment.endsWith('.')) return `path 段不允许以点结尾(Windows 会静默剥掉尾点):${segment}`
  }
  return null
}

export type DecodedContent =
  { readonly bytes: Buffer } | { readonly fault: 'not-text' | 'unknown-encoding' | 'bad-base64' | 'too-large' }

/** The bytes of a file that came within a message. */
export function decodeContent(content: unknown, encoding: unknown, maxBytes: number): DecodedContent {
  if (typeof content !== 'string') return { fault: 'not-text' }
  if (![undefined, 'utf8', 'base64'].includes(encoding as undefined)) return { fault: 'unknown-encoding' }
  const isBase64 = encoding === 'base64'
  // Before it takes memory a second time.
  if (content.length > (isBase64 ? (maxBytes * 4) / 3 + 8 : maxBytes)) return { fault: 'too-large' }
  if (isBase64 && !/^[A-Za-z0-9+/=\r\n]*$/.test(content)) return { fault: 'bad-base64' }
  const bytes = Buffer.from(content, isBase64 ? 'base64' : 'utf8')
  return bytes.length > maxBytes ? { fault: 'too-large' } : { bytes }
}
