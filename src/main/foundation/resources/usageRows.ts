import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProcessUsage } from '@marnu/maker-shared/channels'

/** A process as the system lists it. */
export interface ProcessRow {
  readonly pid: number
  readonly ppid: number
  readonly cmdLineLower: string
  readonly memoryKb: number
  /** Where the system tells how busy a process is now. */
  readonly cpuPercent?: number
  readonly cpuTimeMs?: number
}

export interface ProcessTable {
  readonly rows: readonly ProcessRow[]
  readonly childrenByParent: ReadonlyMap<number, readonly number[]>
}

export interface AgentProcess {
  readonly pid: number
  readonly kind: AgentKind
}

export interface UsageSources {
  readonly hostPid: number
  readonly agents: readonly AgentProcess[]
  readonly cpuPercentOf: (row: ProcessRow) => number | null
  readonly sessionOf: (row: ProcessRow) => string | undefined
}

/** The app's own processes and its agents, each agent with all that it has started. */
export function toUsageRows(table: ProcessTable, sources: UsageSources): readonly ProcessUsage[] {
  const { hostPid, agents, cpuPercentOf, sessionOf } = sources
  const byPid = new Map(table.rows.map((row) => [row.pid, row]))
  const kinds = new Map(agents.map(({ pid, kind }) => [pid, kind]))
  const groups = new Map<
    string,
    { readonly what: Pick<ProcessUsage, 'kind' | 'label' | 'sessionId'>; rows: ProcessRow[] }
  >()

  const visit = (pid: number, parent?: typeof groups extends Map<string, infer Group> ? Group : never) => {
    const row = byPid.get(pid)
    if (!row || isOwnScan(row, hostPid)) return
    // Ids are used again: only a child of the host is still the agent that was registered.
    const agentKind = row.ppid === hostPid ? kinds.get(pid) : undefined
    let group = parent
    if (!group) {
      const sessionId = agentKind && sessionOf(row)
      const what = agentKind
        ? { kind: `agent-${agentKind}` as const, ...(sessionId && { sessionId }) }
        : roleOf(row, hostPid)
      const key = agentKind ? String(pid) : `${what.kind} ${'label' in what ? what.label : ''}`
      group = groups.get(key) ?? { what, rows: [] }
      groups.set(key, group)
    }
    group.rows.push(row)
    for (const child of table.childrenByParent.get(pid) ?? []) visit(child, agentKind || parent ? group : undefined)
  }
  visit(hostPid)

  return [...groups.values()].map(({ what, rows }) => {
    const shares = rows.map(cpuPercentOf).filter((share) => share !== null)
    return {
      ...what,
      pid: rows[0]?.pid ?? 0,
      processCount: rows.length,
      cpuPercent: shares.length ? shares.reduce((sum, share) => sum + share, 0) : null,
      memoryBytes: rows.reduce((sum, { memoryKb }) => sum + memoryKb * 1024, 0),
    }
  })
}

/** The tool that has just listed the processes. */
const isOwnScan = ({ ppid, cmdLineLower }: ProcessRow, hostPid: number) =>
  ppid === hostPid && /^(ps -a |\S*powershell\S* .*win32_process)/.test(cmdLineLower)

/** The browser tells each of its processes what it is for. */
function roleOf({ pid, cmdLineLower }: ProcessRow, hostPid: number): Pick<ProcessUsage, 'kind' | 'label'> {
  if (pid === hostPid) return { kind: 'main' }
  const [, type] = /\s--type=([\w-]+)/.exec(cmdLineLower) ?? []
  if (type === 'renderer') return { kind: 'renderer' }
  if (type === 'gpu-process') return { kind: 'gpu' }
  return { kind: 'utility', label: type || cmdLineLower.includes('--user-data-dir=') ? 'browser' : 'tools' }
}
