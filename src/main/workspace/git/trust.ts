import { findRepository } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { repositoryTrust } from './safeDirectories'
import { repositoryPrograms } from './safeRuns'

export interface TrustSources {
  /** Whether the app made this folder. That a session works there says nothing: its first message makes it. */
  readonly isOwn: (repository: string) => Promise<boolean>
  /** Asks the user, naming the folder. */
  readonly ask: (repository: string) => Promise<boolean>
}

/** Lets git into folders of another user of the computer when the app made them; asks once about all others. */
export function connectRepositoryTrust({ isOwn, ask }: TrustSources): () => void {
  const answers = new Map<string, Promise<boolean>>()
  return repositoryTrust.set(async (repository) => {
    if (await isOwn(repository).catch(() => false)) return true
    const answer = answers.get(repository) ?? ask(repository).catch(() => false)
    answers.set(repository, answer)
    return answer
  })
}

export interface ProgramSources {
  /** What the user has said of these programs. */
  readonly judge: (repository: string, programs: readonly FolderProgram[]) => 'allowed' | 'refused' | 'unknown'
  /** Asks the user, showing the lines, and keeps the answer. */
  readonly ask: (repository: string, programs: readonly FolderProgram[], lines: string) => Promise<boolean>
}

/** Lets git start what a repository names once the user has allowed it, and asks him when he orders what would start it. */
export function connectRepositoryPrograms({ judge, ask }: ProgramSources): () => void {
  const questions = createKeyedQueue()
  return repositoryPrograms.set(async ({ folder, programs, mayAsk }) => {
    // Worktrees of the app belong to the repository they were made from.
    const repository = projectFolderOf(findRepository(folder) ?? folder)
    const verdict = judge(repository, programs)
    if (verdict !== 'unknown' || !mayAsk) return verdict === 'allowed'
    return questions(repository, async () => {
      const answered = judge(repository, programs)
      return answered === 'unknown' ? ask(repository, programs, describe(programs)) : answered === 'allowed'
    })
  })
}

const MAX_LINES = 12
const MAX_LINE = 160

/** One line each: a command of many lines could push itself out of sight, and signs can turn the writing. */
function describe(programs: readonly FolderProgram[]): string {
  const lines = programs.map(({ name, command }) => {
    const line = `${name}: ${command}`.slice(0, 4 * MAX_LINE).replace(/[\p{C}\p{Z}]+/gu, ' ')
    return line.length > MAX_LINE ? `${line.slice(0, MAX_LINE)}…` : line
  })
  return [...lines.slice(0, MAX_LINES), ...(lines.length > MAX_LINES ? [`… +${lines.length - MAX_LINES}`] : [])].join(
    '\n',
  )
}
