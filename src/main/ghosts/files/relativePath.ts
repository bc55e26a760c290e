import { FS_PATH_MAX_SEGMENTS, GHOST_FS_PATH_MAX_CHARS, GHOST_FS_WRITE_MAX_BYTES } from './limits'

/** Hidden files, and all that leads elsewhere, begin with something else. Windows allows none of the signs left out. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there
const SEGMENT = /^[\p{L}\p{N}_][^\\/:*?"<>|\x00-\x1f]*$/u
const DEVICE = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³])(?:\.|$)/i

/** Null for a path that a plug-in may name; else what is wrong with it. */
export function validateFsRelPath(path: unknown): string | null {
  if (typeof path !== 'string' || !path) return 'path 必填(相对路径,如 "reports/result.json")'
  if (path.length > GHOST_FS_PATH_MAX_CHARS) return `path 超长(上限 ${GHOST_FS_PATH_MAX_CHARS} 字符)`
  const segments = path.split('/')
  if (!segments.every((segment) => SEGMENT.test(segment))) {
    return 'path 必须是安全相对路径:正斜杠分段、无 "."/".."、每段以字母/数字/下划线开头(写不了隐藏文件是刻意限制)'
  }
  if (segments.length > FS_PATH_MAX_SEGMENTS) return `path 层级过深(上限 ${FS_PATH_MAX_SEGMENTS} 段)`
  for (const segment of segments) {
    if (DEVICE.test(segment)) return `path 含 Windows 保留设备名段:${segment}`
    if (segment.endsWith('.')) return `path 段不允许以点结尾(Windows 会静默剥掉尾点):${segment}`
  }
  return null
}

export type DecodedContent = { readonly bytes: Buffer } | { readonly error: string }

/** Looks at the length before anything is decoded. */
export function decodeContent(content: unknown, encoding: unknown): DecodedContent {
  const max = GHOST_FS_WRITE_MAX_BYTES
  const tooLong = { error: `内容超限(上限 ${max} 字节);请拆分成多个文件` }
  if (typeof content !== 'string') return { error: 'write 需要 content(字符串)' }
  if (encoding !== undefined && encoding !== 'utf8' && encoding !== 'base64') {
    return { error: 'encoding 只支持 "utf8" / "base64"' }
  }
  const isBase64 = encoding === 'base64'
  if (content.length > (isBase64 ? (max * 4) / 3 + 8 : max)) return tooLong
  if (isBase64 && !/^[A-Za-z0-9+/=\r\n]*$/.test(content)) return { error: 'content 不是合法 base64' }
  const bytes = Buffer.from(content, isBase64 ? 'base64' : 'utf8')
  return bytes.length > max ? tooLong : { bytes }
}
