/*
 * Puts two questions of the app's own git to the user: whether a repository may be opened, and
 * whether the programs it brings, such as hooks, may run. The first answer goes straight back to
 * the git code. The second is kept in the folder trust and looked up by judge before anyone is
 * asked again. The returned function takes back both connections.
 */
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { ShellDialogs } from '../../shell/types'
import { findCanonicalGitRoot } from '../agents/shared/folderRoots'
import { createFolderTrust } from '../agents/shared/folderTrust'
import { timeLimit } from '../foundation/timeLimit'
import { connectRepositoryPrograms, connectRepositoryTrust } from '../workspace/git'
import type { Core } from './core'

/** After so long a question counts as not answered. */
const UNANSWERED_MS = 5 * 60_000

interface GitQuestionsDeps extends Pick<Core, 'userDataDir' | 'texts'> {
  readonly dialogs: Pick<ShellDialogs, 'showMessageBox'>
  /** Where the answers lie that hold for the present data owner only. */
  readonly ownerDir: () => string
}

/** What the app's own git has to ask the user. */
export function connectGitQuestions({ dialogs, userDataDir, ownerDir, texts }: GitQuestionsDeps): () => void {
  const forgetTrust = connectRepositoryTrust({
    async isOwn(repository) {
      // Only the root of a managed worktree passes, not a folder inside it. This needs no
      // registry, so the module loads for likely candidates only.
      if (managedWorktreePlace(repository)?.root !== repository) return false
      const { WorktreeRegistry } = await import('../workspace/worktrees/worktreeRegistry')
      // A path of the right shape is not enough: the registry must list it as made by the app.
      const made = await new WorktreeRegistry(path.join(userDataDir, 'worktrees')).getAll()
      return made.some((worktree) => worktree.path === repository)
    },
    // Only button 1 means yes. Button 0, which refuses, gives false.
    ask: async (folder) =>
      (await dialogs.showMessageBox({
        type: 'warning',
        message: texts.t('gitTrust.question'),
        detail: texts.t('gitTrust.detail', { folder }),
        // What closes the question stands first: that is what a key pressed too early takes.
        buttons: [texts.t('gitTrust.refuse'), texts.t('gitTrust.open')],
        mustBeRead: true,
        signal: timeLimit(UNANSWERED_MS),
      })) === 1,
  })
  const answers = createFolderTrust(ownerDir)
  /** As the agents' questions about folders know a repository. */
  const rootOf = (folder: string) => findCanonicalGitRoot(realPath(folder)) ?? realPath(folder)
  // Judges by the answer for the root and those for folders within the same repository. For /r an
  // answer under /r/.pi counts, but one under /r/lib does not if that is a repository of its own.
  const judgePrograms = (repository: string, programs: readonly FolderProgram[]) => {
    const root = rootOf(repository)
    const answered = answers.list().map(({ folder }) => folder)
    // Some agents keep their answers under a folder within it.
    const others = answered.filter((folder) => isWithin(root, folder) && rootOf(folder) === root)
    return answers.judge(root, programs, others)
  }
  const forgetPrograms = connectRepositoryPrograms({
    judge(repository, programs) {
      // Left out matters only while there is no verdict; an allowed or refused one is passed on as
      // it is.
      const { verdict, isLeftOut } = judgePrograms(repository, programs)
      return verdict === 'unknown' && isLeftOut ? 'left-out' : verdict
    },
    async ask(repository, programs, text) {
      const signal = timeLimit(UNANSWERED_MS)
      // Looked up before the question, because its wording depends on it: programs that were
      // allowed once are presented as changed.
      const { wasAllowedBefore } = judgePrograms(repository, programs)
      const chosen = await dialogs.showMessageBox({
        type: 'warning',
        message: texts.t(`chat.folderTrust.asks.programs.${wasAllowedBefore ? 'changed' : 'title'}`),
        detail: `${repository}\n${texts.t('chat.folderTrust.asks.programs.text')}\n\n${text}`,
        buttons: [
          texts.t('ui.cancel'),
          texts.t('chat.folderTrust.asks.programs.no'),
          texts.t('chat.folderTrust.asks.programs.yes'),
        ],
        mustBeRead: true,
        signal,
      })
      // Too late or cancelled is no answer. Nothing is stored, so the next occasion asks again,
      // unlike a no, which is kept.
      if (signal.aborted || chosen === 0) return undefined
      const isAllowed = chosen === 2
      // Stored under the root that judgePrograms looks up; with the plain folder, a question asked
      // from a subfolder would not be found again.
      answers[isAllowed ? 'allow' : 'refuse'](rootOf(repository), programs)
      return isAllowed
    },
  })
  return () => {
    forgetTrust()
    forgetPrograms()
  }
}
