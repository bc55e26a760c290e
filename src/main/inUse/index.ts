import { inUseChannels } from '@marnu/maker-shared/channels'
import { AREAS, type Area, type InUse } from '@marnu/maker-shared/inUse'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'

interface InUseOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  /** Each looks for a trace that only use leaves, and loads nothing to find out. */
  readonly looks: Readonly<Record<Area, (owner: OwnerWork) => Promise<boolean>>>
}

export type InUseRecord = ReturnType<typeof createInUse>

/** One record of what the owner has taken into use, for sidebar, settings and composer. */
export function createInUse({ router, captureOwner, looks }: InUseOptions) {
  let told = ''

  async function look(owner: OwnerWork): Promise<InUse> {
    const flags = await Promise.all(AREAS.map(async (area) => [area, await looks[area](owner)] as const))
    return Object.fromEntries(flags) as InUse
  }

  const stop = router.serve(inUseChannels, {
    inUse: {
      async get() {
        const inUse = await look(captureOwner())
        told = JSON.stringify(inUse)
        return inUse
      },
    },
  })
  return {
    /** Something may have come into use, or gone out of it. */
    async lookAgain(): Promise<void> {
      const owner = captureOwner()
      const inUse = await look(owner)
      if (JSON.stringify(inUse) === told) return
      told = JSON.stringify(inUse)
      owner.push(inUseChannels.inUse.onChanged, inUse)
    },
    dispose: stop,
  }
}
