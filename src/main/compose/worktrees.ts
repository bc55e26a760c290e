import { existsSync } from 'node:fs'
import path from 'node:path'
import { worktreeChannels } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { createFolderTrust } from '../agents/shared/folderTrust'
import { timeLimit } from '../foundation/timeLimit'
import { connectRepositoryPrograms, connectRepositoryTrust, createGitThread, runGit } from '../workspace/git'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** After so long a question counts as not answered. */
const UNANSWERED_MS = 5 * 60_000

/** Worktrees of sessions: made by request, put away and brought back with their session. */
export function connectWorktrees(core: Core, data: Data, { sessionHost, coordinator, records }: Sessions) {
  const { shell, userDataDir, router, accounts, quit, readySteps, isPathAllowed, texts, log, showNotice } = core
  const load = async () => {
    const { createWorktrees } = await import('../workspace/worktrees')
    return createWorktrees({
      userDataDir,
      workersDir: shell.paths.workers,
      encryption: shell.encryption,
      router,
      captureOwner: data.captureOwner,
      isPathAllowed,
      liveFolders: () => sessionHost.listActiveSessions().map(({ workDir }) => workDir),
      busyFolders: () =>
        sessionHost.listActiveSessions().flatMap((session) => (session.isTurnRunning() ? session.workDir : [])),
      async restSession(sessionId) {
        // Until its queue is read, a session counts as busy.
        await coordinator.ensureQueueRestored(sessionId)
        const session = sessionHost.getSession(sessionId)
        if (session?.isTurnRunning() || session?.hasBackgroundTask() || coordinator.shouldQueueNewTurn(sessionId)) {
          return false
        }
        await sessionHost.closeSession(sessionId)
        return true
      },
      onNotice: (notice, folder) => showNotice(texts.t(notice, { folder })),
      async carryTexts(from, to) {
        const { createOwnersUnsavedTexts } = await import('../workspace/files/unsavedTexts')
        return createOwnersUnsavedTexts(accounts).carry(from, to)
      },
    })
  }
  const worktrees = createOnDemand(core)('worktrees', worktreeChannels, load, { ofOwner: true })
  records.makeWorktree.set(async (worktree) => (await worktrees()).makeFor(worktree))
  const gitThread = createGitThread(shell.paths.workers)
  runGit.set(gitThread.run)
  quit.onQuit('git', gitThread.dispose, { last: true })
  connectRepositoryTrust({
    async isOwn(repository) {
      if (managedWorktreePlace(repository)?.root !== repository) return false
      const { WorktreeRegistry } = await import('../workspace/worktrees/worktreeRegistry')
      const made = await new WorktreeRegistry(path.join(userDataDir, 'worktrees')).getAll()
      return made.some((worktree) => worktree.path === repository)
    },
    ask: async (folder) =>
      (await shell.dialogs.showMessageBox({
        type: 'warning',
        message: texts.t('gitTrust.question'),
        detail: texts.t('gitTrust.detail', { folder }),
        buttons: [texts.t('gitTrust.open'), texts.t('gitTrust.refuse')],
        cancelId: 1,
      })) === 0,
  })
  const answers = createFolderTrust(accounts.ownerScopedUserDataPath)
  connectRepositoryPrograms({
    judge: (repository, programs) => answers.judge(repository, programs).verdict,
    async ask(repository, programs, lines) {
      // Schedules and other agents order things, too, while nobody is there.
      const signal = timeLimit(UNANSWERED_MS)
      const chosen = await shell.dialogs.showMessageBox({
        type: 'warning',
        message: texts.t('chat.folderTrust.asks.programs.title'),
        detail: `${repository}\n\n${lines}\n\n${texts.t('chat.folderTrust.asks.programs.text')}`,
        buttons: [texts.t('chat.folderTrust.asks.programs.yes'), texts.t('chat.folderTrust.asks.programs.no')],
        cancelId: 1,
        signal,
      })
      if (signal.aborted) return false
      answers[chosen === 0 ? 'allow' : 'refuse'](repository, programs)
      return chosen === 0
    },
  })
  // It finishes what the last run was in the middle of. Who never had a worktree has nothing to finish.
  const finishLast = async () => {
    if (existsSync(path.join(userDataDir, 'worktrees'))) await worktrees()
  }
  accounts.onOwnerOpened(() => readySteps.add('worktrees', finishLast))
  records.onStatusChanged(({ id, status, workingDir }) => {
    if (!managedWorktreePlace(workingDir)) return
    worktrees()
      .then((all) => (status === 'active' ? all.prepareSession(id) : all.requestRecycle(id)))
      .catch((error) => log.warn('the worktree of a session stays as it is', { sessionId: id, status, error }))
  })
  return {
    /** Before a message goes to the agent: its folder may have been put away. */
    async prepare(sessionId: string): Promise<void> {
      const folder = (await records.inputRecords.readCreateOptions(sessionId))?.workingDir
      if (folder && managedWorktreePlace(folder)) await (await worktrees()).prepareSession(sessionId)
    },
  }
}
