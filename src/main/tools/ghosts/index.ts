/*
 * Builds the tool server through which agents list a user's plug-ins, read their manuals, call
 * their tools and begin logins. createGhostTools makes the shared parts once, and create then
 * builds a server for one caller, whose working folder decides which plug-ins it sees. The tools
 * registered here run their work through answer, which turns a rejection into an error result and
 * passes the result on for logging. noteEvent and ghost_call share one toolUses object across all
 * these servers.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { GhostCalls, InstalledGhost } from '../../ghosts/types'
import type { MediaFiles } from '../../media/types'
import {
  type ConsentDeps,
  type ConsentReview,
  errorPayload,
  logToolResultErrorCode,
  okPayload,
  type ToolCaller,
  type ToolResult,
  type ToolServer,
} from '../framework'
import { createForgeTools, type ForgeToolsDeps } from './forgeTools'
import { createGhostCaller } from './ghostCall'
import { isForAgents, toMarnuGhostInfo } from './ghostInfo'
import { MAX_ATTACHMENTS } from './limits'
import { manualFailure, readInstalledManual } from './manual'
import { formatGhostRoster } from './roster'
import { createToolUses } from './toolUses'
import type { ConnectionRequest, DescribeNamedFiles, EnsureSetup, FoundGhost, GhostAccess, ShowMedia } from './types'

export type { ConnectionRequest, FoundGhost, GhostAccess } from './types'

/**
 * The whole object also goes to createGhostCaller and createForgeTools, so a field that
 * createGhostTools doesn't read itself, such as calls or showMedia, is still passed on.
 */
export interface GhostToolsOptions extends ConsentReview, ForgeToolsDeps {
  readonly access: GhostAccess
  readonly calls: Pick<GhostCalls, 'callGhostTool'>
  readonly consent: ConsentDeps
  /** What the user still has to give to a plug-in, as its agent reads it. */
  readonly assessSetup: (key: string) => unknown
  /** Leads the user through a login, and answers how that went. */
  readonly connectAccount: (request: ConnectionRequest, caller: ToolCaller, signal: AbortSignal) => Promise<unknown>
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
  readonly openDeposit: (ghostKey: string, folder: string, signal: AbortSignal) => Promise<string>
  readonly isPathAllowed: (place: string) => boolean
  readonly ensureSetup: EnsureSetup
  readonly describeNamedFiles: DescribeNamedFiles
  readonly showMedia: ShowMedia
}

export interface GhostTools extends ToolServer {
  /** What sessions tell of their calls, by which a card finds its place. */
  readonly noteEvent: (sessionId: string, event: SessionEvent) => void
}

const NAME = 'marnu'

const ghost_id = z.string().min(1).max(200).describe('As ghost_list names it.')
/**
 * Null and a missing value are two different wishes, so neither may be folded into the other on
 * the way to access.find or connectAccount.
 */
const namespace = z
  .string()
  .max(64)
  .nullable()
  .optional()
  .describe('Only where several plug-ins have the same id; null is the one without a namespace.')

/** The tools by which agents use the plug-ins of the user, and make new ones. */
export function createGhostTools(options: GhostToolsOptions): GhostTools {
  const { access, assessSetup, connectAccount } = options
  const logger = createLogger('tools/ghosts')
  // One for all servers made below: noteEvent is handed out from it, and callGhost gets the same
  // object. One for each caller would part the two.
  const toolUses = createToolUses('ghost_call')

  // Without a working folder the list is empty, and find refuses in that case too, so listing and
  // calling agree.
  const listFor = ({ workingDir }: ToolCaller) => (workingDir ? access.list(workingDir).filter(isForAgents) : [])

  function find(caller: ToolCaller, reference: string, wanted: string | null | undefined): FoundGhost {
    const found = access.find(reference, caller.workingDir, wanted)
    // A failed lookup goes back unchanged, with its own code and message. One that was found, yet
    // has nothing for agents or no working folder to be used from, gets the refusal below.
    if (!found.ok || (caller.workingDir && isForAgents(found.ghost))) return found
    return {
      ok: false,
      errorCode: 'GHOST_NOT_FOUND',
      message: 'This plug-in has nothing for agents. Do not try again.',
    }
  }

  /** One that can't be told costs the others nothing. */
  async function describe(ghost: InstalledGhost) {
    // Starting from a resolved promise turns a synchronous throw of assessSetup into a rejection
    // as well, so the catch meets both. It answers undefined, and the plug-in is then listed
    // without its setup.
    const setup = await Promise.resolve()
      .then(() => assessSetup(ghost.key))
      .catch((error) => {
        logger.warn('ghost setup assessment omitted from discovery', { ghostId: ghost.key, errorType: nameOf(error) })
      })
    return toMarnuGhostInfo(ghost, setup ?? undefined)
  }

  const callGhost = createGhostCaller({ ...options, toolUses, find })
  const addForgeTools = createForgeTools(options)

  async function answer(tool: string, caller: ToolCaller, work: () => Promise<ToolResult>): Promise<ToolResult> {
    // An error without a code of its own is told as INTERNAL. work has to return a promise: a
    // throw before that would bypass this catch and reject answer itself.
    const result = await work().catch((error) => errorPayload(errorCode(error) ?? 'INTERNAL', errorText(error)))
    logToolResultErrorCode({ logger, server: NAME, tool, result, sessionId: caller.sessionId })
    return result
  }

  return {
    name: NAME,
    isTrusted: true,
    noteEvent: toolUses.noteEvent,
    create(caller) {
      // The roster is fixed when the server is made, while ghost_list asks for the plug-ins anew
      // with each call. After an install the two can differ until a new server is created.
      const roster = formatGhostRoster(listFor(caller))
      const server = new McpServer({ name: NAME, version: '1' }, { ...(roster && { instructions: roster }) })
      // pi tells its model nothing of a server but the descriptions of its tools.
      const told = caller.agentKind === 'pi' && roster ? `\n\n${roster}` : ''

      server.registerTool(
        'ghost_list',
        { description: `Lists the user's plug-ins that you can use here, with their tools and arguments.${told}` },
        () =>
          answer('ghost_list', caller, async () => {
            const ghosts = await Promise.all(listFor(caller).map(describe))
            const hint = ghosts.length
              ? '按 manual 索引用 ghost_manual 读取手册;有工具时用 ghost_call({ghost_id, namespace, tool, args}) 调用已声明工具。同名插件必须带 namespace（null=root）。清单实时,勿缓存。'
              : '当前没有已启用的插件。用户可在主界面侧边栏「插件」中安装或启用插件。'
            return okPayload({ ghosts, hint })
          }),
      )

      server.registerTool(
        'ghost_manual',
        {
          description: "Reads the manual of a plug-in. Without a path: its contents, or its only part's first page.",
          inputSchema: {
            ghost_id,
            namespace,
            path: z.string().max(512).optional().describe('Of a page, or the name of a part of the manual.'),
          },
        },
        (args) =>
          answer('ghost_manual', caller, async () => {
            const found = find(caller, args.ghost_id, args.namespace)
            // Failures that readInstalledManual knows come back as a result; whatever it throws is
            // logged here and told in general words, without the error's own text.
            const result = found.ok
              ? await readInstalledManual(found.ghost, args.path).catch((error) => {
                  const ghostId = args.ghost_id.slice(0, 64)
                  logger.warn('ghost_manual failed', { ghostId, errorType: nameOf(error) })
                  return manualFailure('INTERNAL', '插件手册读取失败;不要重试,可提示用户更新或重装插件。')
                })
              : manualFailure(found.errorCode, found.message)
            // The text is the same kind of JSON either way; isError tells the MCP client of a
            // failure without its having to parse that.
            return { content: [{ type: 'text', text: JSON.stringify(result) }], ...(!result.ok && { isError: true }) }
          }),
      )

      // The SDK checks the arguments against inputSchema before the handler runs, so callGhost
      // gets args as {} when they are left out, and never more than 16 attachments.
      server.registerTool(
        'ghost_call',
        {
          description:
            'Calls a tool of a plug-in. What it shows to the user appears in the conversation by itself, and so do media that its answer names at the top ("tovra_…"). Any other address "marnu-media://…" is seen once you write it as a Markdown picture.',
          inputSchema: {
            ghost_id,
            namespace,
            tool: z.string().min(1).max(64).describe('As ghost_list names it.'),
            args: z.record(z.string(), z.unknown()).default({}),
            attachments: z
              .array(z.string().min(1).max(4096))
              .max(MAX_ATTACHMENTS)
              .optional()
              .describe('Pictures, sound or films for it: paths, or "marnu-media://" addresses.'),
            save_dir: z.string().min(1).max(4096).optional().describe('A folder in which it may put new files.'),
          },
        },
        (args, { signal, _meta }) => answer('ghost_call', caller, () => callGhost(args, caller, signal, _meta)),
      )

      server.registerTool(
        'connect_account',
        {
          description:
            'Asks the user to log in for a plug-in that needs it, when it says so or when the user wants another account.',
          inputSchema: {
            kind: z.enum(['plugin', 'host']).default('plugin'),
            id: z.string().min(1).max(200).describe('The id of the plug-in.'),
            namespace,
            reauthorize: z.boolean().default(false).describe('True: also when there is a login already.'),
          },
        },
        ({ kind, id, namespace: wanted, reauthorize }, { signal }) =>
          answer('connect_account', caller, async () => {
            // Only undefined counts as no namespace here, so a host login with namespace null is
            // refused too.
            if (kind === 'host' && (id !== 'grok' || wanted !== undefined)) {
              return errorPayload('UNSUPPORTED_CONNECTION', 'There is no such connection.')
            }
            // A key or a login is the user's own matter.
            if (caller.sessionId && options.consent.rightsOf(caller.sessionId)?.trust === 'others') {
              return errorPayload('PERMISSION_DENIED', "Only the user's own words begin a login.")
            }
            const request = { kind, id, ...(wanted !== undefined && { namespace: wanted }), reauthorize }
            // The catch gives undefined, so a failed login and an empty answer both end in
            // CONNECTION_UNAVAILABLE below.
            const result = await connectAccount(request, caller, signal).catch((error) => {
              logger.warn('connect_account failed', { errorType: nameOf(error) })
            })
            if (!result) return errorPayload('CONNECTION_UNAVAILABLE', 'The login could not be begun.')
            return { content: [{ type: 'text', text: JSON.stringify(result) }] }
          }),
      )

      addForgeTools(server, caller, answer)
      return server
    },
  }
}

/**
 * The log lines above get only the kind of an error, not its message: a TypeError gives
 * "TypeError", a thrown string gives "string".
 */
const nameOf = (error: unknown) => (error instanceof Error ? error.name : typeof error)
