import fs from 'node:fs/promises'
import path from 'node:path'
import type { ViewNews } from '@marnu/maker-shared/webBrowserView'
import type { Download } from 'playwright-core'
import { whileCopied } from '../downloadUse'

// biome-ignore lint/suspicious/noControlCharactersInRegex: none of them belongs into a name
const UNSOUND = /[\u0000-\u001f<>:"|?*]/g
/** They lie on the disk meanwhile. */
const MOST_WAITING = 100
let count = 0

/** Saves a file under the name that the site has given it, beside what has that name already. */
export async function keepDownload(
  download: Download,
  folder: string,
  tell: (news: ViewNews) => void,
  isWanted: Promise<boolean> | true = true,
): Promise<void> {
  const id = ++count
  const name = soundName(download.suggestedFilename())
  const news = { type: 'download', id, name } as const
  await whileCopied(download, async () => {
    if (!(await isWanted)) return
    tell({ ...news, state: 'running', path: '' })
    try {
      const kept = await copyBeside(await download.path(), folder, name)
      tell({ ...news, name: path.basename(kept), state: 'done', path: kept })
    } catch {
      tell({ ...news, state: 'failed', path: '' })
    }
  })
}

/** A click brings one file. Whether the user wants more than that, they say themselves. */
export class FurtherFiles {
  readonly #tellCount: (count: number) => void
  #next: 'kept' | 'asked' | 'all' | 'none' = 'kept'
  #waiting: ((isWanted: boolean) => void)[] = []

  constructor(tellCount: (count: number) => void) {
    this.#tellCount = tellCount
  }

  /** The user has clicked, or pressed a key. */
  noteInput(): void {
    this.#next = 'kept'
  }

  isWanted(): Promise<boolean> | true {
    if (this.#next === 'all') return true
    if (this.#next === 'none' || this.#waiting.length >= MOST_WAITING) return Promise.resolve(false)
    if (this.#next === 'kept') {
      this.#next = 'asked'
      return true
    }
    return new Promise((resolve) => {
      this.#waiting.push(resolve)
      this.#tellCount(this.#waiting.length)
    })
  }

  answer(isWanted: boolean): void {
    this.#next = isWanted ? 'all' : 'none'
    for (const resolve of this.#waiting.splice(0)) resolve(isWanted)
    this.#tellCount(0)
  }
}

/** A name alone, which every file system takes and no desktop starts by itself. */
export function soundName(suggested: string): string {
  const [last = ''] = suggested.split(/[\\/]/).slice(-1)
  const name = last
    .replace(UNSOUND, '_')
    .replace(/^[.\s]+/, '')
    .trimEnd()
  const { name: stem, ext } = path.parse(name)
  return stem ? stem.slice(0, 150) + ext.slice(0, 30) : 'download.bin'
}

/** Answers where it lies now. */
export async function copyBeside(file: string, folder: string, name: string): Promise<string> {
  await fs.mkdir(folder, { recursive: true })
  const { name: stem, ext } = path.parse(name)
  for (let number = 0; ; number++) {
    const target = path.join(folder, number ? `${stem} (${number})${ext}` : name)
    try {
      await fs.copyFile(file, target, fs.constants.COPYFILE_EXCL)
      return target
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
