import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { resolveBoundaryPath } from '@marnu/host-files/boundary'
import { isWithin } from '@marnu/host-files/places'

/** Its message is for the agent. */
export class PathBoundaryError extends Error {
  override readonly name = 'PathBoundaryError'
}

/** The full path of a file that an agent names, as long as it lies in the session's working directory, links followed. */
export async function resolvePathInsideRoot(workingDir: unknown, filePath: unknown): Promise<string> {
  if (typeof workingDir !== 'string' || !workingDir.trim()) {
    throw new PathBoundaryError('This session has no working directory, so it reaches no files.')
  }
  if (typeof filePath !== 'string' || !filePath) throw new PathBoundaryError('The path is empty.')
  const root = path.resolve(workingDir)
  const target = path.resolve(root, filePath)
  if (!isWithin(root, target)) {
    throw new PathBoundaryError(`"${filePath}" lies outside of the working directory ${root}`)
  }
  const rootCanonicalPath = await realpath(root).catch(() => {
    throw new PathBoundaryError(`The working directory is not there: ${root}`)
  })
  const boundaryLabel = 'working directory'
  await resolveBoundaryPath({ absolutePath: target, rootPath: root, rootCanonicalPath, boundaryLabel }).catch(
    (cause) => {
      throw new PathBoundaryError(`"${filePath}" leads out of the working directory by way of a link`, { cause })
    },
  )
  return target
}
