import type { ToolSource, Tools } from '../tools'
import type { Core } from './core'

export type ToolAccess = ReturnType<typeof createToolAccess>

/** The app's tools for agents. They load with the first conversation that gets any. */
export function createToolAccess({ quit }: Pick<Core, 'quit'>) {
  const sources: ToolSource[] = []
  let made: Promise<Tools> | undefined
  quit.onQuit('tools', async () => (await made)?.dispose())
  return {
    /** A source may load what it needs when it is asked. */
    addSource: (source: ToolSource) => void sources.push(source),
    async connect(caller: Parameters<Tools['connect']>[0]) {
      if (!sources.length) return undefined
      made ??= import('../tools').then(({ createTools }) => createTools(sources))
      return (await made).connect(caller)
    },
  }
}
