import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import {
  type PiPackage,
  type PiPackageFailure,
  type PiPackageResult,
  piPackageChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { requireBoolean, requireString } from '../../../foundation/arguments'
import { errorCode, errorText } from '../../../foundation/errorCode'
import type { Router } from '../../../foundation/router'
import type { Logger } from '../../../foundation/types'
import { type InspectedPackage, inspectPackage } from './contents'
import { PackageProgramError, PackagePrograms, type PackageProgramsOptions } from './packagePrograms'
import { settingFor } from './packageSetting'
import { kindOf, type PackageSource, readPackageSource } from './packageSources'
import { type Approval, PackageStore, type StoredPackage } from './packageStore'
import { fingerprintOf, listTree, markOfFiles, UnfitTreeError } from './packageTree'
import { findUnmetRequirements } from './requirements'
import { runInstallScripts } from './scripts'

export interface PiPackagesOptions extends Omit<PackageProgramsOptions, 'signal'> {
  readonly runtimeRoot: string
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly log: Logger
}

/**
 * The packages that the user adds to pi. Each lies in a folder of its own with all that it needs: an update is fetched
 * beside it and takes its place when it is whole, and none changes another one.
 */
export class PiPackages {
  readonly #options: PiPackagesOptions
  readonly #store: PackageStore
  readonly #programs: PackagePrograms
  readonly #disposal = new AbortController()
  readonly #stopServing: () => void
  /** One change at a time. */
  readonly #inOrder = createWorkQueue()

  constructor(options: PiPackagesOptions) {
    this.#options = options
    this.#store = new PackageStore(options.runtimeRoot)
    this.#programs = new PackagePrograms({ ...options, signal: this.#disposal.signal })
    void this.#inOrder(() => this.#removeLeftovers()).catch((error) => {
      options.log.warn('leftovers of pi packages stay for now', { error: errorText(error) })
    })
    this.#stopServing = options.router.serve(piPackageChannels, {
      piPackages: {
        list: () => this.list(),
        install: (_caller, source) => this.install(requireString(source, 'source')),
        update: (_caller, id) => this.update(requireString(id, 'id')),
        approve: (_caller, id, fingerprint) =>
          this.approve(requireString(id, 'id'), requireString(fingerprint, 'fingerprint')),
        setEnabled: (_caller, id, isEnabled) =>
          this.setEnabled(requireString(id, 'id'), requireBoolean(isEnabled, 'isEnabled')),
        remove: (_caller, id) => this.remove(requireString(id, 'id')),
      },
    })
  }

  async list(): Promise<readonly PiPackage[]> {
    return Promise.all(this.#store.read().map((entry) => this.#describe(entry)))
  }

  /** Which pi they run with; unknown when it doesn't say. */
  piVersion(): Promise<string | undefined> {
    return this.#programs.piVersion(this.#store.folder)
  }

  /** The installed package that somebody names: as it was asked for, or by its own name. */
  async find(text: string, folder?: string): Promise<PiPackage | undefined> {
    const source = readPackageSource(text, folder)
    const identity = typeof source === 'string' ? undefined : source.identity
    const id = this.#store.read().find((entry) => entry.identity === identity)?.id
    return (await this.list()).find((found) => found.id === id || found.name === text)
  }

  async install(text: string, folder?: string): Promise<PiPackageResult> {
    const source = readPackageSource(text, folder)
    if (typeof source === 'string') return { ok: false, failure: source }
    return this.#change(() => {
      const former = this.#store.read().find(({ identity }) => identity === source.identity)
      return this.#fetch(source, former)
    })
  }

  async update(id: string): Promise<PiPackageResult> {
    return this.#change(() => {
      const former = this.#find(id)
      const source = readPackageSource(former.source)
      if (typeof source === 'string') throw new PackageProgramError(source, former.source)
      return this.#fetch(source, former)
    })
  }

  /** Lets run what the user has seen, and only that. */
  async approve(id: string, fingerprint: string): Promise<PiPackageResult> {
    return this.#change(async () => {
      const entry = this.#find(id)
      const seen = await this.#look(entry)
      // In another window, a moment ago.
      if (entry.fetched === fingerprint && entry.approved?.fingerprint === seen.fingerprint) return entry
      if (seen.fingerprint !== fingerprint) throw new PackageProgramError('changed-meanwhile', '')
      const kind = kindOf(entry.source)
      const place = this.#store.placeOf(entry)
      if (kind !== 'local') await runInstallScripts(this.#programs, place, kind)
      await this.#tryToLoad(place, kind)
      // What its scripts have written into a folder of ours belongs to it. In the user's own others may write, too.
      return { ...entry, approved: kind === 'local' ? seen : await this.#look(entry), isEnabled: true }
    })
  }

  async setEnabled(id: string, isEnabled: boolean): Promise<void> {
    await this.#queue(async () => this.#store.put({ ...this.#find(id), isEnabled }))
  }

  async remove(id: string): Promise<void> {
    await this.#queue(async () => {
      const entry = this.#find(id)
      this.#store.remove(id)
      if (entry.home) await this.#removeFolder(entry.home)
    })
  }

  async dispose(): Promise<void> {
    this.#stopServing()
    this.#disposal.abort()
    await this.#inOrder(() => {})
  }

  #find(id: string): StoredPackage {
    return this.#store.read().find((entry) => entry.id === id) ?? throwIpcError('NOT_FOUND', 'no such package')
  }

  /** Stores what the work answers. When it fails, everything is as it was. */
  async #change(work: () => Promise<StoredPackage>): Promise<PiPackageResult> {
    try {
      const entry = await this.#queue(async () => {
        const changed = await work()
        this.#store.put(changed)
        return changed
      })
      return { ok: true, package: await this.#describe(entry) }
    } catch (error) {
      const failure = failureOf(error)
      if (!failure) throw error
      const detail = errorText(error)
      this.#options.log.warn('a pi package was not changed', { failure, detail })
      return { ok: false, failure, ...(detail && { detail }) }
    }
  }

  async #queue<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await this.#inOrder(work)
    } finally {
      // What has failed has still found or left something else than the pages know.
      this.#options.router.push(piPackageChannels.piPackages.onChanged, undefined)
    }
  }

  /** Brings the package here, without running anything of it. */
  async #fetch(source: PackageSource, former: StoredPackage | undefined): Promise<StoredPackage> {
    if (source.kind === 'local') return this.#enter(source, { home: null, place: source.source }, former)
    const home = randomUUID()
    const folder = path.join(this.#store.folder, home)
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    try {
      const place = path.relative(this.#store.folder, await this.#programs.fetch(source.source, folder))
      const entry = await this.#enter(source, { home, place }, former)
      if (entry.home !== home) await this.#removeFolder(home)
      return entry
    } catch (error) {
      await this.#removeFolder(home)
      throw error
    }
  }

  async #enter(
    { kind, source, identity }: PackageSource,
    where: Pick<StoredPackage, 'home' | 'place'>,
    former: StoredPackage | undefined,
  ): Promise<StoredPackage> {
    const { contents } = await inspectPackage(this.#store.placeOf(where), kind)
    const { extensions, scripts, skills, prompts } = contents
    if (!extensions.length && !skills.length && !prompts.length) throw new PackageProgramError('nothing-for-pi', '')
    const { fingerprint: fetched } = await this.#look(where)
    // The same once more: what its scripts have made of it stays.
    if (former?.fetched === fetched && (await this.#isUntouched(former))) return { ...former, source }
    const needsApproval = extensions.length + scripts.length > 0
    const { id = randomUUID(), isEnabled = true, approved = null } = former ?? {}
    return { id, source, identity, ...where, isEnabled, needsApproval, fetched, approved }
  }

  async #tryToLoad(place: string, kind: PackageSource['kind']): Promise<void> {
    const scratch = randomUUID()
    try {
      await this.#programs.tryToLoad(await settingFor(place, kind), path.join(this.#store.folder, scratch))
    } finally {
      await this.#removeFolder(scratch)
    }
  }

  /** Reads its files, unless nobody has written to them since they were approved. */
  async #look(entry: Pick<StoredPackage, 'home' | 'place'> & Partial<StoredPackage>): Promise<Approval> {
    const files = await listTree(this.#store.treeOf(entry))
    const mark = markOfFiles(files)
    return entry.approved?.mark === mark ? entry.approved : { fingerprint: await fingerprintOf(files), mark }
  }

  async #isUntouched(entry: StoredPackage): Promise<boolean> {
    const current = await this.#look(entry).catch(() => undefined)
    return current !== undefined && [entry.fetched, entry.approved?.fingerprint].includes(current.fingerprint)
  }

  async #describe(entry: StoredPackage): Promise<PiPackage> {
    const { id, source, isEnabled, approved, needsApproval } = entry
    const folder = this.#store.placeOf(entry)
    const common = { id, source, folder, isEnabled }
    try {
      // Whatever changes while it is read has then another one.
      const { fingerprint } = await this.#look(entry)
      const { name, version, description, manifest, contents } = await inspectPackage(folder, kindOf(source))
      const mustAsk = needsApproval || contents.extensions.length > 0
      const approval = approved ? (fingerprint === approved.fingerprint ? 'given' : 'changed') : 'needed'
      return {
        ...common,
        name,
        ...(version && { version }),
        ...(description && { description }),
        approval: mustAsk ? approval : 'not-needed',
        fingerprint,
        contents,
        requirements: findUnmetRequirements(manifest, await this.piVersion()),
      }
    } catch (error) {
      const nothing: InspectedPackage['contents'] = { extensions: [], skills: [], prompts: [], scripts: [] }
      const problem = error instanceof UnfitTreeError ? 'not-checkable' : 'missing'
      const unknown = { approval: 'needed', fingerprint: '', contents: nothing, requirements: [], problem } as const
      return { ...common, ...unknown, name: path.basename(folder) }
    }
  }

  async #removeFolder(home: string): Promise<void> {
    try {
      await fs.rm(path.join(this.#store.folder, home), { recursive: true, force: true, maxRetries: 3 })
    } catch (error) {
      // A pi that still runs may hold some of its files. They go when the app is used the next time.
      this.#options.log.debug('the folder of a pi package stays for now', { error: errorText(error) })
    }
  }

  /** What updates have replaced, and what a crash has left half done. */
  async #removeLeftovers(): Promise<void> {
    await fs.mkdir(this.#store.folder, { recursive: true, mode: 0o700 })
    const used = new Set(this.#store.read().map(({ home }) => home))
    const entries = await fs.readdir(this.#store.folder, { withFileTypes: true })
    for (const entry of entries) if (entry.isDirectory() && !used.has(entry.name)) await this.#removeFolder(entry.name)
  }
}

/** Undefined for what is no failure of the package. */
function failureOf(error: unknown): PiPackageFailure | undefined {
  if (error instanceof PackageProgramError) return error.failure
  if (error instanceof UnfitTreeError) return 'not-checkable'
  return errorCode(error) === 'ENOENT' ? 'package-not-found' : undefined
}
