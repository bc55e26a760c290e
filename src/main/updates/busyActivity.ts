/** What a restart would cut off. One that can't be told counts as work. */
export interface RelaunchActivitySources {
  anySessionInTurn(): boolean
  /** Sessions of Claude Code with something that goes on after their turn. */
  listClaudeBackgroundSessions(): readonly unknown[]
  anyBackgroundBashRunning(): boolean
  anyPiSubagentRunning(): boolean
  /** All else that asks not to be cut off, by its name. */
  listOtherActivities(): readonly string[]
  anySchedulerRunRunning(): Promise<boolean>
}

export interface RelaunchBusyVerdict {
  readonly busy: boolean
  readonly reasons: readonly string[]
}

export async function evaluateRelaunchBusyActivity(sources: RelaunchActivitySources): Promise<RelaunchBusyVerdict> {
  const before = reasonsNow(sources)
  if (before.length) return { busy: true, reasons: before }
  const reasons: string[] = []
  try {
    if (await sources.anySchedulerRunRunning()) reasons.push('scheduler-run-running')
  } catch {
    reasons.push('scheduler-run-probe-failed')
  }
  // Something may have begun meanwhile.
  reasons.push(...reasonsNow(sources))
  return { busy: reasons.length > 0, reasons }
}

function reasonsNow(sources: RelaunchActivitySources): string[] {
  const probes: readonly (readonly [reason: string, probe: () => boolean])[] = [
    ['session-in-turn', () => sources.anySessionInTurn()],
    ['claude-background-activity', () => sources.listClaudeBackgroundSessions().length > 0],
    ['background-bash', () => sources.anyBackgroundBashRunning()],
    ['pi-subagent', () => sources.anyPiSubagentRunning()],
  ]
  const found = probes.flatMap(([reason, probe]) => {
    try {
      return probe() ? [reason] : []
    } catch {
      return [`${reason}-probe-failed`]
    }
  })
  try {
    return [...found, ...sources.listOtherActivities()]
  } catch {
    return [...found, 'other-activity-probe-failed']
  }
}
