import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { isWithin, resolveWriteTarget } from '@marnu/host-files/places'

/** Its message is for the agent. */
export class PathBoundaryError extends Error {
  override readonly name = 'PathBoundaryError'
}

/** The full path of a file that an agent names, as long as it lies in the session's working directory, links followed. */
export async function resolvePathInsideRoot(workingDir: unknown, filePath: unknown): Promise<string> {
  if (typeof workingDir !== 'string' || !workingDir.trim()) {
    throw new PathBoundaryError('当前会话无 workingDir,拒绝文件路径操作')
  }
  if (typeof filePath !== 'string' || !filePath) throw new PathBoundaryError('文件路径为空')
  const root = path.resolve(workingDir)
  const target = path.resolve(root, filePath)
  if (!isWithin(root, target)) {
    throw new PathBoundaryError(`路径越界: "${filePath}" 解析后不在 workingDir (${root}) 内`)
  }
  const realRoot = await realpath(root).catch(() => {
    throw new PathBoundaryError(`workingDir 不存在或不可访问: ${root}`)
  })
  // A link that leads nowhere yet could lead anywhere once something is written there.
  const real = await resolveWriteTarget(root, filePath)
  if (real === undefined || !isWithin(realRoot, real)) {
    throw new PathBoundaryError(`路径经 symlink 越界: "${filePath}" 指向 workingDir 之外`)
  }
  return target
}
