/*
 * Connects the listing and conversion of customizations to the router. A list request has its
 * folder checked, is scanned in a thread, and is answered with items cut down for the receiver.
 * Conversions get their planning and their handling of trust from here. Disposing ends both
 * registrations.
 */
import { CUSTOMIZATION_KINDS, type Customization, customizationChannels } from '@marnu/maker-shared/channels'
import { textOf } from '@marnu/maker-shared/records'
import { requireString } from '../../foundation/arguments'
import type { Router } from '../../foundation/router'
import { createFolderTrust } from '../shared/folderTrust'
import { type ConversionOptions, registerCrossAgentConvertIpc } from './conversion'
import { carryTrust } from './conversion/carriedTrust'
import { listCustomizations, type ScanPlaces } from './listCustomizations'
import { runInThread } from './runInThread'
import type { CustomizationItem } from './types'

export { listCustomizations } from './listCustomizations'

export interface CustomizationsOptions extends ScanPlaces, Pick<ConversionOptions, 'text' | 'log'> {
  /** The folder of the data owner's files. */
  readonly ownerDir: () => string
  readonly router: Pick<Router, 'serve' | 'push'>
}

/** What the agents find for a folder, and how it carries over from one to another. */
export function createCustomizations(options: CustomizationsOptions): { dispose(): void } {
  const { router, workersDir, environment } = options
  const trust = createFolderTrust(options.ownerDir)
  const stopListing = router.serve(customizationChannels.customizations, {
    async list(_caller, folder) {
      const workingDirs = [requireString(folder, 'workingDir')]
      const { items, errors } = await listCustomizations({ workingDirs, kinds: CUSTOMIZATION_KINDS }, options)
      return { items: items.map(toCustomization), errors }
    },
  })
  const stopConversions = registerCrossAgentConvertIpc({
    ...options,
    // Planning reads the project's files, so it runs in a thread with a time limit, like the scan.
    plan: (workingDir, agentKind) => runInThread(workersDir, 'plan', workingDir, agentKind),
    // The environment is asked for at each call, so a change since the start counts.
    carryTrust: async (workingDir, write) => carryTrust(workingDir, trust, await environment(), write),
  })
  return {
    dispose() {
      stopListing()
      stopConversions()
    },
  }
}

/**
 * Leaves out the file list and the frontmatter. Of the latter just the model of an agent gets
 * through, and an empty one adds no field.
 */
function toCustomization({ files: _, frontmatter, ...item }: CustomizationItem): Customization {
  const model = item.kind === 'agent' ? textOf(frontmatter?.model) : undefined
  return { ...item, ...(model && { model }) }
}
