import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireString } from '../../foundation/arguments'
import { FILE_IDLE_MS, MAX_OPEN_FILES } from './limits'
import type { PartCaller } from './types'

interface Kept<T> {
  readonly peer: string
  readonly value: Promise<T>
  idle: NodeJS.Timeout | undefined
  forget(): void
}

/**
 * What devices have open here, by tickets that they name themselves: so they can end what they never got an answer about. Each
 * ends when its device says so, is shut out, or isn't heard of any more.
 */
export class OpenFiles<T> {
  readonly #kept = new Map<string, Kept<T>>()
  readonly #end: (value: T) => unknown
  constructor(end: (value: T) => unknown) {
    this.#end = end
  }

  /** Asked again, it answers the same. */
  begin({ deviceId: peer, shutOut }: PartCaller, ticket: unknown, make: () => Promise<T>): Promise<T> {
    const key = keyOf(peer, ticket)
    const known = this.#kept.get(key)
    if (known) return known.value
    const own = [...this.#kept.values()].filter((kept) => kept.peer === peer)
    if (own.length >= MAX_OPEN_FILES) throwIpcError('DEVICE_BUSY', 'too many files are on their way')
    const value = make()
    const end = () => this.end(peer, ticket)
    const kept = { peer, value, idle: undefined, forget: () => shutOut?.removeEventListener('abort', end) }
    this.#kept.set(key, kept)
    shutOut?.addEventListener('abort', end, { once: true })
    if (shutOut?.aborted) end()
    else this.#wait(kept, end)
    value.catch(() => {
      if (this.#kept.get(key) === kept) end()
    })
    return value
  }

  /** Nobody gets what another device has open. */
  find(peer: string, ticket: unknown): Promise<T> {
    const kept = this.#kept.get(keyOf(peer, ticket))
    if (!kept) return throwIpcError('NOT_FOUND', 'this transfer has ended')
    this.#wait(kept, () => this.end(peer, ticket))
    return kept.value
  }

  end(peer: string, ticket: unknown): void {
    const key = keyOf(peer, ticket)
    const kept = this.#kept.get(key)
    if (!kept) return
    this.#kept.delete(key)
    clearTimeout(kept.idle)
    kept.forget()
    kept.value.then(this.#end, () => {}) // there is nothing to end
  }

  dispose(): void {
    for (const key of [...this.#kept.keys()]) {
      const [peer, ticket] = JSON.parse(key)
      this.end(peer, ticket)
    }
  }

  #wait(kept: Kept<T>, end: () => void): void {
    clearTimeout(kept.idle)
    kept.idle = setTimeout(end, FILE_IDLE_MS).unref()
  }
}

const keyOf = (peer: string, ticket: unknown): string =>
  JSON.stringify([peer, requireString(ticket, 'ticket', { maxLength: 100 })])
