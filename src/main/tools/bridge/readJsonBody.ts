import type { IncomingMessage } from 'node:http'

/** What a request says; nothing when it is empty. */
export async function readJsonBody(request: IncomingMessage, limit = Number.POSITIVE_INFINITY): Promise<unknown> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request) {
    const bytes = Buffer.from(chunk)
    size += bytes.length
    if (size > limit) {
      request.destroy()
      throw new Error('BODY_TOO_LARGE')
    }
    chunks.push(bytes)
  }
  const text = Buffer.concat(chunks).toString('utf8')
  return text.trim() ? JSON.parse(text) : undefined
}
