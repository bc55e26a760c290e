import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Unsubscribe } from '../../../shell/types'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import type { Logger } from '../types'

export type ReadyStep = () => void | Promise<void>

/** Background work that waits until the app can be used. Subsystems join by name; one that fails disturbs no other. */
export function createReadySteps(log: Logger = createLogger('ready')) {
  const waiting = new Map<string, ReadyStep>()
  let hasBegun = false

  async function runStep(name: string, step: ReadyStep): Promise<void> {
    try {
      await step()
    } catch (error) {
      log.error(`ready step failed: ${name}`, { error: errorText(error) })
    }
  }

  return {
    /** A step that comes after the start runs at once. */
    add(name: string, step: ReadyStep): Unsubscribe {
      if (waiting.has(name)) throw new Error(`two ready steps with the name ${name}`)
      if (hasBegun) {
        void runStep(name, step)
        return () => {}
      }
      waiting.set(name, step)
      return () => waiting.delete(name)
    },
    /** Runs all steps once, one after another, in the order in which they joined. */
    async run(): Promise<void> {
      if (hasBegun) return
      hasBegun = true
      for (const [name, step] of waiting) {
        await nextTurn()
        await runStep(name, step)
      }
      waiting.clear()
    },
  }
}
