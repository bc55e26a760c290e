import { randomUUID } from 'node:crypto'
import { link, mkdir, open, realpath, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { errorCode } from '../../foundation/errorCode'
import { DocsPathError } from './documentErrors'

/** Puts a finished document into its place, as a whole. Without `overwrite` it replaces nothing, whoever was faster. */
export async function publishDocument(
  root: string,
  target: string,
  bytes: Uint8Array,
  overwrite: boolean,
): Promise<void> {
  const folder = path.dirname(target)
  await mkdir(folder, { recursive: true })
  // A folder on the way may have become a link meanwhile.
  if (!isWithin(await realpath(root), await realpath(folder))) throw leftFolder(target)
  const draft = path.join(folder, `.${path.basename(target)}.${randomUUID().slice(0, 8)}.part`)
  try {
    const file = await open(draft, 'wx')
    try {
      await file.writeFile(bytes)
      await file.sync()
    } finally {
      await file.close()
    }
    if (overwrite) await rename(draft, target)
    else await link(draft, target)
  } catch (error) {
    throw explain(error, target)
  } finally {
    await rm(draft, { force: true })
  }
}

const leftFolder = (target: string) =>
  new DocsPathError(
    'PATH_NOT_ALLOWED',
    `输出目录已不在工作目录内: ${target}`,
    `输出路径 "${target}" 在最终落盘时不再属于本任务工作目录，已停止写入。请检查目录后重试。`,
  )

function explain(error: unknown, target: string): unknown {
  const code = errorCode(error)
  if (code === 'EEXIST') {
    return new DocsPathError(
      'FILE_EXISTS',
      `目标文件已存在: ${target}`,
      '同名文件已存在。确认要覆盖就再调一次并传 overwrite: true,否则换一个文件名。',
    )
  }
  if (code !== 'EPERM' && code !== 'ENOTSUP' && code !== 'EOPNOTSUPP' && code !== 'ENOSYS') return error
  return new DocsPathError(
    'ATOMIC_PUBLISH_UNSUPPORTED',
    `目标目录不支持硬链接: ${target}`,
    '请换到支持硬链接的本地工作目录；如确认允许覆盖同名文件，可显式传 overwrite:true 后重试。',
  )
}
