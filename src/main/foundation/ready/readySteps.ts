import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Unsubscribe } from '../../../shell/types'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import type { Logger } from '../types'

export type ReadyStep = () => unknown

/** Background work that waits until the app can be used. Subsystems join by name; one that fails disturbs no other. */
export function createReadySteps(log: Logger = createLogger('ready')) {
  const waiting = new Map<string, ReadyStep>()
  let progress: 'before' | 'running' | 'over' = 'before'

  async function runStep(name: string, step: ReadyStep): Promise<void> {
    try {
      await step()
    } catch (error) {
      log.error(`ready step failed: ${name}`, { error: errorText(error) })
    }
  }

  return {
    /** One that comes while they run is the last of them, and a later one runs at once. The answer takes it back. */
    add(name: string, step: ReadyStep): Unsubscribe {
      if (waiting.has(name)) throw new Error(`two ready steps with the name ${name}`)
      if (progress === 'over') {
        void runStep(name, step)
        return () => {}
      }
      waiting.set(name, step)
      return () => waiting.delete(name)
    },
    /** Runs all steps once, one after another, in the order in which they joined. */
    async run(): Promise<void> {
      if (progress !== 'before') return
      progress = 'running'
      for (const [name, step] of waiting) {
        await nextTurn()
        // Somebody may have taken it back meanwhile.
        if (waiting.delete(name)) await runStep(name, step)
      }
      progress = 'over'
    },
  }
}
