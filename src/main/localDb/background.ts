import { AsyncLocalStorage } from 'node:async_hooks'

const background = new AsyncLocalStorage<true>()

/** Whatever the task asks of the database, however deep inside, lets the user's own requests go first. */
export function runAsBackgroundDbWork<T>(task: () => T): T {
  return background.run(true, task)
}

export function isBackgroundDbRpc(): boolean {
  return background.getStore() === true
}
