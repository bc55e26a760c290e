import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { mkdir, readdir, rm, rmdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isProcessRunning } from '@marnu/host-files/processes'
import type { Download, Page } from 'playwright-core'
import { errorCode, errorText } from '../../foundation/errorCode'
import { whileCopied } from '../downloadUse'
import { soundName } from '../view/downloads'

const MAX_RECENT_ARTIFACTS = 50
const MAX_RETAINED_ARTIFACT_BYTES = 2 * 1024 ** 3

export interface Artifact {
  readonly id: string
  readonly url: string
  readonly suggestedFilename: string
  readonly path: string
  readonly bytes: number
}

interface Capture {
  readonly page: Page
  readonly file: Promise<Artifact>
}

/** Keeps the latest files that pages gave, as <root>/<session>/<one for each>/<file>. They end with this process. */
export class Artifacts {
  readonly #root: string
  readonly #listeners = new Set<(capture: Capture) => void>()
  readonly #running = new Set<Download>()
  #recent: (Artifact & { readonly sessionId: string })[] = []

  constructor(root: string) {
    this.#root = root
    reclaimStaleProcessRoots(path.dirname(root)).catch(() => {}) // they are tried again at the next start
  }

  /** Saves what the page gives from now on. `onBegun` hears of each right away. */
  watch(page: Page, sessionId: string, onBegun: (file: Promise<Artifact>) => void = () => {}): void {
    page.on('download', (download) => {
      const file = this.#save(download, sessionId)
      file.catch(() => {}) // it is told to whoever waits for it
      onBegun(file)
      for (const listener of this.#listeners) listener({ page, file })
    })
  }

  /** The next file of a page. It has to begin in time, and then takes as long as it takes. */
  expect(page: Page, timeout: number): { readonly file: Promise<Artifact>; cancel(): void } {
    const over = new AbortController()
    const next = new Promise<Capture>((resolve) => {
      const hear = (capture: Capture) => {
        if (capture.page === page) resolve(capture)
      }
      this.#listeners.add(hear)
      over.signal.addEventListener('abort', () => this.#listeners.delete(hear))
    })
    const late = wait(timeout, undefined, { signal: over.signal }).then(() => {
      throw new Error('Timeout waiting for download')
    })
    const file = Promise.race([next, late]).then((capture) => capture.file)
    file.catch(() => {}) // as above
    return { file, cancel: () => over.abort() }
  }

  list(sessionId: string): readonly Artifact[] {
    return this.#recent.filter((one) => one.sessionId === sessionId).map(({ sessionId: _, ...about }) => about)
  }

  /** At once: the process ends. */
  dispose(): void {
    for (const download of this.#running) download.cancel().catch(() => {}) // it ends with the browser
    rmSync(this.#root, { recursive: true, force: true })
  }

  async #save(download: Download, sessionId: string): Promise<Artifact> {
    const id = randomUUID()
    const suggestedFilename = soundName(download.suggestedFilename())
    const folder = path.join(this.#root, sessionId, id)
    const file = path.join(folder, suggestedFilename)
    this.#running.add(download)
    try {
      await whileCopied(download, async () => {
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await download.saveAs(file)
      })
      const { size: bytes } = await stat(file)
      const artifact = { id, url: download.url(), suggestedFilename, path: file, bytes }
      this.#recent.push({ ...artifact, sessionId })
      await this.#trimRecent()
      return artifact
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw new Error(`The download failed: ${(await download.failure().catch(() => null)) ?? errorText(error)}`)
    } finally {
      this.#running.delete(download)
    }
  }

  /** The newest one stays, however large it is. */
  async #trimRecent(): Promise<void> {
    const total = () => this.#recent.reduce((sum, { bytes }) => sum + bytes, 0)
    const dropped: Artifact[] = []
    while (
      this.#recent.length > 1 &&
      (this.#recent.length > MAX_RECENT_ARTIFACTS || total() > MAX_RETAINED_ARTIFACT_BYTES)
    ) {
      dropped.push(...this.#recent.splice(0, 1))
    }
    await Promise.all(dropped.map(({ path: file }) => removeArtifactFile(file)))
  }
}

/** The file, and the folders that are empty without it. */
async function removeArtifactFile(file: string): Promise<void> {
  await rm(file, { force: true })
  for (const folder of [path.dirname(file), path.dirname(path.dirname(file))]) {
    try {
      await rmdir(folder)
    } catch (error) {
      if (errorCode(error) === 'ENOTEMPTY' || errorCode(error) === 'ENOENT') return
      throw error
    }
  }
}

/** Removes the folders "process-<id>" of processes that ended without doing so. */
export async function reclaimStaleProcessRoots(root: string): Promise<void> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  await Promise.all(
    entries.map(async (entry) => {
      const id = Number(/^process-(\d+)$/.exec(entry.name)?.[1])
      if (!entry.isDirectory() || !Number.isSafeInteger(id) || id === process.pid || isProcessRunning(id)) return
      await rm(path.join(root, entry.name), { recursive: true, force: true })
    }),
  )
}
