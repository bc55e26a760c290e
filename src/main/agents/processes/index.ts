import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import { findOrphans, killProcessTree, markedSessionOf } from './orphans'
import { type ApplyPriority, makeDefaultApplyPriority, type PriorityTier } from './priority'
import { type OsProcessRow, type OsProcessTable, scanOsProcesses, scanOsProcessesSync } from './processTable'

export { markedProcessName } from './orphans'
export { createWindowsProcessScanner } from './processTable'

/** Tells the table of a new agent process; the answer takes it out again. */
export type RegisterAgentProcess = (pid: number, kind: AgentKind) => () => void

export interface AgentProcessesOptions {
  readonly userDataDir: string
  /** Read whenever it is applied. */
  readonly priority?: () => PriorityTier
  readonly applyPriority?: ApplyPriority
  /** All processes of this computer, for the start; the end of the host can't wait and blocks for them. */
  readonly scan?: () => Promise<OsProcessTable>
}

interface ReapResult {
  readonly scannedTotal: number
  readonly killed: number
  readonly durationMs: number
}

/** The agent processes that this host has started. */
export interface AgentProcesses {
  readonly register: RegisterAgentProcess
  list(kind?: AgentKind): readonly number[]
  running(): readonly { readonly pid: number; readonly kind: AgentKind }[]
  /** All processes of this computer. */
  readonly scan: () => Promise<OsProcessTable>
  sessionOf(row: OsProcessRow): string | undefined
  /** Ends one agent with all that it runs. False when it has ended already. */
  end(pid: number): Promise<boolean>
  /** Ends the agents that an earlier run has left behind. Never fails. */
  reapOrphans(): Promise<ReapResult>
  /** Ends every agent that is still there, with all that it runs. For the end of the host. */
  endAll(): ReapResult
  dispose(): void
}

type ChooseProcesses = (table: OsProcessTable) => readonly number[]

const PRIORITY_INTERVAL_MS = 15_000

export function createAgentProcesses(options: AgentProcessesOptions): AgentProcesses {
  const { userDataDir, priority = () => 'normal', scan = scanOsProcesses } = options
  const log = createLogger('agent-processes')
  const applyPriority = options.applyPriority ?? makeDefaultApplyPriority(log)
  const running = new Map<number, { readonly kind: AgentKind; tier: PriorityTier }>()
  let timer: NodeJS.Timeout | undefined

  function adjustPriorities(): void {
    const tier = priority()
    for (const [pid, entry] of running) {
      if (entry.tier === tier) continue
      if (applyPriority(pid, tier, entry.tier) === 'process-gone') running.delete(pid)
      else entry.tier = tier
    }
  }

  function watchPriority(): void {
    if (running.size && !timer) timer = setInterval(adjustPriorities, PRIORITY_INTERVAL_MS).unref()
    if (running.size || !timer) return
    clearInterval(timer)
    timer = undefined
  }

  const list = (kind?: AgentKind) => [...running].flatMap(([pid, entry]) => (!kind || entry.kind === kind ? pid : []))

  function reap(what: string, choose: ChooseProcesses): ReapResult {
    const startedAt = Date.now()
    try {
      return endChosen(what, startedAt, scanOsProcessesSync(), choose)
    } catch (error) {
      return scanFailed(startedAt, error)
    }
  }

  function endChosen(what: string, startedAt: number, table: OsProcessTable, choose: ChooseProcesses): ReapResult {
    const killed = choose(table).filter((pid) => killProcessTree(pid, table.childrenByParent)).length
    const result = { scannedTotal: table.rows.length, killed, durationMs: Date.now() - startedAt }
    log.info(`${what} completed`, result)
    return result
  }

  function scanFailed(startedAt: number, error: unknown): ReapResult {
    log.debug('failed to scan processes', { error: errorText(error) })
    return { scannedTotal: 0, killed: 0, durationMs: Date.now() - startedAt }
  }

  /** Ids are used again; only a child of ours is still the process that was registered. */
  const living = (table: OsProcessTable) => {
    const children = new Set(table.childrenByParent.get(process.pid))
    return list().filter((pid) => children.has(pid))
  }
  const nothing: ReapResult = { scannedTotal: 0, killed: 0, durationMs: 0 }

  return {
    register(pid, kind) {
      const entry = { kind, tier: 'normal' as PriorityTier }
      running.set(pid, entry)
      adjustPriorities()
      watchPriority()
      return () => {
        if (running.get(pid) === entry) running.delete(pid)
        watchPriority()
      }
    },
    list,
    running: () => [...running].map(([pid, { kind }]) => ({ pid, kind })),
    scan,
    sessionOf: markedSessionOf,
    async end(pid) {
      const table = await scan()
      return living(table).includes(pid) && killProcessTree(pid, table.childrenByParent)
    },
    async reapOrphans() {
      const startedAt = Date.now()
      const orphans = (table: OsProcessTable) => findOrphans(table, userDataDir).map(({ pid }) => pid)
      try {
        return endChosen('agent orphan reap', startedAt, await scan(), orphans)
      } catch (error) {
        return scanFailed(startedAt, error)
      }
    },
    endAll: () => (running.size ? reap('agent process reap', (table) => living(table)) : nothing),
    dispose() {
      clearInterval(timer)
      timer = undefined
      running.clear()
    },
  }
}
