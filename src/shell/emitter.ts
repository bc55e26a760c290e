/*
 * Keeps a set of functions for each event and calls them synchronously; on returns the function
 * that removes the listener again.
 */
import type { Unsubscribe } from './types'

type Listeners<E> = { [K in keyof E]?: Set<E[K]> }

/** Listeners by event, called in the order in which they came. */
export class Emitter<E extends { [K in keyof E]: (...args: never[]) => void }> {
  readonly #listeners: Listeners<E> = {}

  on<K extends keyof E>(event: K, listener: E[K]): Unsubscribe {
    const listeners: Set<E[K]> = this.#listeners[event] ?? new Set()
    this.#listeners[event] = listeners
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  emit<K extends keyof E>(event: K, ...args: Parameters<E[K]>): void {
    // Goes through a copy, so listeners added during the call wait for the next one.
    for (const listener of [...(this.#listeners[event] ?? [])]) listener(...args)
  }
}
