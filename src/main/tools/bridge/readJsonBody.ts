import type { IncomingMessage } from 'node:http'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'

/** What a request says; nothing when it is empty. */
export async function readJsonBody(request: IncomingMessage, limit = Number.POSITIVE_INFINITY): Promise<unknown> {
  const text = await readBodyWithLimit(request, limit, 'BODY_TOO_LARGE')
  return text.trim() ? JSON.parse(text) : undefined
}
