/*
 * Binds the general checks for paths and content to the limits of plug-in files, and turns the
 * faults of decoding into messages that a plug-in can be shown.
 */
import { type DecodedContent as Decoded, decodeContent as decode, findPathFault } from '../givenFiles'
import { FS_PATH_MAX_SEGMENTS, GHOST_FS_PATH_MAX_CHARS, GHOST_FS_WRITE_MAX_BYTES } from './limits'

const RULES = {
  ...{ maxChars: GHOST_FS_PATH_MAX_CHARS, maxSegments: FS_PATH_MAX_SEGMENTS, example: 'reports/result.json' },
  whyNotHidden: '写不了隐藏文件是刻意限制',
}
/**
 * Keyed by the fault type itself, so a new kind of fault in the decoder won't compile until it has
 * a message here.
 */
const FAULTS: Readonly<Record<Extract<Decoded, { fault: string }>['fault'], string>> = {
  'not-text': 'write 需要 content(字符串)',
  'unknown-encoding': 'encoding 只支持 "utf8" / "base64"',
  'bad-base64': 'content 不是合法 base64',
  'too-large': `内容超限(上限 ${GHOST_FS_WRITE_MAX_BYTES} 字节);请拆分成多个文件`,
}

/** Null for a path that a plug-in may name; else what is wrong with it. */
export const validateFsRelPath = (path: unknown): string | null => findPathFault(path, RULES)

/**
 * Callers look for the key "error"; decoded content is passed through unchanged.
 */
export function decodeContent(
  content: unknown,
  encoding: unknown,
): { readonly bytes: Buffer } | { readonly error: string } {
  const decoded = decode(content, encoding, GHOST_FS_WRITE_MAX_BYTES)
  return 'fault' in decoded ? { error: FAULTS[decoded.fault] } : decoded
}
