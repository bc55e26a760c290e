import type { IncomingMessage } from 'node:http'
import { isObject, parseJson } from '@marnu/model-bridges/shared/json'
import type { BridgeLogger, JsonObject, RequestTransform, TransformContext } from '@marnu/model-bridges/types'
import { errorText } from '../foundation/errorCode'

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

/** The very body that came when no transform had anything to change. */
export async function runTransforms(
  transforms: readonly RequestTransform[],
  body: JsonObject,
  context: TransformContext,
  log: Pick<BridgeLogger, 'warn'>,
): Promise<JsonObject> {
  let current = body
  for (const transform of transforms) {
    try {
      current = (await transform(current, context)) ?? current
    } catch (error) {
      if (transform.errorMode === 'reject-request') throw error
      log.warn('transform threw, skipping it', { reqId: context.reqId, err: errorText(error) })
    }
  }
  return current
}
