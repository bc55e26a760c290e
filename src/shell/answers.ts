import http from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import type { PageFileAnswer } from './types'

// What the servers of the app's pages and of the sites beside them have in common.

export function refuse(response: http.ServerResponse, status: number) {
  response.writeHead(status, { 'content-type': 'text/plain', 'cache-control': 'no-store' })
  response.end(http.STATUS_CODES[status])
}

export function hasCookie(request: http.IncomingMessage, name: string, secret: string): boolean {
  const sent = (request.headers.cookie ?? '').split('; ').find((pair) => pair.startsWith(`${name}=`))
  return sent !== undefined && isSameSecret(sent.slice(name.length + 1), secret)
}

/** The whole body of a request, or null when it is longer than allowed. */
export async function readBytes(request: http.IncomingMessage, limit: number): Promise<Buffer | null> {
  if (Number(request.headers['content-length'] ?? 0) > limit) return null
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > limit) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export const readBody = async (request: http.IncomingMessage, limit: number): Promise<string | null> =>
  (await readBytes(request, limit))?.toString('utf8') ?? null

/** Null for a path that no file of ours can have. */
export function decodePath(path: string): string | null {
  try {
    const decoded = decodeURIComponent(path)
    return decoded.includes('\0') || decoded.split(/[\\/]/).includes('..') ? null : decoded
  } catch {
    return null
  }
}

export async function sendAnswer(
  request: http.IncomingMessage,
  response: http.ServerResponse,
  { status = 200, headers, body }: PageFileAnswer,
): Promise<void> {
  response.writeHead(status, { ...headers })
  const content = body instanceof Uint8Array ? Readable.from([body]) : body
  if (request.method !== 'HEAD') return pipeline(content, response)
  if (content instanceof Readable) content.destroy()
  response.end()
}
