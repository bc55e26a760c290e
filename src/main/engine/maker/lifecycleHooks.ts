import type { Unsubscribe } from '../../../shell/types'
import type { Logger } from '../../foundation/types'
import type { SessionLifecycleHooks } from './types'

type StartContext = Parameters<NonNullable<SessionLifecycleHooks['onBeforeStart']>>[0]

/** What other subsystems do around the life of a session, in the order in which they came. */
export class LifecycleHooks {
  readonly #all = new Set<SessionLifecycleHooks>()
  readonly #pending = new Set<Promise<void>>()
  readonly #logger: Logger

  constructor(logger: Logger) {
    this.#logger = logger
  }

  add(hooks: SessionLifecycleHooks): Unsubscribe {
    this.#all.add(hooks)
    return () => void this.#all.delete(hooks)
  }

  /** The one step that can fail a start. */
  async beforeStart(start: StartContext): Promise<void> {
    for (const hooks of this.#all) await hooks.onBeforeStart?.(start)
  }

  /** Hooks after the fact can't fail a start or a close. */
  run<K extends Exclude<keyof SessionLifecycleHooks, 'onBeforeStart'>>(
    name: K,
    ...args: Parameters<NonNullable<SessionLifecycleHooks[K]>>
  ): void {
    for (const hooks of this.#all) {
      const step = Promise.resolve()
        .then(() => (hooks[name] as ((...all: typeof args) => unknown) | undefined)?.apply(hooks, args))
        .catch((error) => this.#logger.error(`lifecycleHooks.${name} threw`, { error }))
        .then(() => void this.#pending.delete(step))
      this.#pending.add(step)
    }
  }

  /** What was begun until now has ended. */
  async settled(): Promise<void> {
    await Promise.all(this.#pending)
  }
}
