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
    throw new PathBoundaryError('This session has no working directory, so it reaches no files.')
  }
  if (typeof filePath !== 'string' || !filePath) throw new PathBoundaryError('The path is empty.')
  const root = path.resolve(workingDir)
  const target = path.resolve(root, filePath)
  if (!isWithin(root, target)) {
    throw new PathBoundaryError(`"${filePath}" lies outside of the working directory ${root}`)
  }
  const realRoot = await realpath(root).catch(() => {
    throw new PathBoundaryError(`The working directory is not there: ${root}`)
  })
  // A link that leads nowhere yet could lead anywhere once something is written there.
  const real = await resolveWriteTarget(root, filePath)
  if (real === undefined || !isWithin(realRoot, real)) {
    throw new PathBoundaryError(`"${filePath}" leads out of the working directory by way of a link`)
  }
  return target
}
