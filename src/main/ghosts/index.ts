import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { GhostSecrets } from '../accounts'
import type { Logger } from '../foundation/types'
import { createBuiltinGhosts, type GhostAudienceIdentity } from './builtin'
import { createGhostCalls } from './calls'
import { createGhostInstallations } from './installed'
import { createGhostRuntime, createGhostSlots } from './runtime'
import { createGhostSites, type GhostSitesOptions } from './site'

interface GhostDeps extends Pick<GhostSitesOptions, 'owner' | 'ownerDir' | 'media' | 'showMedia' | 'openLink'> {
  readonly shell: GhostSitesOptions['shell'] & Parameters<typeof createGhostRuntime>[0]['shell']
  /** The plug-ins that come with the app. */
  readonly shippedDir: string
  readonly secrets: Pick<GhostSecrets, 'removeGhostSecrets'>
  readonly identity: () => GhostAudienceIdentity | null
  readonly language: () => string
  readonly log: Logger
}

export type Ghosts = Awaited<ReturnType<typeof createGhosts>>

/** The plug-ins of one data owner, and all that serves them. */
export async function createGhosts(deps: GhostDeps) {
  const { ownerDir, shippedDir, secrets, identity, language, log } = deps
  const slots = createGhostSlots(log)
  /** Ends what runs for a plug-in whose files are about to change. */
  const stops = new Set<(key: string) => unknown>()

  const installed = await createGhostInstallations({
    ...{ ownerDir, language, log },
    stop: async (key) => void (await Promise.all([...stops].map((stop) => stop(key)))),
    async removeData(key) {
      secrets.removeGhostSecrets(key)
      const places = [path.join('ghost-kv', `${key}.json`), path.join('ghost-fs', key)]
      await Promise.all(places.map((place) => rm(path.join(ownerDir, place), { recursive: true, force: true })))
    },
  })
  const sites = createGhostSites({ ...deps, installed })
  const runtime = createGhostRuntime({ ...deps, installed, sites, slots })
  const calls = createGhostCalls({ installed, runtime, slots, log })
  stops.add(runtime.stop)
  const builtin = createBuiltinGhosts({ shippedDir, ownerDir, installations: installed, identity, log })

  return {
    ...{ installed, sites, slots, runtime, calls, builtin },
    async dispose() {
      await installed.dispose()
      calls.dispose()
      await runtime.dispose()
      sites.dispose()
    },
  }
}
