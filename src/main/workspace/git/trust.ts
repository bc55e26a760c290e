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
  /** What the user has said of these programs. "left-out": nothing, and agents work without them. */
  readonly judge: (
    repository: string,
    programs: readonly FolderProgram[],
  ) => 'allowed' | 'refused' | 'left-out' | 'unknown'
  /** Asks the user, showing the text, and keeps the answer. Nothing without one. */
  readonly ask: (repository: string, programs: readonly FolderProgram[], text: string) => Promise<boolean | undefined>
}

/** Lets git start what a repository names once the user has allowed it, and asks him when he orders what would start it. */
export function connectRepositoryPrograms({ judge, ask }: ProgramSources): () => void {
  const questions = createKeyedQueue()
  return repositoryPrograms.set(async ({ folder, programs, askedAbout }) => {
    // Worktrees of the app belong to the repository they were made from.
    const repository = projectFolderOf(findRepository(folder) ?? folder)
    const answerFor = (some: readonly FolderProgram[]) => {
      const verdict = judge(repository, some)
      if (verdict === 'unknown' || (verdict === 'left-out' && askedAbout)) return undefined
      return verdict === 'allowed'
    }
    const known = answerFor(programs)
    if (known !== undefined || !askedAbout) return known
    return questions(repository, async () => {
      const answered = answerFor(programs)
      if (answered !== undefined) return answered
      const unanswered = askedAbout.filter((program) => answerFor([program]) === undefined)
      return ask(repository, unanswered, describe(unanswered))
    })
  })
}

/** Nobody reads more. */
const MAX_TEXT = 20_000

/** All of each, since that is what the answer holds for. Signs that would turn or hide the writing are seen as such. */
function describe(programs: readonly FolderProgram[]): string {
  const texts = programs.map(({ name, command }) => {
    const text = command.slice(0, MAX_TEXT).replace(/[^\P{C}\n\t]|[^\P{Z} ]/gu, '\uFFFD')
    return `${name}:\n${text.trim()}${command.length > MAX_TEXT ? `\n… +${command.length - MAX_TEXT}` : ''}`
  })
  return [...new Set(texts)].join('\n\n')
}
