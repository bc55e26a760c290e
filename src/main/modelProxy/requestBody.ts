import type { IncomingMessage } from 'node:http'
import { isObject, parseJson } from '@marnu/model-bridges/shared/json'
import type { JsonObject } from '@marnu/model-bridges/types'

export class RequestTooLargeError extends Error {
  constructor() {
    super('REQUEST_TOO_LARGE')
  }
}

export async function collectRequestBody(req: IncomingMessage, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  // Leaving the loop would destroy the connection, and with it the answer that says why.
  for await (const chunk of req.iterator({ destroyOnReturn: false })) {
    size += chunk.byteLength
    if (size > limit) throw new RequestTooLargeError()
    chunks.push(chunk)
  }
  return chunks.length === 1 && chunks[0] ? chunks[0] : Buffer.concat(chunks)
}

/** Nothing for compressed bodies and for anything but a JSON object; those go on as they came. */
export function readJsonBody(bytes: Buffer, headers: IncomingMessage['headers']): JsonObject | undefined {
  if (!bytes.byteLength || headers['content-encoding']) return undefined
  if (!/^application\/json/i.test(headers['content-type'] ?? '')) return undefined
  const body = parseJson(bytes.toString('utf8'))
  return isObject(body) ? body : undefined
}
