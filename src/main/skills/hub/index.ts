import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { HubPackage, HubSkill, SkillRefusal, SkillResult } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { gt, valid } from 'semver'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import { MAX_BYTES } from '../files'
import type { KeptSkills } from '../kept'
import { previewOf, readPackage } from '../package'
import type { SkillPlaces } from '../places'
import type { HubOrigin } from '../records'
import { refusalOf, SkillError } from '../refusal'
import { parseHubAddress } from './address'
import { HubCatalogue, type HubInfo, readBounded } from './catalogue'

const DOWNLOAD_LIMIT_MS = 5 * 60_000
const MAX_DOWNLOADS = 5

export interface SkillHubOptions {
  readonly userDataDir: string
  readonly places: SkillPlaces
  readonly kept: KeptSkills
  readonly fetch: typeof globalThis.fetch
  /** Makes a change of the user's skills known. */
  readonly change: (name: string, work: Promise<void>) => Promise<SkillResult>
  readonly log: Logger
}

/** What was fetched and looked at. */
interface Download {
  readonly name: string
  readonly file: string
  readonly hub: HubOrigin
}

/** Finds skills that others have published, and installs them among the user's. */
export function createSkillHub({ userDataDir, places, kept, fetch, change, log }: SkillHubOptions) {
  const settings = createOverrideSettingsFile<{ readonly address: string }>({
    filePath: () => path.join(userDataDir, 'skill-hub.json'),
    defaults: { address: '' },
    normalize: (value) => ({ address: readAddress(isRecord(value) ? value.address : undefined) }),
    log,
    label: 'skill hub',
  })
  const downloads = new Map<string, Download>()

  const address = (): string | null => {
    settings.invalidateIfChanged()
    return settings.read().address || null
  }
  function catalogue(): HubCatalogue {
    const known = address()
    if (!known) throw new SkillError('unreachable')
    return new HubCatalogue(known, fetch)
  }
  async function attempt<T>(work: () => Promise<T>): Promise<T | SkillRefusal> {
    try {
      return await work()
    } catch (error) {
      if (error instanceof SkillError) return refusalOf(error)
      log.warn('the skill hub could not be used', { error: errorText(error) })
      return { ok: false, failure: 'unreachable' }
    }
  }

  async function download({ skill, archive }: HubInfo, from: string): Promise<Download> {
    const { url, sha256 } = archive
    const file = path.join(places.downloads, `${sha256}.zip`)
    if (!downloads.has(sha256) || !existsSync(file)) {
      const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS) })
      if (!response.ok) throw new Error(`the archive of ${skill.name} answers HTTP ${response.status}`)
      const bytes = Buffer.concat(await readBounded(response, MAX_BYTES))
      if (createHash('sha256').update(bytes).digest('hex') !== sha256) throw new SkillError('altered')
      await fs.mkdir(places.downloads, { recursive: true })
      await fs.writeFile(file, bytes)
    }
    // The same archive can be another skill, or a later version, since.
    const made = { name: skill.name, file, hub: { address: from, version: skill.latestVersion } }
    downloads.delete(sha256)
    downloads.set(sha256, made)
    const [oldest] = downloads.keys()
    if (oldest && downloads.size > MAX_DOWNLOADS) await forget(oldest)
    return made
  }
  async function forget(sha256: string): Promise<void> {
    const { file } = downloads.get(sha256) ?? {}
    downloads.delete(sha256)
    if (file) await fs.rm(file, { force: true })
  }

  async function findUpdates(): Promise<readonly HubSkill[]> {
    const known = address()
    if (!known) return []
    const installed = new Map(
      (await kept.names()).flatMap((name) => {
        const { hub } = kept.records.read(name) ?? {}
        return hub?.address === known ? [[name, hub.version] as const] : []
      }),
    )
    if (!installed.size) return []
    const found = await catalogue().find([...installed.keys()])
    return found.filter(({ name, latestVersion }) => isLater(latestVersion, installed.get(name)))
  }

  return {
    address,
    handlers: {
      getAddress: address,
      setAddress(_: unknown, given: unknown) {
        settings.write('address', given === null ? '' : parseHubAddress(requireString(given, 'address').trim()))
        return address()
      },
      list(_: unknown, asked: unknown) {
        const { query, category, cursor } = requireObject(asked, 'query')
        const [from, next] = [textOf(category), textOf(cursor)]
        const said = requireString(query, 'query', { allowEmpty: true, maxLength: 200 })
        return attempt(() =>
          catalogue().list({ query: said, ...(from && { category: from }), ...(next && { cursor: next }) }),
        )
      },
      async listCategories() {
        const found = await attempt(() => catalogue().listCategories())
        // The list of skills tells what is wrong.
        return 'ok' in found ? [] : found
      },
      async sync() {
        const found = await attempt(findUpdates)
        return 'ok' in found ? [] : found
      },
      info(_: unknown, given: unknown) {
        const name = requireString(given, 'name', { maxLength: 128 })
        return attempt(async (): Promise<HubPackage> => {
          const hub = catalogue()
          const info = await hub.info(name)
          if (info.skill.name !== name) throw new SkillError('gone')
          const { file } = await download(info, hub.address)
          const preview = previewOf(await readPackage(file))
          return { ok: true, skill: info.skill, preview, sha256: info.archive.sha256 }
        })
      },
      async install(_: unknown, given: unknown, replaces: unknown) {
        const sha256 = requireString(given, 'sha256')
        const isForced = requireBoolean(replaces, 'replaces')
        const found = downloads.get(sha256)
        if (!found) return refusalOf(new SkillError('gone'))
        const result = await change(found.name, kept.install(found.file, found.name, found.hub, isForced))
        if (result.ok) await forget(sha256)
        return result
      },
    },
    dispose: () => fs.rm(places.downloads, { recursive: true, force: true }),
  }
}

function readAddress(value: unknown): string {
  try {
    return value ? parseHubAddress(String(value)) : ''
  } catch {
    return '' // Somebody has written something else into the file.
  }
}

/** What is no version by the rules counts as another one when it differs. */
function isLater(version: string, installed: string | undefined): boolean {
  if (!installed) return false
  return valid(version) && valid(installed) ? gt(version, installed) : version !== installed
}
