import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { UnsavedText } from '@marnu/maker-shared/channels'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'

const storedText = z.object({
  /** Whoever looks into the folder can tell which file it is. */
  file: z.string(),
  text: z.string(),
  version: z.string().nullable(),
})

/** Keeps what was written in the editor until it is saved, whatever becomes of the window. */
export function createUnsavedTexts(folder: () => string) {
  const inOrder = createKeyedQueue()

  async function readAll(): Promise<readonly z.infer<typeof storedText>[]> {
    const names = await fs.readdir(folder()).catch(() => []) // nothing was ever kept
    const texts = await Promise.all(
      names.filter((name) => name.endsWith('.json')).map((name) => fs.readFile(path.join(folder(), name), 'utf8')),
    )
    return texts.map((text) => storedText.parse(JSON.parse(text)))
  }
  const placeOf = (file: string) => path.join(folder(), `${createHash('sha256').update(file).digest('hex')}.json`)

  return {
    /** Null when the file has none. */
    read(file: string): Promise<UnsavedText | null> {
      const place = placeOf(file)
      return inOrder(place, async () => {
        const content = await fs.readFile(place, 'utf8').catch((error) => {
          if (errorCode(error) !== 'ENOENT') throw error
          return null
        })
        if (content === null) return null
        const { text, version } = storedText.parse(JSON.parse(content))
        return { text, version }
      })
    },
    keep,
    /** After a file, or a folder that holds some, was renamed. */
    async move(from: string, to: string): Promise<void> {
      for (const { file, text, version } of await readAll()) {
        if (file !== from && !file.startsWith(from + path.sep)) continue
        await keep(to + file.slice(from.length), { text, version })
        await keep(file, null)
      }
    },
  }

  function keep(file: string, unsaved: UnsavedText | null): Promise<void> {
    const place = placeOf(file)
    return inOrder(place, async () => {
      if (!unsaved) return fs.rm(place, { force: true })
      await fs.mkdir(path.dirname(place), { recursive: true, mode: 0o700 })
      await replaceFileDurably(place, JSON.stringify({ file, ...unsaved }))
    })
  }
}
