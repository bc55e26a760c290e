import type { LocalRuntimeStatus } from '@marnu/maker-shared/channels/localModels'
import { reasonOf } from './reasonOf'

export interface Starter {
  /** Whoever asks meanwhile waits for the same start. */
  start(): Promise<void>
  isStarting(): boolean
  /** Why the last start has failed. */
  problem(): LocalRuntimeStatus['problem']
  /** With another program the reason holds no longer. */
  forgetProblem(): void
}

export function createStarter(launch: () => Promise<void>): Starter {
  let starting: Promise<void> | undefined
  let problem: LocalRuntimeStatus['problem']

  async function attempt(): Promise<void> {
    try {
      await launch()
      problem = undefined
    } catch (error) {
      problem = { code: 'start-failed', detail: reasonOf(error) }
      throw error
    } finally {
      starting = undefined
    }
  }
  return {
    start() {
      starting ??= attempt()
      return starting
    },
    isStarting: () => starting !== undefined,
    problem: () => problem,
    forgetProblem() {
      problem = undefined
    },
  }
}
