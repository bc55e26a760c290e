import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { SkillDraft } from '@marnu/maker-shared/channels'
import { isSkillName } from '@marnu/maker-shared/skillNames'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode } from '../foundation/errorCode'
import { withCrossProcessLock } from '../foundation/locks'
import type { SkillActivation } from './activation'
import { parseSkill, readPackage, withDraft } from './package'
import { SkillError } from './refusal'
import { fingerprintOf, readFiles, type SkillFile, writeFiles } from './skillFiles'
import { leadsTo, makeLinks, removeLinks, requireFreePlaces } from './skillLinks'
import type { SkillPlaces } from './skillPlaces'
import { type HubOrigin, isSameHub, type SkillRecord, SkillRecords } from './skillRecords'

const NEW = '.new-'
const OLD = '.old-'
const GONE = '.gone-'
const MAX_REPLACED = 3

export interface KeptSkillsOptions {
  readonly places: SkillPlaces
  readonly activation: SkillActivation
  /** The folders in which the agents look for the user's skills when they run in a terminal. */
  readonly terminalFolders: () => Promise<readonly string[]>
  /** The app has one of its own by this name. */
  readonly isReserved: (name: string) => Promise<boolean>
}

/**
 * The user's skills that the app keeps for all agents. Each is complete or not there: a new state is written beside the old
 * one and then takes its place.
 */
export class KeptSkills {
  readonly records: SkillRecords
  readonly #options: KeptSkillsOptions
  readonly #folder: string
  readonly #inOrder = createWorkQueue()

  constructor(options: KeptSkillsOptions) {
    this.#options = options
    this.#folder = options.places.kept
    this.records = new SkillRecords(options.places.records)
  }

  /** Waits for a change, so that no skill is missed that is just being replaced. */
  async names(): Promise<readonly string[]> {
    const names = await this.#inOrder(() => namesIn(this.#folder))
    return names.filter(isSkillName)
  }

  folderOf = (name: string): string => path.join(this.#folder, name)

  /** The agents find it by themselves. */
  async isInTerminals(name: string, links = this.records.read(name)?.links ?? []): Promise<boolean> {
    const intact = await Promise.all(links.map((link) => leadsTo(link, this.folderOf(name))))
    return intact.length > 0 && intact.every(Boolean)
  }

  create(draft: SkillDraft): Promise<void> {
    return this.#change(async () => {
      await this.#requireFree(draft.name)
      await this.#put(draft.name, withDraft({ files: [], fields: {} }, draft))
    })
  }

  save(name: string, draft: SkillDraft): Promise<void> {
    return this.#change(async () => {
      const folder = await this.#require(name)
      if (draft.name !== name) {
        await this.#requireFree(draft.name)
        if (await this.isInTerminals(name)) await requireFreePlaces(await this.#linksOf(draft.name))
      }
      await this.#put(draft.name, withDraft(parseSkill(await readFiles(folder), name), draft))
      if (draft.name !== name) await this.#leave(name, draft.name)
    })
  }

  importFrom(source: string, name: string, replaces: boolean): Promise<void> {
    return this.#change(async () => {
      if (!replaces || !(await this.#has(name))) await this.#requireFree(name)
      await this.#fetch(source, name, { source: path.resolve(source), hub: undefined })
    })
  }

  update(name: string, replacesChanges: boolean): Promise<void> {
    return this.#change(async () => {
      await this.#require(name)
      const { source } = this.records.read(name) ?? {}
      if (!source) throw new SkillError('gone')
      if (!replacesChanges && (await this.#isChanged(name))) throw new SkillError('changed-here')
      await this.#fetch(source, name, { source })
    })
  }

  /** Takes in an archive from a hub. What is there already stays, unless it is an earlier version as it was installed. */
  install(archive: string, name: string, hub: HubOrigin, replaces: boolean): Promise<void> {
    return this.#change(async () => {
      if (!(await this.#has(name))) await this.#requireFree(name)
      else if (!replaces) {
        if (!isSameHub(this.records.read(name)?.hub, hub)) throw new SkillError('taken')
        if (await this.#isChanged(name)) throw new SkillError('changed-here')
      }
      await this.#fetch(archive, name, { hub, source: undefined })
    })
  }

  /** Notes that a hub has these files of it. They take the place of those that they were made of, unless these have changed. */
  notePublished(name: string, hub: HubOrigin, published: readonly SkillFile[], madeOf: string): Promise<void> {
    return this.#change(async () => {
      const files = await readFiles(await this.#require(name))
      // It counts as unchanged from now on: an update from its source would undo the user's changes without a question.
      const isEdited = fingerprintOf(files) !== this.records.read(name)?.folderHash
      if (fingerprintOf(files) === madeOf) await this.#put(name, published)
      this.records.change(name, { hub, folderHash: fingerprintOf(published), ...(isEdited && { source: undefined }) })
    })
  }

  /** Puts what `next` makes of its files in their place. It gets none where there is no such skill yet. */
  replace(name: string, next: (files: readonly SkillFile[] | undefined) => readonly SkillFile[]): Promise<void> {
    return this.#change(async () => {
      const isThere = await this.#has(name)
      if (!isThere) await this.#requireFree(name)
      await this.#put(name, next(isThere ? await readFiles(this.folderOf(name)) : undefined))
    })
  }

  remove(name: string): Promise<void> {
    return this.#change(async () => {
      const folder = await this.#require(name)
      const key = this.#options.activation.keyOf(folder)
      await this.#forget(name)
      const gone = this.folderOf(`${GONE}${randomUUID()}`)
      await fs.rename(folder, gone)
      await this.#options.activation.forget(key)
      await fs.rm(gone, { recursive: true, force: true })
    })
  }

  setInTerminals(name: string, isThere: boolean): Promise<void> {
    return this.#change(async () => {
      const folder = await this.#require(name)
      await this.#unlink(name)
      if (isThere) await this.#link(name, folder)
    })
  }

  /** Ends what a crash has left half done. */
  async repair(): Promise<void> {
    await this.#change(async () => {})
  }

  /** One change at a time, also of another app on the same data. */
  #change(work: () => Promise<void>): Promise<void> {
    return this.#inOrder(() =>
      withCrossProcessLock(this.#options.places.lock, { label: 'skills' }, async ({ held }) => {
        if (!held) throw new SkillError('busy')
        await this.#endUnfinished()
        await work()
      }),
    )
  }

  async #endUnfinished(): Promise<void> {
    for (const name of await namesIn(this.#folder)) {
      if (name.startsWith(OLD)) await this.#settle(name.slice(OLD.length))
      if (name.startsWith(NEW) || name.startsWith(GONE)) await fs.rm(this.folderOf(name), { recursive: true })
    }
    const names = await namesIn(this.#folder)
    for (const name of this.records.names()) if (!names.includes(name)) await this.#forget(name)
  }

  /** Since it was imported or published. */
  async #isChanged(name: string): Promise<boolean> {
    return fingerprintOf(await readFiles(this.folderOf(name))) !== this.records.read(name)?.folderHash
  }

  async #fetch(source: string, name: string, origin: Pick<SkillRecord, 'source' | 'hub'>): Promise<void> {
    const found = await readPackage(source)
    const files = withDraft(found, { ...found, name })
    await this.#put(name, files)
    this.records.change(name, { ...origin, folderHash: fingerprintOf(files) })
  }

  async #put(name: string, files: readonly SkillFile[]): Promise<void> {
    if (!isSkillName(name)) throw new SkillError('name')
    const staged = this.folderOf(`${NEW}${randomUUID()}`)
    try {
      await writeFiles(staged, files)
      await fs.rename(this.folderOf(name), this.folderOf(`${OLD}${name}`)).catch(unlessMissing)
      await fs.rename(staged, this.folderOf(name))
    } finally {
      await fs.rm(staged, { recursive: true, force: true })
      await this.#settle(name)
    }
  }

  /** The former state comes back where no new one has taken its place, and is kept for a while otherwise. */
  async #settle(name: string): Promise<void> {
    const old = this.folderOf(`${OLD}${name}`)
    const names = await namesIn(this.#folder)
    if (!names.includes(`${OLD}${name}`)) return
    if (!names.includes(name)) return fs.rename(old, this.folderOf(name))
    const replaced = path.join(this.#options.places.replaced, name)
    await fs.mkdir(replaced, { recursive: true })
    await fs.rename(old, path.join(replaced, `${Date.now()}-${randomUUID().slice(0, 8)}`))
    const tooMany = (await namesIn(replaced)).toSorted().slice(0, -MAX_REPLACED)
    for (const one of tooMany) await fs.rm(path.join(replaced, one), { recursive: true, force: true })
  }

  /** All that belongs to the skill goes over to its new name. */
  async #leave(name: string, next: string): Promise<void> {
    const folder = this.folderOf(name)
    const wasInTerminals = await this.isInTerminals(name)
    await this.#options.activation.move(this.#options.activation.keyOf(folder), this.folderOf(next))
    await this.#unlink(name)
    this.records.move(name, next)
    await fs.rm(folder, { recursive: true, force: true })
    if (wasInTerminals) await this.#link(next, this.folderOf(next))
  }

  async #link(name: string, folder: string): Promise<void> {
    const links = await this.#linksOf(name)
    await requireFreePlaces(links)
    // Known before they are there: none is ever left behind.
    this.records.change(name, { links })
    try {
      await makeLinks(links, folder)
    } catch (error) {
      await this.#unlink(name)
      throw error
    }
  }

  async #linksOf(name: string): Promise<readonly string[]> {
    return (await this.#options.terminalFolders()).map((folder) => path.join(folder, name))
  }

  async #unlink(name: string): Promise<void> {
    const { links = [] } = this.records.read(name) ?? {}
    if (!links.length) return
    await removeLinks(links, this.folderOf(name))
    this.records.change(name, { links: [] })
  }

  async #forget(name: string): Promise<void> {
    await this.#unlink(name)
    this.records.remove(name)
  }

  async #require(name: string): Promise<string> {
    if (!(await this.#has(name))) throw new SkillError('gone')
    return this.folderOf(name)
  }

  async #has(name: string): Promise<boolean> {
    return isSkillName(name) && (await namesIn(this.#folder)).includes(name)
  }

  async #requireFree(name: string): Promise<void> {
    if (!isSkillName(name)) throw new SkillError('name')
    if ((await this.#has(name)) || (await this.#options.isReserved(name))) throw new SkillError('taken')
  }
}

async function namesIn(folder: string): Promise<readonly string[]> {
  return (await fs.readdir(folder).catch(unlessMissing)) ?? []
}

function unlessMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error
}
