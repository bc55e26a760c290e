/*
 * Defines the answers that library requests give to plug-ins and turns thrown errors into them.
 * Code that refuses something throws a LibraryError with its own code and words, while errors from
 * file access are sorted by their code into a few failures. What fits neither comes back as
 * undefined, and the caller has to deal with it.
 */
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { errorCode } from '../../foundation/errorCode'

export type LibraryErrorCode =
  | 'PATH_INVALID'
  | 'INVALID_REQUEST'
  | 'TOO_LARGE'
  | 'NOT_FOUND'
  | 'ALREADY_EXISTS'
  | 'STREAM_INVALID'
  | 'LIBRARY_UNAVAILABLE'
  | 'LIBRARY_READONLY'
  | 'DISK_FULL'
  | 'ACK_MISMATCH'
  | 'NOT_DECLARED'
  | 'RATE_LIMITED'
  | 'CANCELLED'
  | 'DB_ERROR'
  | 'INTERNAL'

export interface LibraryFailure {
  readonly ok: false
  readonly errorCode: LibraryErrorCode
  readonly message: string
}

/**
 * The fields of T stand beside ok, not inside a wrapper, so a check of ok is needed before they
 * can be read.
 */
export type LibraryAnswer<T = object> = ({ readonly ok: true } & T) | LibraryFailure

/** Why something is not done, in words for the plug-in's author. */
export class LibraryError extends Error {
  override readonly name = 'LibraryError'
  constructor(
    readonly code: LibraryErrorCode,
    message: string,
  ) {
    super(message)
  }
}

/** What the plug-in hears. Undefined for a fault of the app itself. */
export function failureOf(error: unknown, place = ''): LibraryFailure | undefined {
  const fail = (code: LibraryErrorCode, message: string): LibraryFailure => ({ ok: false, errorCode: code, message })
  // Already worded for the plug-in, so it passes unchanged and place isn't added.
  if (error instanceof LibraryError) return fail(error.code, error.message)
  // Two families of codes meet in one switch: those of FsSafeError and those of the system. Both
  // 'not-found' and ENOENT for a.txt become NOT_FOUND with that name.
  const code = error instanceof FsSafeError ? error.code : errorCode(error)
  switch (code) {
    case 'not-found':
    case 'ENOENT':
      return fail('NOT_FOUND', `不存在:${place}`)
    case 'too-large':
      return fail('TOO_LARGE', '文件超过单次读取上限;请从页面地址 /library/<path> 读取')
    case 'not-file':
    case 'ENOTDIR':
    case 'EISDIR':
      return fail('PATH_INVALID', `不是普通文件或目录:${place}`)
    case 'path-alias':
    case 'outside-workspace':
    case 'hardlink':
      return fail('PATH_INVALID', 'path 越界(中间目录含指向根外的符号链接)')
    case 'ENOSPC':
    case 'EDQUOT':
      return fail('DISK_FULL', '磁盘已满;请清理磁盘或迁移 Library')
    case 'EROFS':
    case 'EACCES':
    case 'EPERM':
      return fail('LIBRARY_READONLY', 'Library 只读(io)')
    default:
      return undefined
  }
}
