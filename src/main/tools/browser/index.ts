import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import type { BrowserBackend, BrowserRuntimeRequest } from '../../browser/types'
import { createLogger } from '../../foundation/logger'
import {
  type ConsentDeps,
  createToolConsent,
  errorPayload,
  logToolResultErrorCode,
  okPayload,
  type ToolCaller,
  type ToolResult,
  type ToolServer,
} from '../framework'

export interface BrowserToolsOptions {
  readonly browser: () => Promise<Pick<BrowserBackend, 'call'>>
  readonly consent: ConsentDeps
}

const NAME = 'marnu_browser'
const tab = z.string().min(1).max(128).describe('The targetId of a tab, as browser_tabs and browser_open tell it.')

/** The tools by which agents use the pages beside their conversation. Looking is free; what acts follows the session's rights. */
export function createBrowserTools({ browser, consent: deps }: BrowserToolsOptions): ToolServer {
  const logger = createLogger('tools/browser')
  const consent = createToolConsent(deps)
  const allowed = new Set<string>()

  async function mayAct(caller: ToolCaller, toolName: string, input: object, signal: AbortSignal): Promise<boolean> {
    const { mode, isPlanning } = await consent.rightsOf(caller)
    if (isPlanning) return false
    const grant = `${caller.sessionId} ${toolName}`
    if (mode === 'bypassPermissions' || allowed.has(grant)) return true
    const suggestions = [
      { type: 'addRules', behavior: 'allow' as const, rules: [{ toolName }], destination: 'session' },
    ]
    const answer = await consent.ask(caller, { toolName, input: { ...input }, suggestions }, signal)
    if (answer === 'always') allowed.add(grant)
    return answer !== 'refused'
  }

  async function call(request: BrowserRuntimeRequest, caller: ToolCaller): Promise<ToolResult> {
    const { sessionId } = caller
    if (!sessionId) return errorPayload('NO_SESSION_CONTEXT', 'It is not known in which conversation this would be.')
    const result = await (await browser()).call(request, { sessionId })
    if (!result.ok) return errorPayload(result.errorCode, result.message)
    const { mimeType, data, ...rest } = result.data
    if (typeof data !== 'string' || typeof mimeType !== 'string') return okPayload(result.data)
    return { content: [{ type: 'image', data, mimeType }, ...okPayload(rest).content] }
  }

  return {
    name: NAME,
    isTrusted: true,
    groups: ['browser'],
    create(caller) {
      const server = new McpServer({ name: NAME, version: '1.0.0' })
      const add = <Shape extends z.ZodRawShape>(
        name: string,
        description: string,
        inputSchema: Shape,
        requestOf: (args: z.infer<z.ZodObject<Shape>>) => BrowserRuntimeRequest,
        acts = false,
      ) => {
        const run = async (args: z.infer<z.ZodObject<Shape>>, { signal }: { signal: AbortSignal }) => {
          const isAllowed = !acts || (await mayAct(caller, name, args, signal))
          const result = isAllowed
            ? await call(requestOf(args), caller)
            : errorPayload('PERMISSION_DENIED', 'The user refused this.')
          logToolResultErrorCode({ logger, server: NAME, tool: name, result, sessionId: caller.sessionId })
          return result
        }
        server.registerTool(name, { description, inputSchema }, run as never)
      }
      add('browser_tabs', 'Lists the pages that are open beside this conversation.', {}, () => ({ action: 'tabs' }))
      add(
        'browser_open',
        'Opens a web page in a new tab beside the conversation, where the user sees it too.',
        { url: z.string().min(1).max(8000) },
        ({ url }) => ({ action: 'open', url }),
      )
      add(
        'browser_navigate',
        'Leads a tab to another address.',
        { tab, url: z.string().min(1).max(8000) },
        ({ tab: targetId, url }) => ({ action: 'navigate', targetId, url }),
      )
      add(
        'browser_read',
        'Reads a page: one line for each thing on it. What stands behind ref= names it for browser_act, until the page changes. What people type into password and code fields is left out.',
        { tab },
        ({ tab: targetId }) => ({ action: 'snapshot', targetId }),
      )
      add('browser_screenshot', 'Shows what is to be seen of a page now.', { tab }, ({ tab: targetId }) => ({
        action: 'screenshot',
        targetId,
        type: 'jpeg',
      }))
      add('browser_close', 'Closes a tab.', { tab }, ({ tab: targetId }) => ({ action: 'close', targetId }))
      add(
        'browser_act',
        'Does something on a page: click, hover, type (text, submit), press (key), select (values). Read the page first, and again afterwards.',
        {
          tab,
          kind: z.enum(['click', 'hover', 'type', 'press', 'select']),
          ref: z.string().max(100).optional().describe('As browser_read names it.'),
          text: z.string().max(100_000).optional(),
          submit: z.boolean().optional().describe('Presses Enter afterwards.'),
          key: z.string().max(100).optional().describe('Such as Enter, ArrowDown or Control+A.'),
          values: z.array(z.string().max(1000)).max(100).optional(),
        },
        ({ tab: targetId, ...request }) => ({ action: 'act', targetId, request }),
        true,
      )
      return server
    },
  }
}
