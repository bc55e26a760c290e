import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

export type PriorityTier = AgentResourceSettings['processPriority']
type PriorityOutcome = 'applied' | 'process-gone' | 'nice-raise-refused'
export type ApplyPriority = (pid: number, tier: PriorityTier, previous: PriorityTier) => PriorityOutcome

const { PRIORITY_NORMAL, PRIORITY_BELOW_NORMAL, PRIORITY_LOW } = os.constants.priority
const VALUES = { normal: PRIORITY_NORMAL, low: PRIORITY_BELOW_NORMAL, lowest: PRIORITY_LOW } as const

/** What the agent starts from then on has its priority too. */
export function makeDefaultApplyPriority(log: Pick<Logger, 'debug'>): ApplyPriority {
  return (pid, tier, previous) => {
    let outcome: PriorityOutcome = 'applied'
    try {
      os.setPriority(pid, VALUES[tier])
      for (const thread of otherThreads(pid)) setThreadPriority(thread, VALUES[tier])
    } catch (error) {
      const code = systemErrnoCode(error)
      if (code === 'ESRCH') return 'process-gone'
      // Raising it again takes a right that users don't have.
      if (code === 'EPERM' || code === 'EACCES') outcome = 'nice-raise-refused'
      else log.debug('setPriority failed', { pid, tier, code, error: errorText(error) })
    }
    if (process.platform === 'darwin' && (tier === 'lowest') !== (previous === 'lowest')) {
      execFile('taskpolicy', [tier === 'lowest' ? '-b' : '-B', '-p', String(pid)], () => undefined)
    }
    return outcome
  }
}

/** Linux keeps a priority for each thread, and what a thread starts takes over that of the thread. */
function otherThreads(pid: number): readonly number[] {
  if (process.platform !== 'linux') return []
  try {
    return fs
      .readdirSync(`/proc/${pid}/task`)
      .map(Number)
      .filter((thread) => thread !== pid)
  } catch {
    return [] // the process has ended meanwhile
  }
}

function setThreadPriority(thread: number, value: number): void {
  try {
    os.setPriority(thread, value)
  } catch (error) {
    if (systemErrnoCode(error) !== 'ESRCH') throw error // threads come and go
  }
}

/** The system's own code: Node wraps it for calls like this one. */
function systemErrnoCode(error: unknown): string | undefined {
  const info = (error as { info?: { code?: unknown } } | null)?.info?.code
  if (typeof info === 'string') return info
  const code = errorCode(error)
  if (code && code !== 'ERR_SYSTEM_ERROR') return code
  return /\b(EACCES|EPERM|ESRCH)\b/.exec(errorText(error))?.[1]
}
