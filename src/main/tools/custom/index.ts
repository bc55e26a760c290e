import { type ToolServerCheck, toolServerChannels } from '@marnu/maker-shared/channels'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import type { SecretIo } from '../../accounts/types'
import { requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { ToolServer } from '../framework'
import { CustomServerRecords, type ReachableServer } from './ownToolRecords'
import { Upstreams } from './ownToolUpstream'

const LIST_LIMIT_MS = 15_000
/** Each report of its progress gives a call as much time again. */
const CALL_LIMIT_MS = 10 * 60_000

export interface CustomServersOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: () => OwnerWork
  readonly secrets: SecretIo
  readonly fetch: typeof globalThis.fetch
  /** Agents learn of their servers when their process starts. */
  readonly onChanged: () => void
}

export interface CustomServers {
  listServers(): Promise<readonly ToolServer[]>
  dispose(): void
}

/**
 * The servers of tools that the user has added. Agents reach them through the app, so that none of them learns a token,
 * and all three get the same.
 */
export function createCustomServers(options: CustomServersOptions): CustomServers {
  const { router, captureOwner, secrets, fetch, onChanged } = options
  const records = new CustomServerRecords(secrets, captureOwner)
  const upstreams = new Upstreams(fetch)

  async function check(id: string): Promise<ToolServerCheck> {
    const server = await records.find(id)
    if (!server) return { ok: false, message: 'The server has been removed.' }
    // What it said before may no longer hold.
    upstreams.close(id)
    try {
      const { tools } = await upstreams.use(server, (client) => client.listTools(undefined, { timeout: LIST_LIMIT_MS }))
      return { ok: true, tools: tools.map(({ name }) => name) }
    } catch (error) {
      return { ok: false, message: errorText(error) }
    }
  }

  const { toolServers } = toolServerChannels
  const stopServing = router.serve(
    { toolServers },
    {
      toolServers: {
        list: () => records.list(),
        async create(_, server) {
          const saved = await records.create(server)
          onChanged()
          return saved
        },
        async update(_, id, server) {
          const saved = await records.update(requireString(id, 'id'), server)
          onChanged()
          return saved
        },
        async remove(_, id) {
          const removed = requireString(id, 'id')
          await records.remove(removed)
          upstreams.close(removed)
          onChanged()
        },
        check: (_, id) => check(requireString(id, 'id')),
      },
    },
  )

  return {
    async listServers() {
      const servers = await records.listReachable()
      return servers.map((server) => ({
        name: server.name,
        isTrusted: false,
        create: () => passOn(server, upstreams),
      }))
    },
    dispose() {
      stopServing()
      upstreams.dispose()
    },
  }
}

/** Shows an agent the tools of another server as they are. */
function passOn(server: ReachableServer, upstreams: Upstreams): Server {
  const own = new Server({ name: server.name, version: '1' }, { capabilities: { tools: {} } })
  own.setRequestHandler(ListToolsRequestSchema, ({ params }) =>
    upstreams.use(server, (client) => client.listTools(params, { timeout: LIST_LIMIT_MS })),
  )
  own.setRequestHandler(CallToolRequestSchema, ({ params }, { signal }) => {
    const { name, arguments: args } = params
    const limits = { signal, timeout: CALL_LIMIT_MS, resetTimeoutOnProgress: true, onprogress: () => {} }
    return upstreams.use(server, (client) => client.callTool({ name, arguments: args }, undefined, limits))
  })
  return own
}
