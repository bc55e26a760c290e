/*
 * Offers an agent read-only questions about TypeScript code, answered by a language server. A call
 * is checked against its schema, borrows a client for the working directory from the shared pool,
 * opens the file asked about, and turns the answer into lines of text. Tool servers are made per
 * conversation, while the pool behind them lives until `dispose`.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { timeLimit } from '../../foundation/timeLimit'
import { resolvePathInsideRoot, type ToolCaller, type ToolServer } from '../framework'
import { formatDocumentSymbolHierarchical, formatHover, formatLocation, symbolKindName } from './format'
import { filterGitIgnoredUris, type RunGit } from './ignoredFiles'
import type { LanguageClient, Place } from './languageServerClient'
import { LanguageServerPool } from './pool'
import { findLanguageServer, isTypeScriptProject } from './program'
import { findSourceFile } from './sourceFile'
import type { Location } from './types'

const NAME = 'marnu_lsp'
const CALL_LIMIT_MS = 60_000
const MAX_RESULTS = 200

const file = z.string().min(1).describe('Relative to the current working directory.')
const place = {
  file,
  line: z.number().int().min(1).describe('1-based, as shown in editors.'),
  character: z.number().int().min(1).describe('1-based, as shown in editors.'),
}
type AskedPlace = z.infer<z.ZodObject<typeof place>>

export interface LanguageTools {
  /** Nothing for a folder without TypeScript. */
  serversFor(caller: ToolCaller): Promise<readonly ToolServer[]>
  dispose(): Promise<void>
}

/** What a compiler knows of the code in the working directory. */
export function createLanguageTools(runGit: RunGit): LanguageTools {
  // Without a program there is no pool and no tool server, so `serversFor` answers an empty list
  // for any folder.
  const program = findLanguageServer()
  const pool = program === undefined ? undefined : new LanguageServerPool(program)
  const server: ToolServer | undefined = pool && {
    name: NAME,
    isTrusted: true,
    groups: ['code'],
    create: ({ workingDir }) => createServer(pool, runGit, workingDir),
  }
  return {
    serversFor: async ({ workingDir }) => (server && (await isTypeScriptProject(workingDir)) ? [server] : []),
    dispose: async () => pool?.dispose(),
  }
}

function createServer(pool: LanguageServerPool, runGit: RunGit, workingDir: string): McpServer {
  const server = new McpServer({ name: NAME, version: '1' })

  function add<Shape extends z.ZodRawShape>(
    name: string,
    description: string,
    inputSchema: Shape,
    answer: (client: LanguageClient, args: z.infer<z.ZodObject<Shape>>, signal: AbortSignal) => Promise<string>,
  ): void {
    const shape = z.object(inputSchema)
    server.registerTool(
      name,
      { description, inputSchema: shape },
      async (args: unknown, extra: { signal: AbortSignal }) => {
        // Ends when the agent cancels or when the limit runs out, whichever is first. It reaches
        // the requests to the language server, but `pool.use` itself isn't given it.
        const signal = AbortSignal.any([extra.signal, timeLimit(CALL_LIMIT_MS)])
        // The arguments arrive as unknown. Parsing gives `answer` its typed values, and a mismatch
        // rejects the call before a question is sent.
        const text = await pool.use(workingDir, (client) => answer(client, shape.parse(args), signal))
        return { content: [{ type: 'text', text }] }
      },
    )
  }
  // Opening again before each question matters: the client compares the text on disk with what it
  // last sent, and tells the server when they differ.
  const open = async (client: LanguageClient, asked: string) =>
    client.ensureFileOpen(await resolvePathInsideRoot(workingDir, asked))
  const find = async (client: LanguageClient, asked: AskedPlace): Promise<Place> => ({
    uri: await open(client, asked.file),
    line: asked.line - 1,
    character: asked.character - 1,
  })
  const listLocations = (found: readonly Location[]) => list(found.map((one) => formatLocation(one, workingDir)))
  /** What is built or fetched is no place to read or to change. */
  async function withoutIgnored<T>(found: readonly T[], uriOf: (one: T) => string): Promise<readonly T[]> {
    // All addresses go to git in one call. The order and any duplicates of `found` stay as they
    // were.
    const ignored = await filterGitIgnoredUris(workingDir, found.map(uriOf), runGit)
    return found.filter((one) => !ignored.has(uriOf(one)))
  }

  add(
    'lsp_hover',
    'Return TypeScript hover/type information at a concrete file position.',
    place,
    async (client, asked, signal) => {
      const hover = await client.hover(await find(client, asked), signal)
      return hover ? formatHover(hover) : 'No hover information at this position.'
    },
  )
  // Definitions aren't filtered by git: one that lies in an ignored folder, such as an installed
  // package, is still the answer.
  add(
    'lsp_definition',
    'Find where the TypeScript symbol at a concrete file position is defined.',
    place,
    async (client, asked, signal) => listLocations(await client.definitions(await find(client, asked), signal)),
  )
  add(
    'lsp_references',
    'Find every use of the TypeScript symbol at a concrete file position, without git-ignored files.',
    place,
    async (client, asked, signal) => {
      const found = await client.references(await find(client, asked), signal)
      return listLocations(await withoutIgnored(found, ({ uri }) => uri))
    },
  )
  add(
    'lsp_document_symbols',
    'List the symbols of a TypeScript file: what it declares, and on which line.',
    { file },
    async (client, asked, signal) => {
      const symbols = await client.documentSymbols(await open(client, asked.file), signal)
      return list(symbols.flatMap((symbol) => formatDocumentSymbolHierarchical(symbol)))
    },
  )
  add(
    'lsp_workspace_symbols',
    'Find TypeScript symbols of the whole project by a part of their name, without git-ignored files.',
    {
      query: z.string().min(1),
      file: file.optional().describe('Any file of the project meant, where the working directory holds several.'),
    },
    async (client, asked, signal) => {
      // A file that was named comes first. Otherwise one is looked up only while the server has
      // none open, since it needs an open file to know the project; if none is found, the question
      // is asked all the same.
      const known = asked.file ?? (client.hasOpenFile ? undefined : await findSourceFile(workingDir))
      if (known) await open(client, known)
      const found = await client.workspaceSymbols(asked.query, signal)
      // Filtered before `list` cuts, so ignored files don't use up the places of the others.
      const symbols = await withoutIgnored(found, ({ location }) => location.uri)
      return list(
        symbols.map(
          ({ name, kind, location }) => `${name} (${symbolKindName(kind)}) - ${formatLocation(location, workingDir)}`,
        ),
      )
    },
  )
  return server
}

function list(lines: readonly string[]): string {
  if (!lines.length) return 'Nothing found.'
  // With 250 lines the first 200 are kept and `… and 50 more` follows; with 200 or fewer nothing
  // is added.
  const left = lines.length - MAX_RESULTS
  return [...lines.slice(0, MAX_RESULTS), ...(left > 0 ? [`… and ${left} more`] : [])].join('\n')
}
