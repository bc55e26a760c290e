import { repositoryTrust } from './safeDirectories'

export interface TrustSources {
  /** Whether the app made this folder, or the user opened it as a project. */
  readonly isOwn: (repository: string) => Promise<boolean>
  /** Asks the user, naming the folder. */
  readonly ask: (repository: string) => Promise<boolean>
}

/** Lets git into folders of another user of the computer when they are the user's own choice; asks once about others. */
export function connectRepositoryTrust({ isOwn, ask }: TrustSources): () => void {
  const answers = new Map<string, Promise<boolean>>()
  return repositoryTrust.set(async (repository) => {
    if (await isOwn(repository).catch(() => false)) return true
    const answer = answers.get(repository) ?? ask(repository).catch(() => false)
    answers.set(repository, answer)
    return answer
  })
}
