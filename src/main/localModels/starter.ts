import type { LocalRuntimeStatus } from '@marnu/maker-shared/channels/localModels'
import { reasonOf } from './reasonOf'

type Found = Pick<LocalRuntimeStatus, 'kind' | 'version' | 'problem'>

export interface Starter {
  /** Whoever asks meanwhile waits for the same start. */
  start(): Promise<void>
  /** What was found, and what the last start has to say to it. One that runs is only asked whether it does. */
  describe(found: Found): Found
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
    describe(found) {
      if (found.kind === 'ready') return found
      const known = found.problem ?? problem
      return { ...found, ...(starting && { kind: 'starting' }), ...(known && { problem: known }) }
    },
    forgetProblem() {
      problem = undefined
    },
  }
}
