import type { GhostSecrets } from '../accounts'
import type { OwnerWork } from '../foundation/ownerWork'
import type { HostText, Logger } from '../foundation/types'
import { createBuiltinGhosts, type GhostAudienceIdentity } from './builtin'
import { createGhostCalls } from './calls'
import { createGhostForge } from './forge'
import { createGhostInstallations } from './installed'
import { createDataRemoval } from './installed/leftData'
import { createGhostPreferences } from './preferences'
import { createGhostRequests, type GhostRequestsDeps } from './requests'
import { createGhostRuntime, createGhostSlots } from './runtime'
import { createGhostSites, type GhostSitesOptions } from './site'
import { createGhostSkills } from './skills'
import { createGhostVisibility } from './visibility'

interface GhostDeps
  extends Pick<GhostSitesOptions, 'ownerDir' | 'media' | 'showMedia' | 'openLink'>,
    Pick<GhostRequestsDeps, 'router' | 'dialogs' | 'onAccessChanged'> {
  readonly shell: GhostSitesOptions['shell'] & Parameters<typeof createGhostRuntime>[0]['shell']
  readonly owner: OwnerWork
  /** The plug-ins that come with the app. */
  readonly shippedDir: string
  /** What new plug-ins begin with. */
  readonly forgeDir: string
  readonly toIcon: Parameters<typeof createGhostForge>[0]['toIcon']
  readonly secrets: GhostSecrets
  readonly identity: () => GhostAudienceIdentity | null
  readonly language: () => string
  readonly t: HostText
  readonly log: Logger
}

export type Ghosts = Awaited<ReturnType<typeof createGhosts>>

/** The plug-ins of one data owner, and all that serves them. */
export async function createGhosts(deps: GhostDeps) {
  const { ownerDir, secrets, t, log } = deps
  const slots = createGhostSlots(log)
  const preferences = createGhostPreferences({ ownerDir, log })
  /** End what runs for a plug-in whose files are about to change. */
  const stops = new Set<(key: string) => unknown>()
  const installed = await createGhostInstallations({
    ...deps,
    stop: async (key) => void (await Promise.all([...stops].map((stop) => stop(key)))),
    removeData: createDataRemoval({ ownerDir, secrets, preferences }),
  })
  const sites = createGhostSites({ ...deps, installed })
  const runtime = createGhostRuntime({ ...deps, installed, sites, slots })
  stops.add(runtime.stop)
  const calls = createGhostCalls({ installed, runtime, slots, log })
  const builtin = createBuiltinGhosts({ ...deps, installations: installed })
  const visibility = createGhostVisibility({ ghosts: installed, preferences, t })
  const requests = createGhostRequests({
    ...{ ...deps, installations: installed, builtin, runtime, preferences, visibility },
    loginNotices: () => ({}),
    approveTasks: async () => false,
  })

  return {
    ...{ installed, sites, slots, runtime, calls, builtin, visibility, preferences },
    forge: createGhostForge({ ...deps, installations: installed, resourcesDir: deps.forgeDir }),
    findSkills: createGhostSkills({
      ghosts: installed,
      isUsable: (ghost, folder) => visibility.check(ghost, folder).ok,
    }),
    async dispose() {
      requests.dispose()
      calls.dispose()
      await runtime.dispose()
      sites.dispose()
      await installed.dispose()
    },
  }
}
