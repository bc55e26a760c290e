import type { ToolGroup } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { ToolSource, Tools } from '../tools'
import type { ToolCaller } from '../tools/framework'
import type { HelperRegistry } from '../tools/helper'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

type SwitchedOffIn = (folder: string) => Promise<readonly ToolGroup[]>
type CommandVariables = (caller: ToolCaller) => Promise<Readonly<Record<string, string>>>
type AddHelperTools = (registry: HelperRegistry) => Promise<void>

/** An agent works without them, too. */
const noVariables = (error: unknown) => {
  createLogger('tools').warn('an agent begins without some variables', { error: errorText(error) })
  return {}
}

/** The app's tools for agents. They load with the first conversation that gets any. */
export function createToolAccess(core: Pick<Core, 'router' | 'quit' | 'accounts'>) {
  const sources: ToolSource[] = []
  const helperTools: AddHelperTools[] = []
  /** What the user has switched off in a project. */
  const switchedOffIn = createHook<SwitchedOffIn>(async () => [])
  const variables: CommandVariables[] = []
  const tools = createOnDemand(core)('tools', {}, async () => {
    const { createTools } = await import('../tools')
    return createTools(sources, switchedOffIn.call)
  })
  return {
    switchedOffIn,
    /** For what the agent's process and its commands find in their environment. */
    addVariables: (find: CommandVariables) => void variables.push(find),
    /** A source may load what it needs when it is asked. */
    addSource: (source: ToolSource) => void sources.push(source),
    /** For more tools that act on the app itself. */
    extendHelper: (add: AddHelperTools) => void helperTools.push(add),
    helperTools: helperTools as readonly AddHelperTools[],
    /** For an agent on another computer. */
    find: async (caller: Parameters<Tools['find']>[0]) => (await tools()).find(caller),
    async connect(caller: Parameters<Tools['connect']>[0]) {
      if (!sources.length) return undefined
      const connection = await (await tools()).connect(caller)
      if (!connection) return undefined
      const found = await Promise.all(variables.map((find) => find(caller).catch(noVariables)))
      return { ...connection, variables: Object.assign({}, ...found) }
    },
  }
}
