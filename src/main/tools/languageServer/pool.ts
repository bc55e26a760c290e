import { LanguageClient } from './languageServerClient'

const IDLE_MS = 5 * 60_000
/** A server holds the whole project in its memory. */
const MAX_SERVERS = 3

interface Running {
  readonly client: LanguageClient
  calls: number
  idle?: NodeJS.Timeout
}

/** One language server for each folder, as long as somebody asks it. */
export class LanguageServerPool {
  readonly #program: string
  readonly #running = new Map<string, Running>()

  constructor(program: string) {
    this.#program = program
  }

  /** The client knows all that has been written so far. */
  async use<T>(folder: string, work: (client: LanguageClient) => Promise<T>): Promise<T> {
    for (;;) {
      const running = this.#getOrSpawn(folder)
      running.calls++
      try {
        if (await running.client.catchUp()) return await work(running.client)
        if (this.#running.get(folder) === running) this.#running.delete(folder)
      } finally {
        running.calls--
        if (!running.calls) this.#rest(folder, running)
      }
    }
  }

  async dispose(): Promise<void> {
    const all = [...this.#running.values()]
    this.#running.clear()
    await Promise.all(all.map(end))
  }

  #getOrSpawn(folder: string): Running {
    const known = this.#running.get(folder)
    this.#running.delete(folder)
    const isUsable = known && !known.client.hasEnded
    if (known && !isUsable) void end(known)
    const running = isUsable ? known : { client: new LanguageClient(this.#program, folder), calls: 0 }
    // Whoever was asked last stands last.
    this.#running.set(folder, running)
    clearTimeout(running.idle)
    for (const [other, one] of this.#running) {
      if (this.#running.size <= MAX_SERVERS || one.calls || one === running) continue
      this.#running.delete(other)
      void end(one)
    }
    return running
  }

  /** One that another has taken the place of only ends what it was asked. */
  #rest(folder: string, running: Running): void {
    if (this.#running.get(folder) !== running) return void end(running)
    running.idle = setTimeout(() => {
      this.#running.delete(folder)
      void end(running)
    }, IDLE_MS).unref()
  }
}

function end({ client, idle }: Running): Promise<void> {
  clearTimeout(idle)
  // What can't be removed lies among the temporary files of the system.
  return client.dispose().catch(() => undefined)
}
