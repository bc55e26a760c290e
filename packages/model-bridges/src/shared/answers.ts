import type { ServerResponse } from 'node:http'
import { formatEvent } from '../sse/writer'
import type { JsonObject, UpstreamResponse } from '../types'

const KEEP_ALIVE_INTERVAL_MS = 15_000

export function sendJson(
  res: ServerResponse,
  status: number,
  body: unknown,
  headers: Readonly<Record<string, string>> = {},
): void {
  const bytes = Buffer.from(JSON.stringify(body))
  res.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': String(bytes.byteLength),
    'cache-control': 'no-store',
    ...headers,
  })
  res.end(bytes)
}

/** The error form of the OpenAI protocols. */
export const openAiError = (type: string, code: string | null, message: string): JsonObject => ({
  error: { type, code, message },
})

/** The error form of Anthropic Messages; it is also the data of the stream's "error" event. */
export const anthropicError = (type: string, message: string): JsonObject => ({
  type: 'error',
  error: { type, message },
})

export function startEventStream(res: ServerResponse): void {
  res.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' })
  res.flushHeaders()
}

/** Agents give up on a stream that stays silent, and models may think for long. Gives the function that stops it. */
export function keepStreamAlive(res: ServerResponse, type: string): () => void {
  const timer = setInterval(() => {
    if (!res.writableNeedDrain && !res.destroyed) res.write(formatEvent({ type }))
  }, KEEP_ALIVE_INTERVAL_MS)
  return () => clearInterval(timer)
}

/** What a refused request may tell the agent about trying again. */
export function retryHeaders(upstream: Pick<UpstreamResponse, 'headers'>): Record<string, string> {
  const value = upstream.headers.get('retry-after')
  return value ? { 'retry-after': value } : {}
}

/** The data owner is changing just now: whoever wired the bridge answers this, so it is never wrapped. */
export const isOwnerBoundaryPending = (error: unknown): boolean =>
  error instanceof Error && (error as { code?: unknown }).code === 'owner_boundary_pending'

export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
