import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostInstallOrigin } from '@marnu/maker-shared/ghosts/permissions'
import type { GhostTrust } from '@marnu/maker-shared/ghosts/types'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import { findGhostLocale, localizeGhostManifest } from '../manifest/locales'
import { GhostInstallError, type GhostPackage, openGhostPackage } from '../packages'
import { assertMayBeInstalled, readGhostTrust } from '../trust'
import type { InstalledGhost, InstalledGhosts } from '../types'
import { type GhostConsentPolicy, obtainGhostInstallConsent } from './consent'
import { withDistinctName } from './distinctNames'
import { createReceipts, type GhostInstallReceipt } from './receipts'
import { findSkillFault } from './skillCopies'
import { createSwap } from './swap'

export type { GhostConsentPolicy, GhostConsentPrompt } from './consent'
export { GhostInstallConsentRequiredError } from './consent'
export { createDataRemoval } from './leftData'

interface Deps {
  /** Of the data owner. */
  readonly ownerDir: string
  readonly language: () => string
  /** Ends whatever runs for a plug-in: its files are about to change. */
  readonly stop: (key: string) => Promise<void>
  /** Removes its keys, settings and private files. It may be asked again for what it has removed. */
  readonly removeData: (key: string) => Promise<void>
  readonly log: Logger
}

interface InstallRequest {
  readonly consent: GhostConsentPolicy
  readonly origin: GhostInstallOrigin
  readonly namespace?: string | null
  /** Of the package that was looked at before. */
  readonly expectedPackageSha256?: string
  /** Of what comes with the app. All others have their signature. */
  readonly trust?: GhostTrust
}

/** A plug-in that came with the app and is no longer supported. */
export interface GhostRetirement {
  readonly id: string
  /** What to do instead, by language. */
  readonly messages: Readonly<Record<string, string>>
  /** The user hasn't seen it yet. */
  readonly isUnread: boolean
}

export type GhostInstallations = Awaited<ReturnType<typeof createGhostInstallations>>

/** The plug-ins of one data owner: what is installed, and every way to change that. */
export async function createGhostInstallations({ ownerDir, language, stop, removeData, log }: Deps) {
  const stateDir = path.join(ownerDir, 'ghost-install-state')
  const receipts = createReceipts(path.join(stateDir, 'receipts'))
  const swap = createSwap({ contentRoot: path.join(ownerDir, 'marnu-brain'), stateDir, receipts, removeData })
  const inOrder = createWorkQueue()
  const listeners = new Listeners<[readonly InstalledGhost[]]>('plug-ins changed', log)
  const approved = new Map<string, GhostInstallReceipt>()
  let retirements: ReadonlyMap<string, GhostRetirement> = new Map()
  let listed: readonly InstalledGhost[] | undefined
  let isOver = false

  const leftOut = new Set<string>()
  function leaveOut(key: string, error: unknown) {
    leftOut.add(key)
    log.error('a plug-in is left out', { key, error: errorText(error) })
  }
  const broken = await swap.recover()
  for (const [key, error] of broken) leaveOut(key, error)
  for (const key of await receipts.keys()) {
    if (broken.has(key)) continue
    try {
      const receipt = receipts.read(key)
      if (receipt) approved.set(key, receipt)
    } catch (error) {
      leaveOut(key, error)
    }
  }

  const list = () => {
    if (!listed) {
      const all = [...approved].map(([key, receipt]) => describe(key, receipt))
      listed = all.map((ghost) => ({ ...ghost, manifest: withDistinctName(ghost, all) }))
    }
    return listed
  }
  const find = (key: string) => list().find((ghost) => ghost.key === key)

  function describe(key: string, receipt: GhostInstallReceipt): InstalledGhost {
    const { manifest, localeResources, enabled, namespace, trust, revision, iconDataUrl } = receipt
    const isBuiltin = receipt.installOrigin === 'builtin'
    const retired = isBuiltin ? retirements.get(manifest.id) : undefined
    return {
      ...{ key, enabled, namespace, trust, revision, dir: swap.contentOf(key) },
      manifest: localize(manifest, localeResources),
      builtin: isBuiltin,
      ...(manifest.skill && { approvedSkillRoot: swap.skillsOf(key, revision) }),
      ...(receipt.taskCapabilityApproved && { taskCapabilityApproved: true }),
      ...(iconDataUrl && { iconDataUrl }),
      ...(retired && { retirement: describeRetirement(retired) }),
    }
  }

  /** As the user reads it. */
  function localize(manifest: GhostManifest, locales: GhostPackage['locales']): GhostManifest {
    const file = findGhostLocale(manifest.locales, language())
    return localizeGhostManifest(manifest, file === undefined ? undefined : locales[file])
  }

  /** The same for a package that is about to come. Its name is told apart from those that are there. */
  function describePackage(key: string, namespace: string | null, { manifest, locales }: GhostPackage): GhostManifest {
    const others = [...approved].map(([other, receipt]) => describe(other, receipt))
    return withDistinctName({ key, namespace, manifest: localize(manifest, locales) }, others)
  }

  const describeRetirement = ({ id, messages, isUnread }: GhostRetirement) => ({
    ...{ id, isUnread, message: findGhostLocale(messages, language()) ?? '' },
  })

  function changed() {
    listed = undefined
    listeners.call(list())
  }

  /** Changes are made one after the other, and none begins once the owner leaves. */
  const change = <T>(work: () => Promise<T>): Promise<T> =>
    inOrder(() => {
      if (isOver) throwIpcError('PRECONDITION_FAILED', '账号已切换，已取消本次 Plugin 操作')
      return work()
    })

  function requireReceipt(key: string, revision?: string): GhostInstallReceipt {
    const receipt = approved.get(key)
    if (!receipt) throw new GhostInstallError('not-installed', '目标插件实例已不存在')
    if (revision !== undefined && receipt.revision !== revision) {
      throw new GhostInstallError('state-changed', '插件内容在确认后发生了变化，请重新安装')
    }
    return receipt
  }

  async function keep(key: string, receipt: GhostInstallReceipt): Promise<InstalledGhost> {
    await receipts.write(key, receipt)
    approved.set(key, receipt)
    changed()
    return requireGhost(key)
  }

  function requireGhost(key: string): InstalledGhost {
    const ghost = find(key)
    if (!ghost) throw new GhostInstallError('not-installed', '目标插件实例已不存在')
    return ghost
  }

  async function put(
    key: string,
    found: GhostPackage,
    { origin, namespace = null, trust }: InstallRequest & { readonly trust: GhostTrust },
    kept: Pick<GhostInstallReceipt, 'enabled' | 'taskCapabilityApproved'>,
  ): Promise<InstalledGhost> {
    const { manifest, locales, skillContentSha256, packageSha256, iconDataUrl } = found
    assertFreeCommand(key, manifest.command)
    const receipt: GhostInstallReceipt = {
      ...{ schemaVersion: 1, revision: randomUUID(), namespace, manifest, localeResources: locales, trust },
      ...{ skillContentSha256, packageSha256, installOrigin: origin, ...kept, ...(iconDataUrl && { iconDataUrl }) },
    }
    await stop(key)
    await swap.put(key, receipt, found.files)
    await stop(key) // a call may have woken the former one meanwhile
    approved.set(key, receipt)
    changed()
    return requireGhost(key)
  }

  function assertFreeCommand(key: string, command: string | undefined) {
    const taken = [...approved].find(
      ([other, { manifest }]) => other !== key && command && manifest.command?.toLowerCase() === command.toLowerCase(),
    )
    if (taken) throw new GhostInstallError('command-conflict', `/${command} – ${requireGhost(taken[0]).manifest.name}`)
  }

  const operations = {
    /** Installs what the user has agreed to. The package was read before he was asked, so nobody can exchange it. */
    async install(
      found: GhostPackage,
      request: InstallRequest & { readonly enable: boolean },
    ): Promise<InstalledGhost> {
      const { id: ghostId, name, command } = found.manifest
      const { namespace = null } = request
      const key = ghostKeyOf({ namespace, ghostId })
      const assertFree = () => {
        if (approved.has(key)) throw new GhostInstallError('already-installed', `意识 ${name} 已装入`)
        assertFreeCommand(key, command)
      }
      const trust = admit(found, request)
      assertFree()
      await obtainGhostInstallConsent(request.consent, null, describePackage(key, namespace, found))
      return change(async () => {
        assertFree()
        return put(key, found, { ...request, trust }, { enabled: request.enable })
      })
    },
    /** Keeps keys, settings, files and the switch. */
    async update(
      key: string,
      found: GhostPackage,
      request: InstallRequest & { readonly expectedRevision?: string },
    ): Promise<InstalledGhost> {
      const before = requireReceipt(key, request.expectedRevision)
      const trust = admit(found, request)
      if (before.manifest.id !== found.manifest.id) {
        throw new GhostInstallError('file-invalid', `the package is ${found.manifest.id}, not ${before.manifest.id}`)
      }
      assertFreeCommand(key, found.manifest.command)
      const old = localize(before.manifest, before.localeResources)
      await obtainGhostInstallConsent(request.consent, old, describePackage(key, before.namespace, found))
      return change(() => {
        const { enabled, taskCapabilityApproved, namespace } = requireReceipt(key, before.revision)
        const mayStartTasks = taskCapabilityApproved && found.manifest.agent?.tasks
        const kept = { enabled, ...(mayStartTasks && { taskCapabilityApproved }) }
        return put(key, found, { ...request, namespace, trust }, kept)
      })
    },
    setEnabled: (key: string, enabled: boolean, revision?: string): Promise<InstalledGhost> =>
      change(async () => {
        const receipt = requireReceipt(key, revision)
        if (receipt.enabled === enabled) return requireGhost(key)
        const ghost = await keep(key, { ...receipt, enabled })
        if (!enabled) await stop(key)
        return ghost
      }),
    /** Its keys, settings and private files go with it. The Library stays for a later installation. */
    uninstall: (key: string): Promise<void> =>
      change(async () => {
        const receipt = requireReceipt(key)
        await stop(key)
        approved.delete(key)
        changed()
        try {
          await swap.remove(key)
        } catch (error) {
          if (!(await receipts.isThere(key))) {
            log.warn('what a removed plug-in has left goes with the next start', { key, error: errorText(error) })
            return
          }
          // It can be removed once more.
          approved.set(key, receipt)
          changed()
          throw error
        }
      }),
    /** False: it is no longer what the user was asked about. */
    approveTaskCapability: (key: string, revision: string): Promise<boolean> =>
      change(async () => {
        const receipt = approved.get(key)
        if (receipt?.revision !== revision || !receipt.enabled || !receipt.manifest.agent?.tasks) return false
        if (!receipt.taskCapabilityApproved) await keep(key, { ...receipt, taskCapabilityApproved: true })
        return true
      }),
    withdrawTaskCapability: (key: string): Promise<void> =>
      change(async () => {
        const { taskCapabilityApproved, ...receipt } = approved.get(key) ?? {}
        if (taskCapabilityApproved) await keep(key, receipt as GhostInstallReceipt)
      }),
  }

  const ghosts: InstalledGhosts = { list, find, onChanged: (listener) => listeners.add(listener) }
  return {
    ...ghosts,
    ...operations,
    /** It is there, but could not be read when the app started. */
    isLeftOut: (key: string): boolean => leftOut.has(key),
    open: openGhostPackage,
    /** What a package says of itself, in the app's language. */
    readManifest: ({ manifest, locales }: GhostPackage) => localize(manifest, locales),
    /** Of those that came with the app, by their ids. */
    setRetirements(next: ReadonlyMap<string, GhostRetirement>) {
      if (!next.size && !retirements.size) return
      retirements = next
      changed()
    },
    /** Whether the copies that agents are given of its skills are still those that the user has agreed to. */
    async hasApprovedSkills({ key, revision }: Pick<InstalledGhost, 'key' | 'revision'>): Promise<boolean> {
      const receipt = approved.get(key)
      if (receipt?.revision !== revision) return false
      const fault = await findSkillFault(swap.skillsOf(key, revision), receipt.skillContentSha256)
      if (fault !== undefined) log.error('the skills of a plug-in were changed, and are left out', { key, fault })
      return fault === undefined
    },
    /** The app speaks another language now. */
    refreshLocalization: changed,
    /** Waits for the change that is being made. */
    async dispose() {
      isOver = true
      listeners.clear()
      await inOrder(() => {})
    },
  }
}

/** Refuses what may not be installed, whatever the user says. Answers how its makers are known. */
function admit(found: GhostPackage, { expectedPackageSha256, trust = readGhostTrust(found) }: InstallRequest) {
  if (expectedPackageSha256 !== undefined && found.packageSha256 !== expectedPackageSha256) {
    throw new GhostInstallError('state-changed', '插件内容在确认后发生了变化，请重新安装')
  }
  assertMayBeInstalled(found, trust)
  return trust
}
