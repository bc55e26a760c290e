import { randomBytes } from 'node:crypto'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { isRecord } from '@marnu/maker-shared/records'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { errorText } from '../../foundation/errorCode'
import { listenOnFetchSafeLoopbackPort } from '../../foundation/loopbackPort'
import type { Logger } from '../../foundation/types'
import type { PassedToolServer, ToolCaller, ToolServer } from '../framework'
import { PassedConnections } from './passedConnections'
import { readJsonBody } from './readJsonBody'

const HOST = '127.0.0.1'
/** Agents hand over whole documents. */
const MAX_BODY_BYTES = 32 * 1024 * 1024
/** Some tools ask the user, who may be elsewhere. */
const CALL_LIMIT_SECONDS = 60 * 60

/** The tool servers of one conversation, as its agent reaches them. */
export interface ToolConnection {
  readonly servers: readonly { readonly name: string; readonly url: string; readonly isTrusted: boolean }[]
  /** Opens these servers to this conversation alone, as a bearer token. */
  readonly token: string
  /** How long an agent should wait for an answer. By themselves some give up after a minute. */
  readonly limitSeconds: number
  /** What the conversation's commands find in their environment. */
  readonly variables?: Readonly<Record<string, string>>
  release(): void
}

export interface ToolBridge {
  connect(caller: ToolCaller, servers: readonly (ToolServer | PassedToolServer)[]): Promise<ToolConnection>
  dispose(): Promise<void>
}

interface Connected {
  readonly caller: ToolCaller
  readonly servers: ReadonlyMap<string, ToolServer | PassedToolServer>
  readonly passed: PassedConnections
}

/** One process of Codex works for an agent and its subagents. It tells with each call who makes it. */
function callerOf(caller: ToolCaller, call: unknown): ToolCaller {
  const params = isRecord(call) && isRecord(call.params) ? call.params : {}
  const turn = isRecord(params._meta) && params._meta['x-codex-turn-metadata']
  return isRecord(turn) && turn.thread_source === 'subagent' ? { ...caller, isSubagent: true } : caller
}

/**
 * Serves tools to the processes of agents. Each conversation has a token of its own, so a call always counts for the
 * session that made it, also where one process serves many.
 */
export function createToolBridge(log: Logger): ToolBridge {
  const connections = new Map<string, Connected>()
  let listening: Promise<{ readonly server: http.Server; readonly port: number }> | undefined

  async function listen() {
    const server = http.createServer({ requestTimeout: 0 }, (req, res) => {
      answer(req, res).catch((error) => {
        log.warn('a call of a tool could not be answered', { error: errorText(error) })
        if (!res.headersSent) res.writeHead(500)
        res.end()
      })
    })
    const port = await listenOnFetchSafeLoopbackPort(server, { host: HOST, log, name: 'tool bridge' })
    server.unref()
    return { server, port }
  }

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const connected = connections.get(/^Bearer (.+)$/i.exec(req.headers.authorization ?? '')?.[1] ?? '')
    const name = /^\/mcp\/([^/?]+)$/.exec(req.url ?? '')?.[1]
    const tools = name === undefined ? undefined : connected?.servers.get(decodeURIComponent(name))
    // A page in a browser gives itself away.
    if (!connected || !tools || req.headers.origin !== undefined) {
      req.resume()
      return void res.writeHead(connected && !tools ? 404 : 401).end()
    }
    if ('passOn' in tools) return connected.passed.answer(tools, req, res)
    // Nothing is sent without being asked for, so there is no stream to listen to and no state to end.
    if (req.method !== 'POST') return void res.writeHead(405, { allow: 'POST' }).end()
    const body = await readJsonBody(req, MAX_BODY_BYTES)
    const server = await tools.create(callerOf(connected.caller, body))
    // An answer that begins only with its end would be given up after a minute. A stream gives signs of life.
    const transport = new StreamableHTTPServerTransport()
    res.on('close', () => void server.close())
    await server.connect(transport as Parameters<typeof server.connect>[0])
    await transport.handleRequest(req, res, body)
  }

  return {
    async connect(caller, servers) {
      listening ??= listen().catch((error) => {
        listening = undefined
        throw error
      })
      const { port } = await listening
      const token = randomBytes(32).toString('base64url')
      const passed = new PassedConnections(MAX_BODY_BYTES)
      connections.set(token, { caller, servers: new Map(servers.map((server) => [server.name, server])), passed })
      return {
        token,
        limitSeconds: CALL_LIMIT_SECONDS,
        servers: servers.map(({ name, isTrusted }) => ({
          name,
          isTrusted,
          url: `http://${HOST}:${port}/mcp/${encodeURIComponent(name)}`,
        })),
        release() {
          connections.delete(token)
          passed.close()
        },
      }
    },
    async dispose() {
      for (const { passed } of connections.values()) passed.close()
      connections.clear()
      const { server } = (await listening?.catch(() => undefined)) ?? {}
      server?.close()
      server?.closeAllConnections()
    },
  }
}
