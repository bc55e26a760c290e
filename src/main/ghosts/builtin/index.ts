/*
 * Installs, updates, removes and brings back the plug-ins in the shipped folder, and passes on
 * which of them are retired. `provisioning.json` and the current identity decide which folders are
 * eligible, while `builtin.json` in the owner's folder remembers removals and notices already
 * read. Every change reads that state, alters it and writes it back whole, which is why the
 * changing operations go through one work queue. `restorable` and `isShipped` only read and stay
 * outside it. Whether a plug-in is there is always asked of `installations`, not concluded from
 * the state.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { ghostKeyOf, isGhostId } from '@marnu/maker-shared/ghosts/identity'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostTrust } from '@marnu/maker-shared/ghosts/types'
import { compareMarnuVersions } from '@marnu/maker-shared/ghosts/versions'
import type { RestorableGhost } from '@marnu/maker-shared/ghosts/views'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, parseJson, parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GhostInstallations } from '../installed'
import { validateGhostManifest } from '../manifest/validate'
import { type GhostPackage, openGhostFolder } from '../packages'

/** Who signs in. */
export interface GhostAudienceIdentity {
  readonly userId: string
  /**
   * Compared without regard to case. Null matches no list of addresses, but the user id can still
   * match.
   */
  readonly email: string | null
}

interface Deps {
  /**
   * A folder for each plug-in that comes with the app, and `provisioning.json`, which says for whom some are meant, and
   * which ones are no longer supported: `{ "<id>": { "audience": …, "tier": …, "retirement": { "id", "messages" } } }`.
   */
  readonly shippedDir: string
  readonly ownerDir: string
  readonly installations: GhostInstallations
  /** Null while nobody is signed in. */
  readonly identity: () => GhostAudienceIdentity | null
  readonly log: Logger
}

interface State {
  /** The user has removed them: they don't come back by themselves. */
  readonly removed: readonly string[]
  /**
   * Those installed or updated from the shipped folder; `uninstall` takes them out again.
   */
  readonly seeded: readonly string[]
  /** The ids of the retirements that he has seen. */
  readonly acknowledged: readonly string[]
}

export const MARNU_OFFICIAL_GHOST_TRUST: GhostTrust = {
  ...{
    level: 'marnu-official',
    publisherSigned: true,
    publisherVerified: true,
    reviewed: true,
    publisherName: 'Marnu',
  },
}

export type BuiltinGhosts = ReturnType<typeof createBuiltinGhosts>

/** The plug-ins that come with the app: there from the first start, until the user removes them. */
export function createBuiltinGhosts({ shippedDir, ownerDir, installations, identity, log }: Deps) {
  // It lies with the owner's data, so one owner's removal doesn't affect another's.
  const stateFile = path.join(ownerDir, 'ghost-install-state', 'builtin.json')
  const inOrder = createWorkQueue()

  async function readState(): Promise<State> {
    const text = await fs.readFile(stateFile, 'utf8').catch((error) => {
      // Only a missing file means a first start. Taking another read error for an empty state
      // would bring back what the user has removed.
      if (errorCode(error) === 'ENOENT') return '{}'
      throw error
    })
    const state = parseJsonRecord(text)
    // Going on with an empty state would let the next write erase the recorded removals.
    if (!state) throw new Error('builtin provisioning state is unreadable')
    const ids = (value: unknown) => (Array.isArray(value) ? value.filter(isGhostId) : [])
    // These are ids of retirements, not of plug-ins, so they don't pass through `isGhostId`.
    const acknowledged = Array.isArray(state.acknowledged) ? state.acknowledged.map(String) : []
    return { removed: ids(state.removed), seeded: ids(state.seeded), acknowledged }
  }

  async function writeState(state: State): Promise<void> {
    await fs.mkdir(path.dirname(stateFile), { recursive: true })
    await replaceFileDurably(stateFile, `${JSON.stringify(state, null, 2)}\n`)
  }

  // Without the file no plug-in is restricted or retired, and all shipped ones are meant for
  // everybody.
  const readSettings = async () =>
    recordOf(parseJson(await fs.readFile(path.join(shippedDir, 'provisioning.json'), 'utf8').catch(() => '{}')))

  /** Those that are meant for whoever signs in and still supported, each with its tier. */
  async function eligible(): Promise<readonly { readonly id: string; readonly tier: string }[]> {
    const entries = await fs.readdir(shippedDir, { withFileTypes: true })
    const settings = await readSettings()
    const who = identity()
    // A folder without an entry in the settings gets the tier "builtin" and no audience, which
    // means everybody. Files such as `provisioning.json` itself fall out as they are no
    // directories.
    return entries
      .filter((entry) => entry.isDirectory() && isGhostId(entry.name))
      .map(({ name }) => ({ id: name, ...readProvision(settings[name]) }))
      .filter(({ audience, retirement }) => !retirement && matchesAudience(audience, who))
      .map(({ id, tier }) => ({ id, tier }))
  }

  async function tellRetirements({ acknowledged }: State): Promise<void> {
    // Goes through the settings, not the folders, so a notice also reaches an installed plug-in
    // whose folder is no longer shipped.
    const retired = Object.entries(await readSettings()).flatMap(([ghostId, provision]) => {
      const { retirement } = readProvision(provision)
      // Read or unread hangs on the retirement's own id: a second retirement of the same plug-in
      // under a new id is unread again.
      return retirement ? [[ghostId, { ...retirement, isUnread: !acknowledged.includes(retirement.id) }] as const] : []
    })
    installations.setRetirements(new Map(retired))
  }

  async function readManifest(id: string): Promise<GhostManifest | null> {
    const text = await fs.readFile(path.join(shippedDir, id, 'ghost.json'), 'utf8').catch(() => '')
    const checked = validateGhostManifest(parseJson(text))
    // Folder and manifest must agree, because the folder's name is used as the id for settings,
    // state and key alike.
    const reason = checked.ok ? (checked.manifest.id === id ? undefined : 'dir name != manifest id') : checked.reason
    if (checked.ok && reason === undefined) return checked.manifest
    log.warn('builtin seed skipped: invalid manifest', { id, reason })
    return null
  }

  /** Installs what is missing and updates what is older. What the user has installed himself stays as it is. */
  async function provide(id: string): Promise<void> {
    const key = ghostKeyOf({ namespace: null, ghostId: id })
    const there = installations.find(key)
    if (there && !there.builtin) return
    const manifest = await readManifest(id)
    // Only a strictly newer shipped version replaces the installed one: 1.1.0 over 1.0.0 does, an
    // equal or older one changes nothing.
    if (!manifest || (there && compareMarnuVersions(manifest.version, there.manifest.version) !== 1)) return
    const found: GhostPackage = await openGhostFolder(path.join(shippedDir, id))
    const request = { consent: { mode: 'exempt' }, origin: 'builtin', trust: MARNU_OFFICIAL_GHOST_TRUST } as const
    // Only a first installation asks for enabling; an update's request says nothing about it.
    if (there) await installations.update(key, found, request)
    else await installations.install(found, { ...request, enable: true })
    // Read afresh, since `provideAll` calls this in a loop and earlier rounds may have written the
    // state.
    const state = await readState()
    if (!state.seeded.includes(id)) await writeState({ ...state, seeded: [...state.seeded, id] })
  }

  /** A removal that was interrupted can leave it in both lists. */
  const isGone = ({ removed }: State, id: string) =>
    removed.includes(id) && !installations.find(ghostKeyOf({ namespace: null, ghostId: id }))

  return {
    /** For the start. What fails with one plug-in keeps no other one away. */
    provideAll: (): Promise<void> =>
      inOrder(async () => {
        // If the state can't be read, this throws before anything is installed, and the outer
        // catch logs it.
        const state = await readState()
        await tellRetirements(state)
        for (const { id } of await eligible()) {
          if (isGone(state, id)) continue
          await provide(id).catch((error) => log.warn('builtin seed skipped', { id, error: errorText(error) }))
        }
      }).catch((error) => log.error('the plug-ins of the app stay as they are', { error: errorText(error) })),
    /** Removes a plug-in for good; one that came with the app can be brought back. */
    uninstall: (key: string): Promise<void> =>
      inOrder(async () => {
        const ghost = installations.find(key)
        if (ghost?.builtin) {
          const { removed, seeded, ...others } = await readState()
          const { id } = ghost.manifest
          const left = seeded.filter((one) => one !== id)
          // Written before the uninstalling. If that is interrupted, the plug-in is merely still
          // there and `isGone` says no; in the other order, the next start would install again
          // what the user had just removed.
          await writeState({ ...others, removed: [...new Set([...removed, id])], seeded: left })
        }
        await installations.uninstall(key)
      }),
    async restorable(): Promise<readonly RestorableGhost[]> {
      const state = await readState()
      // Takes only eligible ones, so a retired plug-in, or one meant for others, is not offered
      // even if the user once removed it.
      const found = (await eligible()).filter(({ id }) => isGone(state, id))
      const all = await Promise.all(
        found.map(async ({ id, tier }): Promise<RestorableGhost | null> => {
          // `readManifest` has already logged the reason; the null is filtered out below.
          if (!(await readManifest(id))) return null
          const { manifest, iconDataUrl } = await openGhostFolder(path.join(shippedDir, id))
          const { name, version, description } = manifest
          return {
            id,
            name,
            version,
            manifest,
            tier,
            ...(description && { description }),
            ...(iconDataUrl && { iconDataUrl }),
          }
        }),
      )
      return all.filter((ghost) => ghost !== null)
    },
    /** Brings back one that the user has removed. */
    restore: (id: string): Promise<void> =>
      inOrder(async () => {
        // `provide` doesn't look at the removals, so it installs in spite of them. It returns
        // quietly when the manifest is unusable, hence the check that follows.
        await provide(id)
        const key = ghostKeyOf({ namespace: null, ghostId: id })
        if (!installations.find(key)) throwIpcError('INTERNAL', `${id} could not be brought back`)
        // Read after `provide`, which may have written `seeded`. The id leaves `removed` only once
        // the plug-in is there, so a failed attempt can be repeated.
        const state = await readState()
        await writeState({ ...state, removed: state.removed.filter((one) => one !== id) })
      }),
    /** The user has read that it is no longer supported. */
    acknowledgeRetirement: (key: string): Promise<void> =>
      inOrder(async () => {
        const { retirement } = installations.find(key) ?? {}
        if (!retirement) throwIpcError('NOT_FOUND', 'Retired plugin is not installed')
        // A second acknowledgement writes nothing, which keeps the id from being added twice.
        if (!retirement.isUnread) return
        const state = await readState()
        const seen = { ...state, acknowledged: [...state.acknowledged, retirement.id] }
        await writeState(seen)
        // Without this, the notice would stay unread in the running app until the next start.
        await tellRetirements(seen)
      }),
    // Answers for the current identity: a retired plug-in, or one meant for others, counts as not
    // shipped.
    isShipped: async (id: string) => (await eligible()).some((one) => one.id === id),
  }
}

function readProvision(value: unknown) {
  const { audience, tier, retirement } = recordOf(value)
  const { id, messages } = recordOf(retirement)
  // A retirement needs both a string id and a record of messages. With only one of them it is left
  // out, and the plug-in counts as supported.
  const isRetired = typeof id === 'string' && isRecord(messages)
  return {
    audience,
    tier: typeof tier === 'string' ? tier : 'builtin',
    ...(isRetired && { retirement: { id, messages: messages as Readonly<Record<string, string>> } }),
  }
}

/** Missing or "all": everybody. */
export function matchesAudience(audience: unknown, identity: GhostAudienceIdentity | null): boolean {
  if (audience === undefined || audience === 'all') return true
  // Anything else that isn't a record, such as an unknown word, admits nobody, and neither does a
  // list while no one is signed in.
  if (!isRecord(audience) || !identity) return false
  const { userIds, emails } = audience
  const email = identity.email?.toLowerCase()
  return (
    (Array.isArray(userIds) && userIds.includes(identity.userId)) ||
    (email !== undefined && Array.isArray(emails) && emails.some((one) => String(one).toLowerCase() === email))
  )
}
