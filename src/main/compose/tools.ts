import type { ToolSource, Tools } from '../tools'
import type { HelperRegistry } from '../tools/helper'
import type { Core } from './core'

type AddHelperTools = (registry: HelperRegistry) => Promise<void>

/** The app's tools for agents. They load with the first conversation that gets any. */
export function createToolAccess({ quit }: Pick<Core, 'quit'>) {
  const sources: ToolSource[] = []
  const helperTools: AddHelperTools[] = []
  let made: Promise<Tools> | undefined
  quit.onQuit('tools', async () => (await made)?.dispose())
  return {
    /** A source may load what it needs when it is asked. */
    addSource: (source: ToolSource) => void sources.push(source),
    /** For more tools that act on the app itself. */
    extendHelper: (add: AddHelperTools) => void helperTools.push(add),
    helperTools: helperTools as readonly AddHelperTools[],
    async connect(caller: Parameters<Tools['connect']>[0]) {
      if (!sources.length) return undefined
      made ??= import('../tools').then(({ createTools }) => createTools(sources))
      return (await made).connect(caller)
    },
  }
}
