/*
 * Copies the skills that plug-ins bring into folders of the app, and links those copies into the
 * terminal folders on request. `list` asks `find` what there is, copies what it has to and reports
 * the folder of each copy; `setInTerminals` takes such a folder, so the skill must have been
 * placed before. Both pass through one work queue, since both touch the same copies, links and
 * records. The records on disk keep the links across restarts, while the sources of the copies are
 * known in memory only.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { isSkillName } from '@marnu/maker-shared/skillNames'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { SkillError } from './refusal'
import { readFiles, writeFiles } from './skillFiles'
import { leadsTo, makeLinks, removeLinks, requireFreePlaces } from './skillLinks'
import type { SkillPlaces } from './skillPlaces'
import { SkillRecords } from './skillRecords'
import type { FindPluginSkills, PluginSkill } from './types'

export interface PluginSkillsOptions {
  readonly places: SkillPlaces
  readonly find: FindPluginSkills
  readonly terminalFolders: () => Promise<readonly string[]>
  readonly log: Pick<Logger, 'warn'>
}

interface PlacedSkill {
  readonly folder: string
  readonly plugin: string
  readonly isInTerminals: boolean
}

/**
 * The skills of plug-ins. Each lies in the same folder for all versions of its plug-in, so that switches and links of the
 * user's stay with it.
 */
export class PluginSkills {
  readonly #options: PluginSkillsOptions
  readonly #records: SkillRecords
  readonly #inOrder = createWorkQueue()
  /** By folder: what it was copied from. */
  readonly #copied = new Map<string, string>()

  constructor(options: PluginSkillsOptions) {
    this.#options = options
    this.#records = new SkillRecords(options.places.ofPluginRecords)
  }

  /** Those that agents get in a folder; without one all. Names that others have already are left out. */
  list(taken: readonly string[], workingDir?: string): Promise<readonly PlacedSkill[]> {
    return this.#inOrder(async () => {
      const { find, log } = this.#options
      let found: readonly PluginSkill[]
      try {
        found = await find(workingDir)
      } catch (error) {
        log.warn('the skills of plug-ins are missing', { error: errorText(error) })
        return []
      }
      // An answer for one working folder may lack skills that are used elsewhere, so it clears
      // nothing away. A failed search has returned by now and can't pass for an empty one, which
      // would delete every copy.
      if (workingDir === undefined) await this.#forgetOthers(found)
      const names = new Set(taken)
      const placed: PlacedSkill[] = []
      for (const skill of found) {
        if (!isSkillName(skill.name) || names.has(skill.name)) continue
        // Claimed before the copy is made: of two skills with one name the first found wins, and
        // the second doesn't step in when copying the first fails.
        names.add(skill.name)
        try {
          const folder = await this.#place(skill)
          placed.push({ folder, plugin: skill.plugin, isInTerminals: await this.#isInTerminals(folder) })
        } catch (error) {
          log.warn('a skill of a plug-in is missing', { name: skill.name, error: errorText(error) })
        }
      }
      return placed
    })
  }

  linksTo(folder: string): readonly string[] {
    return this.#records.read(this.#recordOf(folder))?.links ?? []
  }

  setInTerminals(folder: string, isThere: boolean): Promise<void> {
    return this.#inOrder(async () => {
      if (!(await isReachable(folder))) throw new SkillError('gone')
      // The app's own links have to go first, or the check for free places below would take them
      // for somebody else's.
      await this.#unlink(folder)
      if (!isThere) return
      const folders = await this.#options.terminalFolders()
      const links = folders.map((at) => path.join(at, path.basename(folder)))
      await requireFreePlaces(links)
      // Known before they are there: none is ever left behind.
      this.#records.change(this.#recordOf(folder), { links })
      try {
        await makeLinks(links, folder)
      } catch (error) {
        // Some links may be there and others not. Those that don't lead to the folder are passed
        // over, so a half-made set can be undone from the full record.
        await this.#unlink(folder)
        throw error
      }
    })
  }

  async #place({ key, name, source }: PluginSkill): Promise<string> {
    const folder = path.join(this.#options.places.ofPlugins, key, name)
    // The map is empty after a start, so each skill is copied afresh once. A new version has
    // another source and is copied over the old one at the same path, where links still find it.
    if (this.#copied.get(folder) === source && (await isReachable(folder))) return folder
    // Beside the plug-ins' folders, so that the rename stays within one file system. One left by a
    // crash belongs to no known key and goes with the next full `list`.
    const staged = path.join(this.#options.places.ofPlugins, `.new-${randomUUID()}`)
    try {
      await writeFiles(staged, await readFiles(source))
      await fs.rm(folder, { recursive: true, force: true })
      await fs.mkdir(path.dirname(folder), { recursive: true })
      await fs.rename(staged, folder)
    } finally {
      await fs.rm(staged, { recursive: true, force: true })
    }
    this.#copied.set(folder, source)
    return folder
  }

  /** What belonged to plug-ins that are gone, or to another owner's. A link that can't be taken away holds up nothing. */
  async #forgetOthers(found: readonly PluginSkill[]): Promise<void> {
    const { places, log } = this.#options
    const kept = new Set(found.map(({ key, name }) => path.join(places.ofPlugins, key, name)))
    for (const record of this.#records.names()) {
      // With the record `a--b--wave` the last pair is at 4, which gives the key `a--b` and the
      // name `wave`.
      const end = record.lastIndexOf('--')
      const folder = path.join(places.ofPlugins, record.slice(0, end), record.slice(end + 2))
      if (kept.has(folder)) continue
      // If this fails, the record stays too, as it is removed after the links, and the next full
      // `list` tries again.
      await this.#unlink(folder).catch((error) =>
        log.warn('a link to a skill of a plug-in stays', { folder, error: errorText(error) }),
      )
    }
    for (const key of await fs.readdir(places.ofPlugins).catch(() => [])) {
      const at = path.join(places.ofPlugins, key)
      for (const name of await fs.readdir(at).catch(() => [])) {
        const folder = path.join(at, name)
        if (!kept.has(folder)) await fs.rm(folder, { recursive: true, force: true })
      }
      if (!found.some((skill) => skill.key === key)) await fs.rm(at, { recursive: true, force: true })
    }
  }

  async #isInTerminals(folder: string): Promise<boolean> {
    const links = this.linksTo(folder)
    const intact = await Promise.all(links.map((link) => leadsTo(link, folder)))
    // `every` is true for an empty list, so a skill without links needs the check of the length.
    return intact.length > 0 && intact.every(Boolean)
  }

  async #unlink(folder: string): Promise<void> {
    await removeLinks(this.linksTo(folder), folder)
    this.#records.remove(this.#recordOf(folder))
  }

  /** No name of a skill has two hyphens in a row, so the last ones part it from the key. */
  #recordOf(folder: string): string {
    return `${path.basename(path.dirname(folder))}--${path.basename(folder)}`
  }
}
