import type { ToolGroup } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { ToolSource, Tools } from '../tools'
import type { HelperRegistry } from '../tools/helper'
import type { Core } from './core'

type SwitchedOffIn = (folder: string) => Promise<readonly ToolGroup[]>
type AddHelperTools = (registry: HelperRegistry) => Promise<void>

/** The app's tools for agents. They load with the first conversation that gets any. */
export function createToolAccess({ quit }: Pick<Core, 'quit'>) {
  const sources: ToolSource[] = []
  const helperTools: AddHelperTools[] = []
  /** What the user has switched off in a project. */
  const switchedOffIn = createHook<SwitchedOffIn>(async () => [])
  let made: Promise<Tools> | undefined
  quit.onQuit('tools', async () => (await made)?.dispose())
  return {
    switchedOffIn,
    /** A source may load what it needs when it is asked. */
    addSource: (source: ToolSource) => void sources.push(source),
    /** For more tools that act on the app itself. */
    extendHelper: (add: AddHelperTools) => void helperTools.push(add),
    helperTools: helperTools as readonly AddHelperTools[],
    async connect(caller: Parameters<Tools['connect']>[0]) {
      if (!sources.length) return undefined
      made ??= import('../tools').then(({ createTools }) => createTools(sources, switchedOffIn.call))
      return (await made).connect(caller)
    },
  }
}
