import type { OpenProcess } from './connection'

interface Link<Open> {
  readonly opened: Promise<Open>
  open?: Open
}

/** The one process that a conversation has at a time, or none. What an earlier one still says counts no more. */
export class ProcessLink<Open extends OpenProcess<never>> {
  readonly #open: (isCurrent: () => boolean) => Promise<Open>
  #link: Link<Open> | undefined
  #isStale = false
  /** Until then an earlier process may still write to the record of the conversation. */
  #dropped: Promise<unknown> = Promise.resolve()

  constructor(open: (isCurrent: () => boolean) => Promise<Open>) {
    this.#open = open
  }

  /** What the process was started with has changed: the next turn needs another one. */
  get isStale(): boolean {
    return this.#isStale || (this.#link?.open?.isOutdated() ?? false)
  }

  markStale(): void {
    this.#isStale = this.#link !== undefined
  }

  /** The process, once it runs. */
  get current(): Open | undefined {
    return this.#link?.open
  }

  /** The process, if one runs or is being started. */
  async opened(): Promise<Open | undefined> {
    return this.#link?.opened.catch(() => undefined)
  }

  /** The process; it is started when there is none. */
  connect(): Promise<Open> {
    this.#link ??= this.#start()
    return this.#link.opened
  }

  #start(): Link<Open> {
    this.#isStale = false
    const isCurrent = () => this.#link === link
    const link: Link<Open> = {
      opened: this.#dropped
        .then(() => this.#open(isCurrent))
        .then(
          async (open) => {
            link.open = open
            if (isCurrent()) return open
            await open.connection.close()
            throw new DOMException('aborted', 'AbortError')
          },
          (error) => {
            if (isCurrent()) this.#link = undefined
            throw error
          },
        ),
    }
    // Whoever waits for it hears of the failure.
    link.opened.catch(() => undefined)
    return link
  }

  /** It has ended by itself. */
  forget(): void {
    this.#link = undefined
  }

  /** Ends it, also one that is just being started, or one that works. */
  async drop(isWorking: boolean): Promise<void> {
    const link = this.#link
    this.#link = undefined
    const closed = link?.open?.connection.close(isWorking)
    this.#dropped = Promise.allSettled([this.#dropped, closed])
    await closed
  }
}
