import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'

type FilePathCode = 'WORKING_DIR_UNAVAILABLE' | 'PATH_MUST_BE_ABSOLUTE' | 'PATH_OUT_OF_BOUNDS'

export class WechatFilePathError extends Error {
  override readonly name = 'WechatFilePathError'
  readonly code: FilePathCode
  constructor(code: FilePathCode) {
    super(code)
    this.code = code
  }
}

/** Where a file really lies that is to leave with a message. It has to be one of the session's folder, links followed. */
export async function resolveFileWithinWorkingDir(file: string, workingDir: string | undefined): Promise<string> {
  if (!workingDir) throw new WechatFilePathError('WORKING_DIR_UNAVAILABLE')
  if (!path.isAbsolute(file)) throw new WechatFilePathError('PATH_MUST_BE_ABSOLUTE')
  const [folder, target] = await Promise.all([realpath(workingDir), realpath(file)])
  if (!isWithin(folder, target)) throw new WechatFilePathError('PATH_OUT_OF_BOUNDS')
  return target
}
