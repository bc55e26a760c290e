import type { ChannelTree } from '@marnu/maker-shared/channels'
import type { Core } from './core'

/** Makes the subsystem with its first use; one that failed to load is tried again by the next. */
export type OnDemand = <T extends { dispose(): unknown }>(
  name: string,
  /** Its requests: the first of them loads it, and is answered by it. */
  channels: ChannelTree,
  load: () => Promise<T>,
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

/** For subsystems that the first window doesn't need. They cost the start nothing. */
export function createOnDemand({ router, quit }: Pick<Core, 'router' | 'quit'>): OnDemand {
  return <T extends { dispose(): unknown }>(name: string, channels: ChannelTree, load: () => Promise<T>) => {
    let made: Promise<T> | undefined
    const get = loadOnce(() => {
      made = load()
      return made
    })
    router.serveLater(channels, get)
    quit.onQuit(name, async () => {
      // Who never loaded has nothing to end, and a load that failed left nothing behind.
      const loaded = await made?.catch(() => undefined)
      await loaded?.dispose()
    })
    return get
  }
}
