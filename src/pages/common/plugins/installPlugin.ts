/*
 * Installs a package file, or updates the plug-in that it belongs to, and tells the outcome in a
 * notice. Both ways in first inspect the file and look up what is installed, then hand the host
 * the checksum and, for an update, the key and revision they saw, so that the host can compare
 * these with what it finds. Failures end in tellFailure, which turns them into a notice and an
 * undefined result.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { InspectedGhost } from '@marnu/maker-shared/ghosts/permissions'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { pickOnce } from '../pickOnce'
import { visibleText } from '../visibleText'
import { describePluginFailure } from './describePluginFailure'

const expected = ({ key, revision }: InstalledGhostView) => ({
  ...{ expectedInstalledInstanceId: key, expectedInstalledApproval: revision },
})

/** By file. */
const running = new Map<string, Promise<InstalledGhostView | undefined>>()

/** One that is there already is updated. The host asks the user before anything is changed, and once for a double click. */
export function installFromPackage(filePath: string): Promise<InstalledGhostView | undefined> {
  // A second call for a file still in work gets the same promise. The entry goes once the work has
  // settled, so a later call starts afresh.
  const begun = running.get(filePath) ?? install(filePath).finally(() => running.delete(filePath))
  running.set(filePath, begun)
  return begun
}

async function install(filePath: string): Promise<InstalledGhostView | undefined> {
  return tellFailure(async () => {
    const found = await hostBridge.ghosts.inspect(filePath)
    // Only a plug-in without a namespace counts as the same one; an equal id under a namespace
    // leads to a new install.
    const installed = (await hostBridge.ghosts.list()).find(
      ({ namespace, manifest }) => manifest.id === found.manifest.id && namespace === null,
    )
    if (installed) return update(filePath, found, installed)
    const options = { enable: true, expectedPackageSha256: found.packageSha256 }
    const { ghost } = await hostBridge.ghosts.install(filePath, options)
    notices.success(translate('settings.ghosts.toast.installed', { name: visibleText(ghost.manifest.name) }))
    return ghost
  })
}

/** Undefined: the user has thought better of it. */
export async function pickPackage(): Promise<string | undefined> {
  // A picker that fails is treated like one that was cancelled: the result has no filePath, so
  // undefined comes back.
  const picked = await pickOnce(hostBridge.ghosts.pickFile).catch(() => ({ canceled: true }) as const)
  return 'filePath' in picked ? picked.filePath : undefined
}

/** Puts a package that the user picks in the place of this plug-in, if it is the same one. */
export async function updateFromPickedFile({ key }: InstalledGhostView): Promise<void> {
  const filePath = await pickPackage()
  if (filePath === undefined) return
  await tellFailure(async () => {
    // Listed again after the picker has closed: the plug-in may have been changed or removed
    // meanwhile, and the revision passed on must be the current one.
    const installed = (await hostBridge.ghosts.list()).find((one) => one.key === key)
    if (!installed) return void notices.error(translate('settings.ghosts.errors.gone'))
    const found = await hostBridge.ghosts.inspect(filePath, expected(installed))
    const { id } = found.manifest
    if (id === installed.manifest.id) return void (await update(filePath, found, installed))
    notices.error(translate('settings.ghosts.errors.updateIdMismatch', { id, expected: installed.manifest.id }))
  })
}

async function update(filePath: string, { packageSha256 }: InspectedGhost, installed: InstalledGhostView) {
  const options = { ...expected(installed), expectedPackageSha256: packageSha256 }
  const { ghost } = await hostBridge.ghosts.update(filePath, options)
  notices.success(translate('settings.ghosts.toast.updated', nameAndVersion(ghost.manifest)))
  return ghost
}

const nameAndVersion = ({ name, version }: GhostManifest) => ({
  ...{ name: visibleText(name), version: visibleText(version) },
})

/**
 * The await inside the try is needed: if the promise were returned as it is, its rejection would
 * pass by the catch.
 */
async function tellFailure<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await work()
  } catch (failure) {
    // He has just said no.
    if (extractIpcError(failure)?.code !== 'MUTATION_CANCELLED') notices.error(describePluginFailure(failure))
    return undefined
  }
}
