import path from 'node:path'
import type { MessagePort } from 'node:worker_threads'
import { LastingThread, PortCalls } from '../foundation/lastingThread'
import { timeLimit } from '../foundation/timeLimit'
import { untilAborted } from '../foundation/untilAborted'
import { judgeByRules, type Reviewed, type RuleVerdict } from './rules'
import type { ReviewedAction } from './types'

/** Only a file system that doesn't answer takes longer. */
const LIMIT_MS = 10_000
const LOST = 'the thread that judges actions has ended'

interface Order {
  readonly actions: readonly ReviewedAction[]
  readonly workspace: Reviewed
}

export interface RuleJudge {
  judge(actions: readonly ReviewedAction[], workspace: Reviewed): Promise<readonly RuleVerdict[]>
  dispose(): void
}

/** Judges in a thread: the rules look at files, and for some searches at all that lie in a project. */
export function createRuleThread(workersDir: string): RuleJudge {
  let thread: LastingThread | undefined
  return {
    async judge(actions, of) {
      const { workingDir, writableDirs, extraDirs, agentKind, allowsGitPrograms = false, reachesKeys = false } = of
      if (!thread || thread.isOver) thread = new LastingThread(path.join(workersDir, 'permissionRules.js'), LOST)
      const current = thread
      const workspace = { workingDir, writableDirs, extraDirs, agentKind, allowsGitPrograms, reachesKeys }
      try {
        return await untilAborted(
          current.ask<readonly RuleVerdict[]>({ actions, workspace } satisfies Order),
          timeLimit(LIMIT_MS),
        )
      } catch (error) {
        current.end(new Error(LOST))
        throw error
      }
    },
    dispose: () => thread?.end(new Error(LOST)),
  }
}

/** The other side, in the thread. */
export function serveRules(port: MessagePort): void {
  new PortCalls(port, ({ actions, workspace }: Order) => actions.map((action) => judgeByRules(action, workspace)))
}
