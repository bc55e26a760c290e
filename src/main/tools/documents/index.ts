/*
 * Puts the writing and reading tools for documents behind one MCP server and decides when each
 * call may run. A build first needs consent and then one of the build turns; a read just needs a
 * read turn. Whatever is thrown on the way becomes an error result, which is logged and handed to
 * the agent. Registry, turns and consent are made once and shared by all servers that `create`
 * gives out.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { Shell } from '../../../shell/types'
import { createLogger } from '../../foundation/logger'
import { createTurns } from '../../foundation/turns'
import {
  type ConsentDeps,
  describeTool,
  errorPayload,
  logToolResultErrorCode,
  type ToolCaller,
  ToolRegistry,
  type ToolServer,
  unexpectedFailure,
} from '../framework'
import { DocsPathError } from './documentErrors'
import { addReadingTools } from './readingTools'
import { createWriteConsent } from './writeConsent'
import { addWritingTools } from './writingTools'

export { runDocumentJob } from './runJob'

export interface DocumentToolsOptions {
  readonly workersDir: string
  readonly shell: Pick<Shell, 'startHelper' | 'printPdf'>
  readonly consent: ConsentDeps
}

export type DocsToolRegistry = ToolRegistry<'documents'>

const NAME = 'marnu_docs'
/** For all agents together. A single document can take a gigabyte while it is built. */
const MAX_BUILDS = 2
/**
 * Counted apart from the builds, so up to two builds and four reads can run side by side.
 */
const MAX_READS = 4

const TAIL = 'Paths are relative to the working directory of the session, and nothing outside of it can be reached.'

/** The tools by which agents write and read office documents. */
export function createDocumentTools(options: DocumentToolsOptions): ToolServer {
  const registry: DocsToolRegistry = new ToolRegistry(['documents'])
  addWritingTools(registry, options)
  // Has to stand between the two calls: what is registered by now counts as a builder. A tool
  // added to the registry earlier would need consent, one added later takes a read turn.
  const builders = new Set(registry.list().map(({ name }) => name))
  addReadingTools(registry, options)
  const logger = createLogger('tools/documents')
  const takeBuildTurn = createTurns(MAX_BUILDS)
  /** Builds take minutes, and no read waits for them. */
  const takeReadTurn = createTurns(MAX_READS)
  const mayWrite = createWriteConsent(NAME, options.consent)

  async function call(tool: string, args: unknown, caller: ToolCaller, signal: AbortSignal) {
    const work = async () => {
      const call = () => registry.call(tool, args, caller)
      // Reads ask for no consent, they just wait for their turn.
      if (!builders.has(tool)) return takeReadTurn(call, signal)
      // Before its turn: the user may be elsewhere, and other documents don't wait for him.
      await mayWrite(caller, args, signal)
      return takeBuildTurn(call, signal)
    }
    // This catches failures of the consent, of the waiting and of the tool alike. A
    // `DocsPathError` keeps its code and hint, anything else is handled as unexpected.
    const result = await work().catch((error) => {
      if (!(error instanceof DocsPathError)) return unexpectedFailure(error)
      const { code, message, hint } = error
      // The message stands in `data` once more, next to the hint.
      return errorPayload(code, message, { data: { message, hint } })
    })
    logToolResultErrorCode({ logger, server: NAME, tool, result, sessionId: caller.sessionId })
    return result
  }

  return {
    name: NAME,
    isTrusted: true,
    groups: ['documents'],
    // Each caller gets a server of its own, and its `caller` is bound to every tool there, so a
    // call works in the folder of its own session.
    create(caller) {
      const server = new McpServer({ name: NAME, version: '1.0.0' })
      for (const tool of registry.list()) {
        const description = `${describeTool(tool).description} ${TAIL}`
        server.registerTool(
          tool.name,
          { description, inputSchema: tool.inputShape },
          (args: unknown, { signal }: { signal: AbortSignal }) => call(tool.name, args, caller, signal),
        )
      }
      return server
    },
  }
}
