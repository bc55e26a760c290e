/*
 * Keeps one MCP client and driver process per conversation, started by the first tool call and
 * shared by the calls that follow. A call passes through `get`, which waits for an older driver of
 * the same conversation to end, starts a new one if none is live, and waits for its tool list;
 * then the arguments are marked with the driver's session name and sent. `live` holds usable or
 * starting sessions, `ending` those being shut down, and a session moves from the first to the
 * second in one synchronous step. A driver that fails to start or closes drops out of `live`.
 */
import { randomUUID } from 'node:crypto'
import type { Readable } from 'node:stream'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { type CallToolResult, ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/ajv'
import type { JsonSchemaType, JsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/types.js'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { CONNECT_TIMEOUT_MS, END_SESSION_TIMEOUT_MS, STDERR_PREVIEW_CHARS } from '../limits'
import { ComputerDriverError } from '../types'
import { callComputerToolWithOutputValidation } from './callTool'
import { driverEnvironment } from './process'
import { applyDriverSessionArgs } from './sessionArgs'

/** One conversation's own driver. */
interface DriverSession {
  readonly client: Client
  /**
   * Settles when the tool list has been read. The maps below are filled before it resolves, so
   * whoever uses them must await it first.
   */
  readonly ready: Promise<void>
  /** By this the driver knows it; the user reads it beside the agent's cursor. */
  readonly driverSessionId: string
  readonly inputSchemas: Map<string, JsonRecord>
  readonly outputSchemas: Map<string, JsonRecord>
  /**
   * Built from `outputSchemas` on first use and kept, so a schema is compiled once per session and
   * tool.
   */
  readonly validators: Map<string, JsonSchemaValidator<unknown>>
  /**
   * Names of the tools that the driver itself marks with `readOnlyHint`.
   */
  readonly looks: Set<string>
}

interface DriverSessionsOptions {
  /** Opens the way to a new driver. Its standard error comes beside. */
  readonly open: () => Promise<{ readonly transport: Transport; readonly stderr?: Readable | null }>
  readonly log: Logger
}

export type DriverSessions = ReturnType<typeof createDriverSessions>

/** The way to a driver that speaks over its standard streams. It ends with them, also when the app is killed. */
export const openDriver =
  (findCommand: () => Promise<string>): DriverSessionsOptions['open'] =>
  async () => {
    // The transport takes string values only, so unset variables are left out instead of being
    // passed on as undefined.
    const env = Object.fromEntries(
      Object.entries(driverEnvironment()).filter((entry): entry is [string, string] => entry[1] !== undefined),
    )
    // The command is looked up anew for each driver. With `pipe` the transport offers its stderr
    // stream before the process has started, so a listener can be attached before connecting and
    // early output is not missed.
    const transport = new StdioClientTransport({ command: await findCommand(), args: ['mcp'], env, stderr: 'pipe' })
    return { transport, stderr: transport.stderr as Readable | null }
  }

const cancelled = () =>
  new ComputerDriverError('Computer Use cancelled while waiting for the driver.', 'REQUEST_CANCELLED')

/** Whoever waits may leave; what he waited for goes on. */
async function abortable<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  try {
    return await untilAborted(work, signal)
  } catch (error) {
    // An aborted signal turns whatever was thrown into the one REQUEST_CANCELLED error; without an
    // abort the work's own error goes through unchanged.
    throw signal?.aborted ? cancelled() : error
  }
}

/** A driver for each conversation that reaches other programs' windows, from its first call to its end. */
export function createDriverSessions({ open, log }: DriverSessionsOptions) {
  const live = new Map<string, DriverSession>()
  const ending = new Map<string, Promise<void>>()
  const schemaReader = new AjvJsonSchemaValidator()

  // Registers the session synchronously, before the driver is up, so that a second call arriving
  // meanwhile finds it in `live` and waits on the same `ready` instead of starting another
  // process.
  function begin(sessionId: string): DriverSession {
    const client = new Client({ name: 'marnu-computer', version: '1.0.0' })
    const session: DriverSession = {
      client,
      ready: connect(),
      driverSessionId: `marnu-${randomUUID().slice(0, 8)}`,
      inputSchemas: new Map(),
      outputSchemas: new Map(),
      validators: new Map(),
      looks: new Set(),
    }
    const drop = () => {
      // Compares the session and not just the id: a late close of an old driver must not remove
      // the successor that has taken its place.
      if (live.get(sessionId) === session) live.delete(sessionId)
    }
    client.onclose = drop
    // The next call tries anew.
    session.ready.catch(() => {
      drop()
      // A failed start may leave a running process behind, for example when listing the tools
      // times out after the connection stood. Closing the client ends it, and an error from that
      // closing has nobody left to hear it.
      void client.close().catch(() => undefined)
    })
    live.set(sessionId, session)
    return session

    // Called while the `session` object is still being built. It may touch `session` only after
    // its first await, when the constant has been assigned.
    async function connect(): Promise<void> {
      const { transport, stderr } = await open()
      if (stderr) logCuaMcpStderr(sessionId, stderr, log)
      await client.connect(transport, { timeout: CONNECT_TIMEOUT_MS })
      // Not by the client's own list, which would judge the answers by itself.
      const { tools } = await client.request({ method: 'tools/list' }, ListToolsResultSchema, {
        timeout: CONNECT_TIMEOUT_MS,
      })
      for (const { name, inputSchema, outputSchema, annotations } of tools) {
        session.inputSchemas.set(name, inputSchema)
        if (outputSchema) session.outputSchemas.set(name, outputSchema)
        if (annotations?.readOnlyHint) session.looks.add(name)
      }
    }
  }

  async function get(sessionId: string, signal?: AbortSignal): Promise<DriverSession> {
    if (signal?.aborted) throw cancelled()
    const before = live.get(sessionId)
    // Without a live session an earlier driver of this conversation may still be ending. Its end
    // is awaited so that two drivers do not run for one conversation; how it ended does not matter
    // here.
    if (!before) {
      await abortable(
        (ending.get(sessionId) ?? Promise.resolve()).catch(() => undefined),
        signal,
      )
      if (signal?.aborted) throw cancelled()
    }
    // Looks again, since another waiter may have begun a session during the await. No await stands
    // between this look and `begin`, so two waiters cannot both start one.
    const session = live.get(sessionId) ?? begin(sessionId)
    await abortable(session.ready, signal)
    return session
  }

  function validatorOf(session: DriverSession, tool: string): JsonSchemaValidator<unknown> | undefined {
    const schema = session.outputSchemas.get(tool)
    if (!schema) return undefined
    const known = session.validators.get(tool) ?? schemaReader.getValidator(schema as JsonSchemaType)
    session.validators.set(tool, known)
    return known
  }

  // Taking the session out of `live` and putting its end into `ending` happens without an await
  // between them, so a new call sees either the one or the other. A second clean-up during that
  // time joins the end already running.
  async function cleanUp(sessionId: string): Promise<void> {
    const session = live.get(sessionId)
    if (!session) return ending.get(sessionId)
    live.delete(sessionId)
    const end = endSession(session)
    ending.set(sessionId, end)
    await end
    // Removes its own entry only, so that a later end for the same conversation would stay listed.
    if (ending.get(sessionId) === end) ending.delete(sessionId)
  }

  // Waits for the start to settle first, since a driver still starting can be told nothing. Only
  // one that came up gets `end_session`, but the client is closed in both cases. Failures are
  // logged and not thrown, so a stubborn driver does not stop the clean-up.
  async function endSession({ client, ready, driverSessionId }: DriverSession): Promise<void> {
    const isReady = await ready.then(
      () => true,
      () => false,
    )
    const params = { name: 'end_session', arguments: { session: driverSessionId } }
    if (isReady) {
      await client
        .callTool(params, undefined, { timeout: END_SESSION_TIMEOUT_MS })
        .catch((error) => log.warn('cua-driver MCP end_session failed', { error: errorText(error) }))
    }
    await client.close().catch((error) => log.warn('cua-driver MCP client close failed', { error: errorText(error) }))
  }

  return {
    /** `checkpoint` throws where nothing may be done any more: the driver can take long to start. */
    async call(
      sessionId: string,
      tool: string,
      args: JsonRecord,
      signal?: AbortSignal,
      checkpoint?: () => void,
    ): Promise<CallToolResult> {
      const session = await get(sessionId, signal)
      // Stands after the wait for the driver and before anything is sent: what was allowed when
      // the call came in may no longer be so now.
      checkpoint?.()
      const { client, driverSessionId, inputSchemas, looks } = session
      // The schemas are complete here because `get` has awaited `ready`; they decide which session
      // keys the tool accepts.
      const call = { name: tool, arguments: applyDriverSessionArgs(tool, args, driverSessionId, inputSchemas) }
      try {
        return await callComputerToolWithOutputValidation(
          client,
          call,
          validatorOf(session, tool),
          looks.has(tool),
          signal,
        )
      } catch (error) {
        throw signal?.aborted ? cancelled() : error
      }
    },
    cleanUp,
    async dispose(): Promise<void> {
      await Promise.all([...live.keys()].map((sessionId) => cleanUp(sessionId)))
      // Sessions already ending before this call are no longer in `live`, so their ends are
      // awaited separately.
      await Promise.all(ending.values())
    },
  }
}

/** What the driver says beside its answers. A line without an end is shown by its beginning, and dropped. */
export function logCuaMcpStderr(sessionId: string, stderr: Readable, log: Pick<Logger, 'debug'>): void {
  // The piece of a line still waiting for its newline. After 'ab' and then 'c\nd', the line 'abc'
  // has been told and 'd' is kept here.
  let rest = ''
  const tell = (line: string) => {
    if (line.trim()) log.debug('cua-driver mcp stderr', { sessionId, line: line.trim() })
  }
  stderr.on('data', (piece: Buffer | string) => {
    const lines = `${rest}${piece}`.split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) tell(line)
    // Bounds the memory that output without newlines can take up.
    if (rest.length <= STDERR_PREVIEW_CHARS) return
    tell(rest.slice(0, STDERR_PREVIEW_CHARS))
    rest = ''
  })
  // The last line may lack a newline and would otherwise be lost; an empty rest is passed over by
  // `tell`.
  stderr.on('end', () => tell(rest))
}
