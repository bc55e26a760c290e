import path from 'node:path'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { StringEncryption } from '../../../shell/types'
import { isInCheckout } from '../../foundation/checkouts'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { PathGuard } from '../../foundation/requests'
import type { Router } from '../../foundation/router'
import { askThread } from '../../foundation/threads'
import type { OtherOwners } from '../../localDb'
import { Archives, archiveThreads, type RunArchiveOperation } from './archive'
import { makeWorktreeFor } from './handOff'
import { RecycleJournal } from './journal'
import { WorktreeManager } from './manager'
import type { CarryTexts, WorktreeNotice } from './types'
import { WorktreeRegistry } from './worktreeRegistry'
import { registerWorktreeRequests } from './worktreeRequests'
import { readSessionFacts } from './worktreeSessions'

const SEARCH_LIMIT_MS = 10 * 60_000

export interface WorktreesOptions {
  readonly userDataDir: string
  /** Where the built scripts of the threads lie. */
  readonly workersDir: string
  readonly encryption: StringEncryption
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly captureOwner: CaptureOwner
  readonly otherOwners: Pick<OtherOwners, 'listSessions'>
  readonly isPathAllowed: PathGuard
  /** The folders in which agents are at work. */
  readonly liveFolders: () => readonly string[]
  /** The folders in which a turn runs. */
  readonly busyFolders: () => readonly string[]
  /** Ends the session's agent so that it begins anew in another folder. False while a turn runs or something waits. */
  readonly restSession: (sessionId: string) => Promise<boolean>
  readonly onNotice: (notice: WorktreeNotice, worktree: string) => void
  readonly carryTexts: CarryTexts
  readonly runArchiveOperation?: RunArchiveOperation
}

export interface Worktrees {
  /** For a session that is made next, in the folder of the answer. It begins at the commit, or where the folder stands. */
  makeFor(worktree: {
    readonly sessionId: string
    readonly folder: string
    readonly name: string
    readonly commit?: string
  }): ReturnType<typeof makeWorktreeFor>
  /** A session was archived or deleted. Its worktree is saved with all it holds, and its folder goes a little later. */
  requestRecycle(sessionId: string): Promise<void>
  /** A session is used again: its worktree is there when this resolves. Costs next to nothing when it was never gone. */
  prepareSession(sessionId: string): Promise<unknown>
  dispose(): Promise<void>
}

/**
 * A worktree for each session that wants one, so that several agents work on a project without meeting. Finishes at once
 * what the last run was in the middle of: make it when the owner's data is open and left-over agents have ended.
 */
export function createWorktrees(options: WorktreesOptions): Worktrees {
  const { userDataDir, workersDir, encryption, router, captureOwner, isPathAllowed } = options
  const log = createLogger('worktrees')
  const folder = path.join(userDataDir, 'worktrees')
  const putAway = path.join(folder, 'put-away')
  const { onPatched } = sessionChannels.localDb.sessionsPush
  const manager = new WorktreeManager({
    log,
    registry: new WorktreeRegistry(folder),
    journal: new RecycleJournal(putAway, log),
    archives: new Archives(putAway, encryption, options.runArchiveOperation ?? archiveThreads(workersDir)),
    sessions: readSessionFacts(
      captureOwner,
      options.liveFolders,
      (sessionId, workingDir) =>
        captureOwner().push(onPatched, { sessionId, patch: { workingDir, workspaceKind: 'project' } }),
      () => askThread(path.join(workersDir, 'usedConversations.js'), userDataDir, { limitMs: SEARCH_LIMIT_MS }),
      options.otherOwners,
    ),
    restSession: options.restSession,
    onNotice: options.onNotice,
    carryTexts: options.carryTexts,
  })
  const stopServing = registerWorktreeRequests({
    router,
    manager,
    isPathAllowed,
    isAgentAtWork: (checkout) => options.busyFolders().some((folder) => isInCheckout(checkout, folder)),
  })
  void manager.start()
  return {
    makeFor: ({ folder, ...worktree }) => makeWorktreeFor(manager, folder, worktree),
    requestRecycle: (sessionId) => manager.requestRecycle(sessionId),
    prepareSession: (sessionId) => manager.prepareSession(sessionId),
    async dispose() {
      stopServing()
      await manager.stop()
    },
  }
}
