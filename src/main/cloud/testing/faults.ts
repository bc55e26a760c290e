import fs from 'node:fs'
import type { ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer } from './state'

/** What goes wrong with the requests for a path, the given number of times or until it is taken back. */
export type Fault = { readonly times?: number } & (
  | { readonly kind: 'status'; readonly status: number; readonly code?: string; readonly retryAfter?: string }
  /** No answer ever comes. */
  | { readonly kind: 'hang' }
  /** The connection ends in the middle of the answer, or after the service has done its work. */
  | { readonly kind: 'cut' }
  | { readonly kind: 'nonsense' }
  | { readonly kind: 'late'; readonly delayMs: number }
)

/** Stands for all paths that have no fault of their own. */
export const EVERY_PATH = '*'

export function createFaults() {
  const planned = new Map<string, { readonly fault: Fault; left: number }>()
  return {
    plan: (path: string, fault: Fault) =>
      void planned.set(path, { fault, left: fault.times ?? Number.POSITIVE_INFINITY }),
    takeBack: (path: string) => void planned.delete(path),
    next(path: string): Fault | undefined {
      const found = planned.get(path) ?? planned.get(EVERY_PATH)
      if (!found || found.left <= 0) return undefined
      found.left--
      return found.fault
    },
  }
}

/** Answers as the fault wants it. What the service does is done before "cut", "nonsense" and "late", and only there. */
export async function send(response: ServerResponse, fault: Fault | undefined, answer: () => Answer): Promise<void> {
  if (fault?.kind === 'hang') return
  if (fault?.kind === 'status') {
    const { status, code = 'SERVICE_FAULT', retryAfter } = fault
    const headers = { 'content-type': 'application/json', ...(retryAfter && { 'retry-after': retryAfter }) }
    response.writeHead(status, headers).end(JSON.stringify({ code, message: 'planned' }))
    return
  }
  const { status = 200, body, html, file, headers, write } = answer()
  if (fault?.kind === 'late') await sleep(fault.delayMs)
  if (write) return write(response)
  if (file && fault?.kind !== 'nonsense') {
    const { size } = fs.statSync(file.path)
    const end = fault?.kind === 'cut' ? Math.floor((file.start + size) / 2) : size
    response.writeHead(status, { 'content-length': size - file.start, ...headers })
    const stream = fs.createReadStream(file.path, { start: file.start, end: end - 1 })
    stream.pipe(response, { end: end === size })
    if (end < size) stream.on('end', () => response.destroy())
    return
  }
  const type = html === undefined ? 'application/json' : 'text/html; charset=utf-8'
  const text = fault?.kind === 'nonsense' ? '<html>Welcome to this café' : (html ?? JSON.stringify(body ?? {}))
  response.writeHead(status, { 'content-type': type, 'content-length': Buffer.byteLength(text), ...headers })
  if (fault?.kind !== 'cut') return void response.end(text)
  response.write(text.slice(0, text.length / 2), () => response.destroy())
}
