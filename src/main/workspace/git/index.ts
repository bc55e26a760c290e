import path from 'node:path'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'

export { type GitExecOptions, type GitOutput, gitExec, gitExecBytes } from './gitExec'
export { lookWithGitNow, readSettingsNow } from './gitNow'
export { environmentOfNoRepository, type GitBytes, GitExecError, type GitOptions, runGit } from './gitProcess'
export { createGitThread } from './gitThread'
export { programsForLooks } from './programSettings'
export { QUIET, WITHOUT_HOOKS } from './quietSettings'
export { ensureGlobalSafeDirectory, removeGlobalSafeDirectories, repositoryTrust } from './safeDirectories'
export { GitFolder, type NamedPrograms, type ProgramsOf, repositoryPrograms } from './safeRuns'
export { connectRepositoryPrograms, connectRepositoryTrust, type TrustSources } from './trust'

const repoWrites = createKeyedQueue()

/**
 * Runs the work once every earlier write to the same repository has settled. Savepoints, the review and rewinds share
 * this queue, and a user's message waits in it: keep the network out of it.
 */
export function enqueueGitRepoWrite<T>(repoRoot: string, work: () => Promise<T>): Promise<T> {
  return repoWrites(path.resolve(repoRoot), work)
}
