import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { isReachable } from '@marnu/host-files/isReachable'
import { installPathOf, parseGhostKey } from '@marnu/maker-shared/ghosts/identity'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { removeTree } from '../../foundation/removeTree'
import type { PackagedFile } from '../packages'
import type { GhostInstallReceipt, Receipts } from './receipts'

const NEW = '.new-'
const OLD = '.old-'

interface Deps {
  readonly contentRoot: string
  readonly stateDir: string
  readonly receipts: Receipts
  /** Removes what belongs to the plug-in elsewhere. It may be asked again for what it has removed. */
  readonly removeData: (key: string) => Promise<void>
}

/**
 * Puts one state of a plug-in into the place of another. A journal covers the change of its files, its skills and its
 * receipt: what a kill has interrupted is either finished or taken back by `recover`. The receipt decides which.
 */
export function createSwap({ contentRoot, stateDir, receipts, removeData }: Deps) {
  const journals = path.join(stateDir, 'journals')
  const journalOf = (key: string) => path.join(journals, `${key}.json`)
  const skillsOf = (key: string, revision = '') => path.join(stateDir, 'skill-snapshots', key, revision)
  const contentOf = (key: string) => {
    const identity = parseGhostKey(key)
    if (!identity) throw new Error(`no key of a plug-in: ${key}`)
    return path.join(contentRoot, ...installPathOf(identity).split('/'))
  }
  const waitingOf = (revision: string) => path.join(contentRoot, `${NEW}${revision}`)
  const formerOf = (revision: string) => path.join(contentRoot, `${OLD}${revision}`)

  async function note(key: string, journal: object): Promise<void> {
    await fs.mkdir(journals, { recursive: true })
    await replaceFileDurably(journalOf(key), JSON.stringify(journal))
    await syncFolder(journals)
  }

  const readJournal = async (key: string) => parseJsonRecord(await fs.readFile(journalOf(key), 'utf8'))

  async function finish(key: string, revision: string): Promise<void> {
    await remove(formerOf(revision), waitingOf(revision))
    const snapshots = await fs.readdir(skillsOf(key)).catch(() => [])
    await remove(...snapshots.filter((name) => name !== revision).map((name) => skillsOf(key, name)))
    await remove(journalOf(key))
  }

  async function takeBack(key: string, revision: string, hasReceipt: boolean): Promise<void> {
    const former = formerOf(revision)
    if (await isReachable(former)) {
      await remove(contentOf(key))
      await fs.rename(former, contentOf(key))
    } else if (!hasReceipt) await remove(contentOf(key))
    await remove(waitingOf(revision), skillsOf(key, revision), journalOf(key))
  }

  async function removeAll(key: string): Promise<void> {
    await receipts.remove(key)
    // A program can have made its files such that they stay. It keeps no keys by that.
    const all = await Promise.allSettled([removeData(key), remove(contentOf(key), skillsOf(key))])
    for (const one of all) if (one.status === 'rejected') throw one.reason
    await remove(journalOf(key))
  }

  async function recoverOne(key: string): Promise<void> {
    const journal = await readJournal(key)
    const revision = String(journal?.revision)
    if (journal?.isRemoval) return removeAll(key)
    const receipt = receipts.read(key)
    return receipt?.revision === revision ? finish(key, revision) : takeBack(key, revision, Boolean(receipt))
  }

  return {
    contentOf,
    skillsOf,
    async put(key: string, receipt: GhostInstallReceipt, files: readonly PackagedFile[]): Promise<void> {
      const { revision, manifest } = receipt
      const content = contentOf(key)
      // It was here before, and not all of it could be removed.
      if ((await readJournal(key).catch(() => undefined))?.isRemoval) await removeAll(key)
      try {
        await writeFiles(waitingOf(revision), files)
        const skills = (manifest.skill?.items ?? []).map(({ dir }) => `${dir}/`)
        const taught = files.filter((file) => skills.some((dir) => file.path.startsWith(dir)))
        if (taught.length) await writeFiles(skillsOf(key, revision), taught)
        await note(key, { revision })
        await fs.mkdir(path.dirname(content), { recursive: true })
        if (await isReachable(content)) await fs.rename(content, formerOf(revision))
        await fs.rename(waitingOf(revision), content)
        await syncFolder(path.dirname(content))
        await receipts.write(key, receipt)
      } catch (error) {
        await takeBack(key, revision, Boolean(receipts.read(key)))
        throw error
      }
      await finish(key, revision).catch(() => {}) // The new one is there. The next start removes what is left of the old one.
    },
    async remove(key: string): Promise<void> {
      await note(key, { isRemoval: true })
      await removeAll(key)
    },
    /** For the start, before anything is listed. Answers why some plug-ins are in no state to be used, by their keys. */
    async recover(): Promise<ReadonlyMap<string, unknown>> {
      const names = (await fs.readdir(journals).catch(() => [])).filter((name) => name.endsWith('.json'))
      const failed = new Map<string, unknown>()
      for (const name of names) {
        const key = name.slice(0, -'.json'.length)
        await recoverOne(key).catch((error) => failed.set(key, error))
      }
      // Those of a kill before there was a journal, and of changes that others have followed.
      const over = failed.size ? [NEW] : [NEW, OLD]
      const left = (await fs.readdir(contentRoot).catch(() => [])).filter((name) =>
        over.some((start) => name.startsWith(start)),
      )
      await remove(...left.map((name) => path.join(contentRoot, name)))
      return failed
    },
  }
}

const remove = (...places: readonly string[]) => Promise.all(places.map(removeTree))

async function writeFiles(folder: string, files: readonly PackagedFile[]): Promise<void> {
  for (const { path: name, bytes, isExecutable } of files) {
    const place = path.join(folder, name)
    await fs.mkdir(path.dirname(place), { recursive: true })
    await fs.writeFile(place, bytes, { flag: 'wx', mode: isExecutable ? 0o755 : 0o644 })
  }
}
