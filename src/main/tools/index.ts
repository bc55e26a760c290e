import type { ToolGroup } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import { createToolBridge, type ToolConnection } from './bridge'
import type { PassedToolServer, ToolCaller, ToolServer } from './framework'

export type { ToolConnection } from './bridge'
export { createToolGroups } from './groups'

/** Opens the tools for one conversation. Nothing when there are none. */
export type ConnectTools = (caller: ToolCaller) => Promise<ToolConnection | undefined>

/** Which servers a conversation gets. They are asked for when its process starts. */
export type ToolSource = (caller: ToolCaller) => Servers | Promise<Servers>
type Servers = readonly (ToolServer | PassedToolServer)[]

/** The servers that a conversation gets, for whoever leads its agent to them by another way. */
export type FindTools = (caller: ToolCaller) => Promise<{ readonly caller: ToolCaller; readonly servers: Servers }>

export interface Tools {
  readonly connect: ConnectTools
  readonly find: FindTools
  dispose(): Promise<void>
}

/** The tools that agents get from the app. */
export function createTools(
  sources: readonly ToolSource[],
  switchedOffIn: (folder: string) => Promise<readonly ToolGroup[]> = async () => [],
): Tools {
  const log = createLogger('tools')
  const bridge = createToolBridge(log)
  const find: FindTools = async (asking) => {
    const switchedOff = await switchedOffIn(asking.workingDir)
    const caller = { ...asking, switchedOff }
    const lists = await Promise.all(
      sources.map(async (source) => {
        try {
          return await source(caller)
        } catch (error) {
          // One that fails costs its own tools only.
          log.error('a conversation begins without some of its tools', { sessionId: caller.sessionId, error })
          return []
        }
      }),
    )
    const isOn = ({ groups }: Servers[number]) => !groups || groups.some((group) => !switchedOff.includes(group))
    const isFor = (server: Servers[number]) => !caller.isOnHost || 'worksForHosts' in server
    return { caller, servers: lists.flat().filter((server) => isOn(server) && isFor(server)) }
  }
  return {
    find,
    async connect(asking) {
      const { caller, servers } = await find(asking)
      return servers.length ? bridge.connect(caller, servers) : undefined
    },
    dispose: bridge.dispose,
  }
}
