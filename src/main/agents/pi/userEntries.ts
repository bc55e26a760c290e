import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { PiEntry } from './protocol'
import type { PiRpcProcess } from './rpc/rpcProcess'

type Link = (entryId: string) => void

/** Tells whoever sent a message under which id pi has written it down. */
export class UserEntryLinks {
  readonly #log: Pick<Logger, 'warn'>
  #waiting: Link[] = []
  #lastEntryId: unknown

  constructor(log: Pick<Logger, 'warn'>) {
    this.#log = log
  }

  add(link: Link): void {
    this.#waiting.push(link)
  }

  /** The turn is over: what is not written by now never will be. */
  forget(): void {
    this.#waiting = []
  }

  /** pi has just written a message of the user, and will answer with it. */
  async noteWritten(rpc: PiRpcProcess | undefined): Promise<void> {
    const link = this.#waiting.shift()
    if (!link || !rpc) return
    try {
      const since = this.#lastEntryId ? { since: this.#lastEntryId } : {}
      const { data } = await rpc.request({ type: 'get_entries', ...since })
      const entries = (Array.isArray(data?.entries) ? data.entries : []) as readonly PiEntry[]
      const entryId = entries.findLast(({ message }) => message?.role === 'user')?.id
      this.#lastEntryId = data?.leafId
      if (entryId) link(entryId)
      else this.#log.warn('pi user-entry id was not observable after prompt acceptance')
    } catch (error) {
      this.#log.warn('pi user-entry link callback failed (non-fatal)', { error: errorText(error) })
    }
  }
}
