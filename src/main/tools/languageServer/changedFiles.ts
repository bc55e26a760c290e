import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { type Event, getEventsSince, type Options, writeSnapshot } from '@parcel/watcher'

const OPTIONS: Options = { ignore: ['**/node_modules/**', '**/.git/**'], backend: 'brute-force' }

/**
 * Tells what has changed in a folder since it was last asked. An agent asks right after it has written, and a watcher would
 * not have heard of that yet.
 */
export class ChangedFiles {
  readonly #folder: string
  readonly #place: Promise<string>
  #asking: Promise<unknown>

  constructor(folder: string) {
    this.#folder = folder
    this.#place = fs.mkdtemp(path.join(os.tmpdir(), 'marnu-changes-'))
    this.#asking = this.#place.then((place) => writeSnapshot(folder, path.join(place, 'now'), OPTIONS))
    // The first who asks hears of it.
    this.#asking.catch(() => undefined)
  }

  take(): Promise<readonly Event[]> {
    const events = this.#asking.then(() => this.#take())
    this.#asking = events
    events.catch(() => undefined)
    return events
  }

  async #take(): Promise<readonly Event[]> {
    const place = await this.#place
    const [now, next] = [path.join(place, 'now'), path.join(place, 'next')]
    if (!(await getEventsSince(this.#folder, now, OPTIONS)).length) return []
    // In this order nothing falls between the two.
    await writeSnapshot(this.#folder, next, OPTIONS)
    const events = await getEventsSince(this.#folder, now, OPTIONS)
    await fs.rename(next, now)
    return events
  }

  async dispose(): Promise<void> {
    await this.#asking.catch(() => undefined)
    await fs.rm(await this.#place, { recursive: true, force: true })
  }
}
