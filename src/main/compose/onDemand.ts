import type { ChannelTree } from '@marnu/maker-shared/channels'
import type { Core } from './core'

interface OnDemandOptions {
  /** What it keeps and does belongs to one data owner: it ends with his stay, and the next one begins with a new one. */
  readonly ofOwner?: boolean
}

/** Makes the subsystem with its first use; one that failed to load is tried again by the next. */
export type OnDemand = <T extends { dispose(): unknown }>(
  name: string,
  /** Its requests: the first of them loads it, and is answered by it. */
  channels: ChannelTree,
  load: () => Promise<T>,
  options?: OnDemandOptions,
) => () => Promise<T>

/** Loads with the first call; what failed is tried again by the next. */
export function loadOnce<T>(load: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined
  return () => {
    made ??= load().catch((error) => {
      made = undefined
      throw error
    })
    return made
  }
}

/** For what may be there or not: the subsystem loads only where it has something to do. Undefined where it hasn't. */
export async function whenThere<T, Result>(
  isThere: () => Promise<unknown>,
  load: () => Promise<T>,
  act: (subsystem: T) => Result | Promise<Result>,
): Promise<Result | undefined> {
  return (await isThere()) ? act(await load()) : undefined
}

/** For subsystems that the first window doesn't need. They cost the start nothing. */
export function createOnDemand({ router, quit, accounts }: Pick<Core, 'router' | 'quit' | 'accounts'>): OnDemand {
  return <T extends { dispose(): unknown }>(
    name: string,
    channels: ChannelTree,
    load: () => Promise<T>,
    { ofOwner = false }: OnDemandOptions = {},
  ) => {
    let made: Promise<T> | undefined
    /** That of the last owner. */
    let ended: Promise<void> | undefined
    /** Made while nobody's data was open, for who signs in. The next owner gets a new one. */
    let isNobodys = false
    const isNobodyThere = () => ofOwner && accounts.getActiveAppSession().mode === 'signed-out'
    const get = () => {
      if (made && isNobodys && !isNobodyThere()) {
        ended = end()
        made = undefined
      }
      if (made) return made
      // His agents work until their processes have ended. What they load now would serve the next owner, with his files.
      if (ofOwner && accounts.isOwnerLeaving()) return Promise.reject(new Error(`${name}: the data owner is leaving`))
      const loading = ended ? ended.then(load) : load()
      made = loading
      isNobodys = isNobodyThere()
      loading.catch(() => {
        if (made === loading) made = undefined
      })
      return loading
    }
    const end = async () => {
      // Who never loaded has nothing to end, and a load that failed left nothing behind.
      const loaded = await made?.catch(() => undefined)
      await loaded?.dispose()
    }
    router.serveLater(channels, get)
    quit.onQuit(name, end)
    if (ofOwner) {
      accounts.onOwnerOpened(() => () => {
        ended = end()
        made = undefined
        return ended
      })
    }
    return get
  }
}
