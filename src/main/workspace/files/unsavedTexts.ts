import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { UnsavedText } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import * as z from 'zod'
import type { Accounts } from '../../accounts'
import { errorCode } from '../../foundation/errorCode'

const storedText = z.object({
  /** Whoever looks into the folder can tell which file it is. */
  file: z.string(),
  text: z.string(),
  version: z.string().nullable(),
})

/** Those of the current data owner. */
export const createOwnersUnsavedTexts = (accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerDir'>) =>
  createUnsavedTexts(() => {
    const owner = accounts.getActiveAppSession().dataOwnerId
    if (owner === null) return throwIpcError('PRECONDITION_FAILED', 'no data owner is active')
    return path.join(accounts.ownerDir(owner), 'unsaved-files')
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
    /**
     * Copies the texts below one folder to the same files below another one. Those are left behind for which that has text
     * of its own. `settle` removes the ones that are too many, once it is clear where the work goes on.
     */
    async carry(from: string, to: string) {
      const all = await readAll()
      const own = new Map(all.map(({ file, text }) => [file, text]))
      const below = all.filter(({ file }) => file.startsWith(from + path.sep))
      const targetOf = (file: string) => to + file.slice(from.length)
      const isFree = ({ file, text }: (typeof all)[number]) => (own.get(targetOf(file)) ?? text) === text
      const carried = below.filter(isFree)
      for (const { file, text, version } of carried) await keep(targetOf(file), { text, version })
      return {
        leftBehind: below.filter((one) => !isFree(one)).map(({ file }) => path.relative(from, file)),
        async settle(hasMoved: boolean) {
          for (const { file } of carried) {
            if (hasMoved) await keep(file, null)
            else if (!own.has(targetOf(file))) await keep(targetOf(file), null)
          }
        },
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
