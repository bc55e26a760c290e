import { randomUUID } from 'node:crypto'
import { createRequire } from 'node:module'
import { isRecord, type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { CallToolResultSchema, ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import { BlockedByDialog } from '../engine/dialogs'
import { PageRefusal } from '../engine/refusal'

/** The browser may ask the user whether it is to let anybody in. */
const ATTACH_MS = 60_000
const CALL_MS = 45_000
const NAME = 'user'

/** Where the browser is found: at its own address, or by the folder in which it keeps its profiles. */
export type ChromeMcpTarget = { readonly browserUrl: string } | { readonly userDataDir: string }

export interface ChromeMcpSession {
  /** Another one for each process, which counts the pages anew. */
  readonly id: string
  readonly call: CallTool
  close(): Promise<void>
}

export interface ToolAnswer {
  readonly structured: JsonRecord
  /** A picture, in base64. */
  readonly image?: string
}

export type CallTool = (
  tool: string,
  args?: JsonRecord,
  how?: { readonly timeoutMs?: number; readonly signal?: AbortSignal },
) => Promise<ToolAnswer>

/** All who want the same browser wait for one session. It starts for the first of them, and not at all once none is left. */
interface PendingChromeMcpAttach {
  readonly session: Promise<ChromeMcpSession>
  readonly abort: AbortController
  waiters: number
  isSettled: boolean
}

export interface ChromeMcpOptions {
  /** Starts the server, and answers the way to it. */
  readonly open?: (target: ChromeMcpTarget) => Transport
  readonly attachMs?: number
}

export type ChromeMcp = ReturnType<typeof createChromeMcp>

/** Reaches a browser that the user has opened, through the server that its makers give for that. The browser never ends with it. */
export function createChromeMcp({ open = openServer, attachMs = ATTACH_MS }: ChromeMcpOptions = {}) {
  const attaches = new Map<string, PendingChromeMcpAttach>()

  function startChromeMcpAttach(cacheKey: string, target: ChromeMcpTarget): PendingChromeMcpAttach {
    const abort = new AbortController()
    const client = new Client({ name: 'marnu-browser', version: '1.0.0' })
    const session: ChromeMcpSession = {
      id: randomUUID().slice(0, 8),
      call: callerOf(client, target),
      close: () => client.close().catch(() => {}), // it has ended by itself
    }
    const connect = async () => {
      const { signal } = abort
      await client.connect(open(target), { signal })
      // Only now it goes to the browser.
      await session.call('list_pages', {}, { signal, timeoutMs: attachMs })
      return session
    }
    const attach: PendingChromeMcpAttach = { session: connect(), abort, waiters: 0, isSettled: false }
    const forget = () => {
      if (attaches.get(cacheKey) === attach) attaches.delete(cacheKey)
    }
    // The next call starts anew.
    client.onclose = forget
    attach.session.then(
      () => {
        attach.isSettled = true
      },
      () => {
        forget()
        void session.close()
      },
    )
    attaches.set(cacheKey, attach)
    return attach
  }

  return {
    isAttached: (target: ChromeMcpTarget): boolean => attaches.has(JSON.stringify(target)),
    async getChromeMcpSession(target: ChromeMcpTarget, signal?: AbortSignal): Promise<ChromeMcpSession> {
      const cacheKey = JSON.stringify(target)
      const attach = attaches.get(cacheKey) ?? startChromeMcpAttach(cacheKey, target)
      const late = timeLimit(attachMs)
      attach.waiters++
      try {
        return await untilAborted(attach.session, AbortSignal.any([late, ...(signal ? [signal] : [])]))
      } catch (error) {
        if (error !== late.reason) throw error
        const text = `Chrome MCP existing-session attach for profile "${NAME}" timed out after ${attachMs}ms.`
        throw new PageRefusal(text, { status: 409 })
      } finally {
        attach.waiters--
        if (!attach.isSettled && attach.waiters === 0) {
          if (attaches.get(cacheKey) === attach) attaches.delete(cacheKey)
          attach.abort.abort()
        }
      }
    },
    /** Lets go of the browser. */
    async close(): Promise<void> {
      const open = [...attaches.values()]
      attaches.clear()
      for (const { abort } of open) abort.abort()
      await Promise.all(open.map(({ session }) => session.then(({ close }) => close()).catch(() => {}))) // never begun
    },
  }
}

const callerOf =
  (client: Client, target: ChromeMcpTarget): CallTool =>
  async (tool, args = {}, { timeoutMs: timeout = CALL_MS, signal } = {}) => {
    const request = { method: 'tools/call' as const, params: { name: tool, arguments: args } }
    const options = { timeout, ...(signal && { signal }) }
    const result = await client.request(request, CallToolResultSchema, options).catch((error) => {
      if (!(error instanceof McpError && error.code === ErrorCode.RequestTimeout)) throw error
      // The server does one thing after the other: whatever else it was asked for would wait for this.
      void client.close()
      throw new PageRefusal(`The browser did not answer within ${timeout}ms.`, { status: 504 })
    })
    const structured = recordOf(result.structuredContent)
    if (isRecord(structured.dialog)) throw new BlockedByDialog(stateOf(structured.dialog))
    if (result.isError) {
      const told = result.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
      const message = textOf(structured.errorMessage) ?? told.replace(/^Error: /, '')
      throw new PageRefusal(describeChromeMcpFailure({ message, tool, target }))
    }
    const image = result.content.find((part) => part.type === 'image')
    return { structured, ...(image && { image: image.data }) }
  }

/** A box of the page, as the other browsers tell of theirs. */
const stateOf = ({ type, message, defaultValue }: JsonRecord): BlockedByDialog['browserState'] => ({
  pending: [
    {
      ...{ id: 'd1', type: String(type), message: String(message), openedAt: new Date().toISOString() },
      ...(type === 'prompt' && { defaultValue: String(defaultValue) }),
    },
  ],
  recent: [],
})

interface ChromeMcpFailure {
  readonly message: string
  readonly tool: string
  readonly target: ChromeMcpTarget
}

/** With what to do about it, where it is the way to the browser that fails. */
export function describeChromeMcpFailure({ message, tool, target }: ChromeMcpFailure): string {
  if (!/could not connect|ECONNREFUSED|fetch failed|socket hang up/i.test(message)) return message
  if ('browserUrl' in target) {
    return `Chrome MCP tool "${tool}" failed for profile "${NAME}" while using the configured Chrome endpoint (${target.browserUrl}). Details: ${message}`
  }
  return `${message} If this browser was started with --remote-debugging-port, set the address of the user's own browser in Marnu's settings to that DevTools endpoint instead of relying on Chrome MCP auto-connect.`
}

/** It ends with its standard input, and so with the app, however that ends. */
function openServer(target: ChromeMcpTarget): Transport {
  const program = createRequire(import.meta.url).resolve('chrome-devtools-mcp/build/src/bin/chrome-devtools-mcp.js')
  const way =
    'browserUrl' in target
      ? ['--browserUrl', target.browserUrl]
      : ['--autoConnect', '--userDataDir', target.userDataDir]
  return new StdioClientTransport({
    command: process.execPath,
    args: [
      ...[program, ...way, '--experimentalStructuredContent'],
      // It would tell its makers what is done with it.
      ...['--no-usage-statistics', '--no-performance-crux'],
      // Which files a page gets is looked at before.
      '--allowUnrestrictedPaths',
    ],
    env: { CHROME_DEVTOOLS_MCP_NO_UPDATE_CHECKS: '1' },
    stderr: 'ignore',
  })
}
