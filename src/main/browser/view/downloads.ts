import fs from 'node:fs/promises'
import path from 'node:path'
import type { ViewNews } from '@marnu/maker-shared/webBrowserView'
import type { Download } from 'playwright-core'
import { whileCopied } from '../downloadUse'

// biome-ignore lint/suspicious/noControlCharactersInRegex: none of them belongs into a name
const UNSOUND = /[\u0000-\u001f<>:"|?*]/g
let count = 0

/** Saves a file under the name that the site has given it, beside what has that name already. */
export async function keepDownload(download: Download, folder: string, tell: (news: ViewNews) => void): Promise<void> {
  const id = ++count
  const name = soundName(download.suggestedFilename())
  const news = { type: 'download', id, name } as const
  tell({ ...news, state: 'running', path: '' })
  try {
    const kept = await whileCopied(download, async () => copyBeside(await download.path(), folder, name))
    tell({ ...news, name: path.basename(kept), state: 'done', path: kept })
  } catch {
    tell({ ...news, state: 'failed', path: '' })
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
