import path from 'node:path'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import * as z from 'zod'
import type { LocalAccess } from '../../../agents/types'
import { errorText } from '../../../foundation/errorCode'
import type { ToolServer } from '../../../tools/framework'
import { allow as allowCall } from './allow'
import { runCommand } from './command'
import { FileTools, ToolFault } from './files'
import { COMMAND_LIMIT_MS, MAX_COMMAND_LIMIT_MS } from './limits'
import { checkPageAddress, readPage } from './webPage'

/** Claude Code keeps "workspace" for itself. */
export const WORKSPACE_SERVER = 'marnu_workspace'
export const WORKSPACE_TOOLS = ['Bash', 'Read', 'Write', 'Edit', 'WebFetch'] as const

/** A call as the agent's program makes it. Not each tells by which id the conversation knows it. */
export interface ToldCall {
  readonly toolName: string
  readonly input: JsonRecord
  readonly toolUseId: string | undefined
}

export interface WorkspaceToolsOptions {
  readonly workingDir: string
  readonly access: LocalAccess
  /** The session has heard of this call, so that its files are kept as they were before. Answers its id, if it has one. */
  readonly whenTold: (call: ToldCall) => Promise<string | undefined>
  /** Under which the list of processes shows the commands: what outlives the app is ended by the next start. */
  readonly processName: string
}

interface Call {
  readonly signal: AbortSignal
  readonly toolUseId: string | undefined
}

interface Asked {
  readonly signal: AbortSignal
  readonly _meta?: { readonly [key: string]: unknown } | undefined
}

/**
 * The tools by which an agent on another computer works in a session's folder here, under the names that its own have. They
 * ask as a local agent would.
 */
export function createWorkspaceTools({ workingDir, access, whenTold, processName }: WorkspaceToolsOptions) {
  const files = new FileTools()
  let stop = new AbortController()
  const place = (file: string) => path.resolve(workingDir, file)

  const allow = (toolName: string, input: JsonRecord, call: Call) => allowCall(access, { toolName, input, ...call })

  async function run(given: string, timeoutMs: number, call: Call): Promise<CallToolResult> {
    if (!given.trim()) throw new ToolFault('command is required.')
    const { command } = await allow('bash', { command: given }, call)
    const env = await access.commandEnvironment()
    call.signal.throwIfAborted()
    const { signal } = call
    const end = await runCommand(String(command), { argv0: processName, cwd: workingDir, env, timeoutMs, signal })
    return { content: [{ type: 'text', text: end.text || '(no output)' }], isError: end.isError }
  }

  /** The agent goes on, whatever becomes of a call. */
  const answer =
    <Args extends JsonRecord>(toolName: string, work: (args: Args, call: Call) => Promise<CallToolResult | string>) =>
    async (args: Args, { signal, _meta }: Asked): Promise<CallToolResult> => {
      const stopped = AbortSignal.any([signal, stop.signal])
      const named = _meta?.['claudecode/toolUseId']
      try {
        const call = { toolName, input: args, toolUseId: typeof named === 'string' ? named : undefined }
        const result = await work(args, { signal: stopped, toolUseId: await whenTold(call) })
        return typeof result === 'string' ? { content: [{ type: 'text', text: result }] } : result
      } catch (error) {
        return { content: [{ type: 'text', text: errorText(error) }], isError: true }
      }
    }

  const server: ToolServer = {
    name: WORKSPACE_SERVER,
    isTrusted: true,
    create() {
      const made = new McpServer({ name: WORKSPACE_SERVER, version: '1' })
      const file = z.string().min(1).describe('The path of the file.')
      made.registerTool(
        'Bash',
        {
          description:
            'Runs a command in the folder of the workspace and answers with what it prints. Each command begins there anew, and what it leaves running ends with it. Search files with rg and find.',
          inputSchema: {
            command: z.string(),
            description: z.string().optional().describe('What it does, in a few words.'),
            timeout: z.number().min(1).max(MAX_COMMAND_LIMIT_MS).optional().describe('In milliseconds.'),
          },
        },
        answer('Bash', ({ command, timeout = COMMAND_LIMIT_MS }, call) => run(command, timeout, call)),
      )
      made.registerTool(
        'Read',
        {
          description: 'Reads a text file of the workspace with the numbers of its lines, or a picture.',
          inputSchema: {
            file_path: file,
            offset: z.int().min(1).optional().describe('The first line.'),
            limit: z.int().min(1).optional().describe('How many lines.'),
          },
        },
        answer('Read', async ({ file_path, offset, limit }, call) => {
          const { path: at } = await allow('read', { path: place(file_path) }, call)
          const read = await files.read(place(String(at)), { ...(offset && { offset }), ...(limit && { limit }) })
          return { content: [read] }
        }),
      )
      made.registerTool(
        'Write',
        {
          description: 'Writes a whole file. One that exists has to be read first.',
          inputSchema: { file_path: file, content: z.string() },
        },
        answer('Write', async ({ file_path, content }, call) => {
          const allowed = await allow('write', { path: place(file_path), content }, call)
          return files.write(place(String(allowed.path)), String(allowed.content))
        }),
      )
      made.registerTool(
        'Edit',
        {
          description:
            'Replaces a text in a file that was read before. It has to stand there once, unless all are meant.',
          inputSchema: {
            file_path: file,
            old_string: z.string(),
            new_string: z.string(),
            replace_all: z.boolean().optional(),
          },
        },
        answer(
          'Edit',
          async ({ file_path, old_string: oldText, new_string: newText, replace_all: isForAll = false }, call) => {
            const allowed = await allow('edit', { path: place(file_path), oldText, newText }, call)
            const edit = { oldText: String(allowed.oldText), newText: String(allowed.newText), isForAll }
            return files.edit(place(String(allowed.path)), edit)
          },
        ),
      )
      made.registerTool(
        'WebFetch',
        {
          description: 'Reads a web page as text.',
          inputSchema: {
            url: z.string(),
            prompt: z.string().optional().describe('Not used: the whole page is answered.'),
            start_index: z.int().min(0).optional().describe('Where to go on in a long page.'),
          },
        },
        answer('WebFetch', async ({ url: given, start_index: start = 0 }, call) => {
          const url = checkPageAddress(given)
          await allow('WebFetch', { url }, call)
          return readPage(url, start, call.signal)
        }),
      )
      return made
    },
  }
  return {
    server,
    /** Ends all that runs just now. Later calls are new ones. */
    stopAll(): void {
      stop.abort()
      stop = new AbortController()
    },
  }
}
