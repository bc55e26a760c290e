import { createToolBridge } from '../../../tools/bridge'
import { awayIdOf } from '../../awayIds'
import type { PeerKey } from '../../types'
import { MAX_RUNS, RUN_TIMING } from '../line/limits'
import { createRunHost } from '../line/runHost'
import type { RunTiming } from '../line/types'
import { HostedRun, type HostedRunOptions } from './hostedRun'

export interface AgentHostOptions extends Pick<HostedRunOptions, 'startSession' | 'folder' | 'log'> {
  readonly timing?: Partial<RunTiming>
}

/** Runs agents for the other computers of the account: their program, login and models are here, their files there. */
export function createAgentHost({ timing, log, ...options }: AgentHostOptions) {
  const bridge = createToolBridge(log)
  const byConversation = new Map<string, HostedRun>()
  const host = createRunHost({
    ...{ maxRuns: MAX_RUNS, timing: { ...RUN_TIMING, ...timing }, log },
    begin(device) {
      forgetEnded()
      const takeOver = async (sessionId: string, run: HostedRun) => {
        const id = awayIdOf(device, sessionId)
        const earlier = byConversation.get(id)
        byConversation.set(id, run)
        // Both would write to the same record.
        await earlier?.end('superseded').catch(() => undefined)
        return id
      }
      return new HostedRun({ ...options, log, bridge, takeOver })
    },
  })

  function forgetEnded(): void {
    const runs = new Set(host.runs().map(({ run }) => run))
    for (const [id, run] of byConversation) if (!runs.has(run)) byConversation.delete(id)
  }

  return {
    ...host,
    /** The devices for which an agent works just now: the app should not end unasked, nor the computer sleep. */
    turnRunningControllers(): readonly PeerKey[] {
      const working = host.runs().filter(({ run }) => run.isTurnRunning)
      return [...new Set(working.map(({ device }) => device))]
    },
    async dispose(): Promise<void> {
      await host.dispose()
      await bridge.dispose()
    },
  }
}
