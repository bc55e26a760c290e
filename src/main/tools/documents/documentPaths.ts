import { constants } from 'node:fs'
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { PathBoundaryError, resolvePathInsideRoot, type ToolCaller } from '../framework'
import { DocsPathError } from './documentErrors'

export function resolveSessionRoot({ workingDir }: ToolCaller): string {
  if (workingDir.trim()) return workingDir
  throw new DocsPathError(
    'NO_SESSION_CONTEXT',
    '当前调用无法确认所属会话的工作目录',
    '本次调用没有绑定会话工作目录,无法确定文件该落在哪里。请在一个已打开工作目录的任务里重试。',
  )
}

async function resolveDocsPath(root: string, file: string): Promise<string> {
  try {
    return await resolvePathInsideRoot(root, file)
  } catch (error) {
    if (!(error instanceof PathBoundaryError)) throw error
    const hint = `路径 "${file}" 不在本任务的工作目录内。请改用工作目录内的相对路径。`
    throw new DocsPathError('PATH_NOT_ALLOWED', error.message, hint)
  }
}

/** Where a document is to be written. */
export async function prepareOutputPath(root: string, file: string, overwrite: boolean): Promise<string> {
  const target = await resolveDocsPath(root, file)
  const isTaken = await lstat(target).then(
    () => true,
    () => false,
  )
  if (isTaken && !overwrite) {
    throw new DocsPathError(
      'FILE_EXISTS',
      `目标文件已存在: ${target}`,
      '同名文件已存在。确认要覆盖就再调一次并传 overwrite: true,否则换一个文件名(建议加日期或版本后缀)。',
    )
  }
  return target
}

/** All bytes of a file of the session, which lies in its folder also once it is open. */
export async function readInput(root: string, file: string, maxBytes: number, tooLarge: (size: number) => Error) {
  const target = await resolveDocsPath(root, file)
  const notAFile = () =>
    new DocsPathError(
      'NOT_A_FILE',
      `文件不存在或不是普通文件: ${target}`,
      `找不到文件 "${file}"。先确认它在本任务的工作目录里,并检查文件名与扩展名。`,
    )
  // A link in the folder's place of the file would lead on, and a pipe would never open.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)
  const handle = await open(target, flags).catch(() => {
    throw notAFile()
  })
  try {
    const stats = await handle.stat()
    if (!stats.isFile()) throw notAFile()
    await requireStillInside(root, target, handle)
    if (stats.size > maxBytes) throw tooLarge(stats.size)
    const data = await handle.readFile()
    if (data.length > maxBytes) throw tooLarge(data.length)
    return { data, path: target, extension: path.extname(target).toLowerCase() }
  } finally {
    await handle.close()
  }
}

async function requireStillInside(root: string, target: string, handle: FileHandle): Promise<void> {
  const [realRoot, real, opened, named] = await Promise.all([
    realpath(root),
    realpath(target),
    handle.stat(),
    lstat(target),
  ])
  if (isWithin(realRoot, real) && opened.ino === named.ino && opened.dev === named.dev) return
  throw new DocsPathError('PATH_NOT_ALLOWED', `读取时文件已变化: ${target}`, '文件在读取时被替换，请确认后重试。')
}
