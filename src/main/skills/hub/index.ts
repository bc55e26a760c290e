/*
 * Connects the user's kept skills with a remote hub: it looks skills up, downloads and previews
 * them, installs them, and publishes the user's own. Looking at a skill fetches its archive,
 * checks its hash and remembers it in a small map; installing then takes that hash and works from
 * the remembered file, so a skill must be looked at before it can be installed. Publishing goes in
 * two steps as well, first preparing and then sending what was shown. Most failures come back as
 * refusals instead of being thrown, and changes to the kept skills run through the change
 * callback.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import {
  HUB_SCOPES,
  type HubAccess,
  type HubPackage,
  type HubScope,
  type HubSkill,
  type PublishRequest,
  type SkillRefusal,
  type SkillResult,
} from '@marnu/maker-shared/channels'
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import { requireBoolean, requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { readBoundedBytes } from '../../foundation/boundedText'
import { errorText } from '../../foundation/errorCode'
import type { KeptSkills } from '../kept'
import { previewOf, readPackage } from '../package'
import { refusalOf, SkillError } from '../refusal'
import { MAX_BYTES, type SkillFile } from '../skillFiles'
import type { SkillPlaces } from '../skillPlaces'
import type { HubOrigin } from '../skillRecords'
import { HubCatalogue, type HubInfo } from './catalogue'
import { createHubSettings, type HubSettingsOptions } from './hubSettings'
import { isLater, preparePublishing, publishSkill, requirePublishRequest } from './publishing'

/**
 * Archives kept on disk at once. Looking at a sixth one deletes the one that was used longest ago.
 */
const MAX_DOWNLOADS = 5

export interface SkillHubOptions extends HubSettingsOptions {
  readonly places: SkillPlaces
  readonly kept: KeptSkills
  readonly fetch: typeof globalThis.fetch
  /** Makes a change of the user's skills known. */
  readonly change: (name: string, work: Promise<void>) => Promise<SkillResult>
}

/** What was fetched and looked at. */
interface Download {
  readonly name: string
  readonly file: string
  /**
   * Where it came from and in which version. It is handed over at installation, and the search for
   * updates reads such an origin from the skill's record.
   */
  readonly hub: HubOrigin
}

/** Finds skills that others have published, installs them among the user's, and publishes these. */
export function createSkillHub(options: SkillHubOptions) {
  const { places, kept, fetch, change, log } = options
  const settings = createHubSettings(options)
  // By the archive's SHA-256. The order of the keys is the order of last use, which decides what
  // is forgotten first.
  const downloads = new Map<string, Download>()

  // Made anew for each use, so that a changed address or token counts from the next call on. With
  // no address set it throws, so it is called inside an attempt or a try.
  function catalogue(): HubCatalogue {
    const known = settings.address()
    if (!known) throw new SkillError('unreachable')
    return new HubCatalogue(known, fetch, settings.token())
  }
  // Errors that already say what is wrong pass through. Everything else, be it the network, an
  // HTTP status or the disk, is logged and becomes 'unreachable'.
  function explain(error: unknown): unknown {
    if (error instanceof SkillError || error instanceof IpcError) return error
    log.warn('the skill hub could not be used', { error: errorText(error) })
    return new SkillError('unreachable')
  }
  async function attempt<T>(work: () => Promise<T>): Promise<T | SkillRefusal> {
    try {
      // The await is needed: a promise returned as it is would reject outside this try, and the
      // caller would get an exception instead of a refusal.
      return await work()
    } catch (error) {
      return refusalOf(explain(error))
    }
  }

  // Gives the archive's file, fetching it only when it isn't there yet. Whoever calls it gets an
  // entry that is now the newest in the map.
  async function download({ skill, archive }: HubInfo, hub: HubCatalogue): Promise<Download> {
    const { url, sha256 } = archive
    const file = path.join(places.downloads, `${sha256}.zip`)
    // Both are asked, since the file can be gone from the disk while the map still knows it.
    if (!downloads.has(sha256) || !existsSync(file)) {
      const response = await hub.download(url)
      if (!response.ok) throw new Error(`the archive of ${skill.name} answers HTTP ${response.status}`)
      const bytes = await readBoundedBytes(response, MAX_BYTES, () => new SkillError('too-large'))
      // Compared before anything is written, so a file under this hash has the bytes that the hub
      // announced.
      if (createHash('sha256').update(bytes).digest('hex') !== sha256) throw new SkillError('altered')
      await fs.mkdir(places.downloads, { recursive: true })
      await fs.writeFile(file, bytes)
    }
    // The same archive can be another skill, or a later version, since.
    const { name, scope, latestVersion: version } = skill
    const made = { name, file, hub: { address: hub.address, scope, version } }
    // Setting a key that a Map already has leaves it in its old place. Deleting it first moves it
    // to the end, among the newest.
    downloads.delete(sha256)
    downloads.set(sha256, made)
    const [oldest] = downloads.keys()
    if (oldest && downloads.size > MAX_DOWNLOADS) await forget(oldest)
    return made
  }
  // The entry goes before the file, so that no installation finds an entry whose file is just
  // being deleted. An unknown hash does nothing.
  async function forget(sha256: string): Promise<void> {
    const { file } = downloads.get(sha256) ?? {}
    downloads.delete(sha256)
    if (file) await fs.rm(file, { force: true })
  }

  // Asks only about skills that came from the hub now set; those from another address, or made by
  // the user, are passed over.
  async function findUpdates(): Promise<readonly HubSkill[]> {
    const address = settings.address()
    const installed = (await kept.names()).flatMap((name) => {
      const { hub } = kept.records.read(name) ?? {}
      return hub && hub.address === address ? [{ name, ...hub }] : []
    })
    // Also the way out when no address is set: no origin matches null then, and the catalogue,
    // which would throw, isn't asked for.
    if (!installed.length) return []
    const found = await catalogue().find(installed)
    return found.filter(({ name, scope, latestVersion }) =>
      installed.some((one) => one.name === name && one.scope === scope && isLater(latestVersion, one.version)),
    )
  }

  // Without a token the hub isn't asked at all. Only an identity has a name, which tells it from a
  // refusal.
  async function findAccess(): Promise<HubAccess> {
    if (!settings.token()) return { kind: 'signed-out' }
    const identity = await attempt(() => catalogue().identity())
    if ('name' in identity) return { kind: 'signed-in', identity }
    return { kind: identity.failure === 'unreachable' ? 'unreachable' : 'refused' }
  }

  async function publish(request: PublishRequest): Promise<SkillResult> {
    const { name, seen } = request
    const { origin, stamped } = await publishSkill(kept, catalogue(), request)
    // Both a refusal and an exception end up as a text here. Neither may fail the whole, because
    // the upload can't be taken back by then.
    const failure = await change(name, kept.notePublished(name, origin, stamped, seen)).then(
      (noted) => (noted.ok ? undefined : noted.failure),
      errorText,
    )
    // The hub has it all the same.
    if (failure) log.warn('a published skill was not marked as such', { name, failure })
    return { ok: true, name }
  }

  return {
    address: settings.address,
    /** The files of its latest version, for whoever only reads them. */
    async read(name: string, scope: HubScope): Promise<readonly SkillFile[]> {
      // Throws where the handlers answer with a refusal, since its result is a plain list of
      // files.
      try {
        const hub = catalogue()
        const { file } = await download(await hub.info(name, scope), hub)
        return (await readPackage(file)).files
      } catch (error) {
        throw explain(error)
      }
    },
    handlers: {
      getAddress: settings.address,
      setAddress(_: unknown, given: unknown) {
        settings.setAddress(given === null ? null : requireString(given, 'address').trim())
        return settings.address()
      },
      // The token is stored together with the address of this moment, so the address has to be set
      // first; after a change of address it no longer counts.
      setToken: (_: unknown, given: unknown) =>
        settings.setToken(given === null ? null : requireString(given, 'token', { maxLength: 10_000 }).trim()),
      getAccess: findAccess,
      // Arguments are checked outside the attempt, so a malformed one is thrown to the caller and
      // not reported as a hub that can't be reached.
      list(_: unknown, asked: unknown) {
        const { query, category, cursor, scope, isMine } = requireObject(asked, 'query')
        const [from, next] = [textOf(category), textOf(cursor)]
        const said = requireString(query, 'query', { allowEmpty: true, maxLength: 200 })
        return attempt(() =>
          catalogue().list({
            query: said,
            ...(scope !== undefined && { scope: requireScope(scope) }),
            ...(from && { category: from }),
            ...(next && { cursor: next }),
            isMine: isMine === true,
          }),
        )
      },
      async listCategories(_: unknown, scope: unknown) {
        const asked = requireScope(scope)
        // A refusal has an 'ok' field and a list has none, so this tells them apart.
        const found = await attempt(() => catalogue().listCategories(asked))
        // The list of skills tells what is wrong.
        return 'ok' in found ? [] : found
      },
      async sync() {
        const found = await attempt(findUpdates)
        return 'ok' in found ? [] : found
      },
      // Downloads the whole archive to show what is in it. The hash it answers is what an
      // installation has to name.
      info(_: unknown, given: unknown, scope: unknown) {
        const [name, asked] = [requireName(given), requireScope(scope)]
        return attempt(async (): Promise<HubPackage> => {
          const hub = catalogue()
          const info = await hub.info(name, asked)
          const { file } = await download(info, hub)
          const preview = previewOf(await readPackage(file))
          return { ok: true, skill: info.skill, preview, sha256: info.archive.sha256 }
        })
      },
      // Takes a hash and no name, so that what is installed is the very archive that was
      // previewed. One that was pushed out meanwhile is 'gone' and has to be looked at again.
      async install(_: unknown, given: unknown, replaces: unknown) {
        const sha256 = requireString(given, 'sha256')
        const isForced = requireBoolean(replaces, 'replaces')
        const found = downloads.get(sha256)
        if (!found) return refusalOf(new SkillError('gone'))
        const result = await change(found.name, kept.install(found.file, found.name, found.hub, isForced))
        // After a refusal the download stays, so the same hash can be tried again with the
        // replacement allowed.
        if (result.ok) await forget(sha256)
        return result
      },
      getScanStatus(_: unknown, given: unknown, scope: unknown) {
        const [name, asked] = [requireName(given), requireScope(scope)]
        return attempt(() => catalogue().scanStatus(name, asked))
      },
      preparePublishing(_: unknown, given: unknown) {
        const name = requireName(given)
        return attempt(() => preparePublishing(kept, catalogue(), name))
      },
      publish(_: unknown, given: unknown) {
        const request = requirePublishRequest(given)
        return attempt(() => publish(request))
      },
    },
    dispose: () => fs.rm(places.downloads, { recursive: true, force: true }),
  }
}

const requireName = (given: unknown): string => requireString(given, 'name', { maxLength: 128 })
const requireScope = (given: unknown): HubScope => requireEnum(given, HUB_SCOPES, 'scope')
