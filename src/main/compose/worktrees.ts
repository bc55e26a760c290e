/*
 * Makes worktrees for sessions and has them follow the session's status, and sets up the thread
 * that runs git. The worktrees module loads on demand for the current owner, so sessions in
 * ordinary folders don't load it. Status changes start its work in the background, while `prepare`
 * lets a dispatch wait until the folder is there.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { worktreeChannels } from '@marnu/maker-shared/channels'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { createGitThread, runGit } from '../workspace/git'
import type { Core } from './core'
import type { Data } from './data'
import { connectGitQuestions } from './gitQuestions'
import { createOnDemand } from './onDemand'
import { restSession } from './restSession'
import type { Sessions } from './sessions'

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
      otherOwners: data.otherOwners,
      isPathAllowed,
      // Every active session counts here, while `busyFolders` keeps only those in a turn: of two
      // sessions with one running, this gives two folders and the next gives one.
      liveFolders: () => sessionHost.listActiveSessions().map(({ workDir }) => workDir),
      busyFolders: () =>
        sessionHost.listActiveSessions().flatMap((session) => (session.isTurnRunning() ? session.workDir : [])),
      restSession: restSession({ coordinator, sessionHost }),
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
  // From here on `runGit` goes through this thread, also for callers elsewhere.
  runGit.set(gitThread.run)
  // Marked as last, since other work at quitting may still run git.
  quit.onQuit('git', gitThread.dispose, { last: true })
  connectGitQuestions({ dialogs: shell.dialogs, userDataDir, ownerDir: accounts.ownerScopedUserDataPath, texts })
  // It finishes what the last run was in the middle of. Who never had a worktree has nothing to finish.
  const finishLast = async () => {
    // The folder stands for any worktree ever made; without it the module isn't even loaded.
    if (existsSync(path.join(userDataDir, 'worktrees'))) await worktrees()
  }
  // Added for each owner who opens, as the loaded worktrees belong to one owner.
  accounts.onOwnerOpened(() => readySteps.add('worktrees', finishLast))
  records.onStatusChanged(({ id, status, workingDir }) => {
    if (!managedWorktreePlace(workingDir)) return
    // Only 'active' brings the folder back. Every other status, such as 'deleted', asks for it to
    // be put away. Nobody waits for this, so a failure is just logged.
    worktrees()
      .then((all) => (status === 'active' ? all.prepareSession(id) : all.requestRecycle(id)))
      .catch((error) => log.warn('the worktree of a session stays as it is', { sessionId: id, status, error }))
  })
  return {
    /** Before a message goes to the agent: its folder may have been put away. */
    async prepare(sessionId: string): Promise<void> {
      const folder = (await records.inputRecords.readCreateOptions(sessionId))?.workingDir
      // A session without options, without a folder or with an ordinary one passes at once. Here a
      // failure reaches the caller, unlike above.
      if (folder && managedWorktreePlace(folder)) await (await worktrees()).prepareSession(sessionId)
    },
  }
}
