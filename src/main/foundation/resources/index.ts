import { resourceUsageChannels } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../../shell/types'
import { requireInteger } from '../arguments'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import { assertTrustedAppRendererEvent, type Router } from '../router'
import { createCpuMeter } from './cpuMeter'
import { type AgentProcess, type ProcessRow, type ProcessTable, toUsageRows } from './usageRows'

/** What the agents' side knows of processes. */
export interface ProcessSource {
  /** All processes of this computer. */
  scan(): Promise<ProcessTable>
  /** The agents that this host has started. */
  running(): readonly AgentProcess[]
  /** The session that an agent was started for. */
  sessionOf(row: ProcessRow): string | undefined
  /** Ends one of these agents with all that it runs. False when it has ended already. */
  end(pid: number): Promise<boolean>
}

export interface ResourceUsageOptions {
  readonly router: Pick<Router, 'serve' | 'pushTo'>
  readonly processes: ProcessSource
}

const SAMPLE_MS = 2000
/** The second sample is the first that can tell how busy a process is. */
const SECOND_SAMPLE_MS = 500

/** Samples the processes of the app and its agents, while a window shows them. */
export function createResourceUsage({ router, processes }: ResourceUsageOptions) {
  const log = createLogger('resource-usage')
  const windows = new Map<AppWindow, () => void>()
  const cpuMeter = createCpuMeter()
  let timer: NodeJS.Timeout | undefined
  let isSampling = false

  async function sample(): Promise<void> {
    timer = undefined
    isSampling = true
    try {
      const table = await processes.scan()
      const cpuPercentOf = cpuMeter(familyOf(table, process.pid))
      const rows = toUsageRows(table, {
        hostPid: process.pid,
        agents: processes.running(),
        cpuPercentOf,
        sessionOf: processes.sessionOf,
      })
      for (const window of windows.keys()) router.pushTo(window, resourceUsageChannels.processMonitor.onSample, rows)
      schedule(rows.some(({ cpuPercent }) => cpuPercent !== null) ? SAMPLE_MS : SECOND_SAMPLE_MS)
    } catch (error) {
      log.debug('the processes could not be listed', { error: errorText(error) })
      schedule(SAMPLE_MS)
    }
  }

  function schedule(delay: number): void {
    isSampling = false
    if (windows.size) timer = setTimeout(() => void sample(), delay).unref()
  }

  function leave(window: AppWindow): void {
    windows.get(window)?.()
    windows.delete(window)
    if (windows.size) return
    clearTimeout(timer)
    timer = undefined
  }

  const stopServing = router.serve(resourceUsageChannels, {
    processMonitor: {
      subscribe(caller) {
        assertTrustedAppRendererEvent(caller)
        const { window } = caller
        if (!windows.has(window))
          windows.set(
            window,
            window.on('closed', () => leave(window)),
          )
        clearTimeout(timer)
        if (!isSampling) void sample()
      },
      unsubscribe(caller) {
        assertTrustedAppRendererEvent(caller)
        leave(caller.window)
      },
      terminateAgent(caller, pid) {
        assertTrustedAppRendererEvent(caller)
        return processes.end(requireInteger(pid, 'pid', { min: 1 }))
      },
    },
  })

  return {
    dispose() {
      stopServing()
      for (const window of [...windows.keys()]) leave(window)
    },
  }
}

/** A process with all that it and its children have started. */
function familyOf({ rows, childrenByParent }: ProcessTable, pid: number): readonly ProcessRow[] {
  const family = new Set([pid])
  // A set also visits what is added on the way.
  for (const member of family) for (const child of childrenByParent.get(member) ?? []) family.add(child)
  return rows.filter((row) => family.has(row.pid))
}
