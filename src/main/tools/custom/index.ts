import { type ToolServerCheck, toolServerChannels } from '@marnu/maker-shared/channels'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import * as z from 'zod'
import type { SecretIo } from '../../accounts/types'
import { requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { HostText } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import type { PassedToolServer } from '../framework'
import { CustomServerRecords } from './ownToolRecords'
import { CONNECT_LIMIT_MS, closeUpstream, createUpstream, withinConnectLimit } from './ownToolUpstream'
import { PassedServer } from './passedServer'
import { describeUpstreamFailure } from './upstreamFailure'

/** Of a list that is only looked at, nothing else has to be right. */
const toolNames = z.object({ tools: z.array(z.object({ name: z.string() })) })

export interface CustomServersOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: () => OwnerWork
  readonly secrets: SecretIo
  readonly fetch: typeof globalThis.fetch
  readonly text: HostText
  /** Agents learn of their servers when their process starts. */
  readonly onChanged: () => void
}

export interface CustomServers {
  listServers(): Promise<readonly PassedToolServer[]>
  dispose(): void
}

/**
 * The servers of tools that the user has added. Agents reach them through the app, so that none of them learns a token,
 * and all three get the same.
 */
export function createCustomServers(options: CustomServersOptions): CustomServers {
  const { router, captureOwner, secrets, fetch, onChanged, text } = options
  const records = new CustomServerRecords(secrets, captureOwner)
  const describe = (error: unknown) => describeUpstreamFailure(error, text)

  async function check(id: string): Promise<ToolServerCheck> {
    const server = await records.find(id)
    if (!server) return { ok: false, message: 'The server has been removed.' }
    const flood = new AbortController()
    const upstream = createUpstream(fetch, server, (error) => flood.abort(error))
    const client = new Client({ name: 'marnu', version: '1' })
    const look = async () => {
      await client.connect(upstream)
      const limits = { timeout: CONNECT_LIMIT_MS, signal: flood.signal }
      return client.request({ method: 'tools/list' }, toolNames, limits)
    }
    try {
      const { tools } = await untilAborted(withinConnectLimit(look()), flood.signal)
      return { ok: true, tools: tools.map(({ name }) => name) }
    } catch (error) {
      return { ok: false, message: describe(error) }
    } finally {
      void closeUpstream(upstream)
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
        passOn: (agent) => void new PassedServer({ server, fetch, agent, describe }),
      }))
    },
    dispose: stopServing,
  }
}
