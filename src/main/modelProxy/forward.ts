import type { IncomingHttpHeaders, ServerResponse } from 'node:http'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { composeSseBlockRewrites, createBlockStream } from '@marnu/model-bridges/responsesRepairs/index'
import { sendJson } from '@marnu/model-bridges/shared/answers'
import { readBodyWithLimit, readErrorText } from '@marnu/model-bridges/shared/bodies'
import { parseJson } from '@marnu/model-bridges/shared/json'
import { drained } from '@marnu/model-bridges/sse/writer'
import type { BridgeLogger, SseBlockRewrite } from '@marnu/model-bridges/types'
import { errorText } from '../foundation/errorCode'
import { createErrorRewrite } from './errorFrames'
import { MAX_ANSWER_BYTES, MAX_ERROR_BODY_BYTES, STREAM_TAIL_BYTES } from './limits'
import { type ErrorFacts, errorBody, errorEvent, hasEnding } from './protocols'
import { explainMissingStream, explainRedirect, explainRefusal } from './refusals'
import { only, type UpstreamAnswer } from './upstream'

/** They concern one connection, not the message. */
const HOP_HEADERS = /^(connection|keep-alive|transfer-encoding|te|trailer|upgrade|proxy-.*)$/

export function forwardedHeaders(
  received: IncomingHttpHeaders,
  drop: (name: string) => boolean,
): Record<string, string | string[]> {
  const kept = Object.entries(received).filter(([name, value]) => value && !HOP_HEADERS.test(name) && !drop(name))
  return Object.fromEntries(kept) as Record<string, string | string[]>
}

export interface Forwarding {
  readonly reqId: string
  readonly address: string
  readonly protocol: WireProtocol
  readonly wantsStream: boolean
  readonly rewrite: SseBlockRewrite | undefined
  /** Repairs an answer in one piece. */
  readonly restore: ((answer: unknown) => unknown) | undefined
  readonly log: BridgeLogger
}

/** Hands an upstream's answer to the agent: byte for byte, unless it says nothing that the agent understands. */
export async function passOn(answer: UpstreamAnswer, res: ServerResponse, forwarding: Forwarding): Promise<void> {
  const { status, headers, body } = answer
  const { address, protocol, reqId, log } = forwarding
  const refuse = (facts: ErrorFacts) => sendJson(res, facts.status, errorBody(protocol, facts), retryHints(headers))
  if (status >= 300 && status < 400 && status !== 304) {
    answer.discard()
    return refuse(explainRedirect(address, String(headers.location ?? '')))
  }
  if (status >= 400) return passOnRefusal(answer, res, forwarding, refuse)
  if (isEventStream(headers)) return stream(answer, res, forwarding)
  if (!forwarding.wantsStream) return passOnWhole(answer, res, forwarding)

  const { start, whole } = await peek(body)
  if (headers['content-encoding'] || /^\s*(data|event|id|retry|error)?:/.test(start)) {
    return stream({ ...answer, body: whole }, res, forwarding)
  }
  const contentType = headers['content-type'] ?? ''
  const text = answer.hideCredentials(await readErrorText(whole, MAX_ERROR_BODY_BYTES))
  const facts = explainMissingStream({ status, contentType, text, address })
  log.warn('◀ invalid success response to a streaming request', { reqId, status, code: facts.code, contentType })
  refuse(facts)
}

const isEventStream = (headers: IncomingHttpHeaders) => /event-stream/i.test(headers['content-type'] ?? '')

async function passOnRefusal(
  { status, headers, body }: UpstreamAnswer,
  res: ServerResponse,
  { address, reqId, log }: Forwarding,
  refuse: (facts: ErrorFacts) => void,
): Promise<void> {
  const chunks: Buffer[] = []
  try {
    for await (const chunk of body) chunks.push(chunk)
  } catch (error) {
    // The status stands, whatever else the upstream wanted to say.
    log.warn('upstream response stream error', { reqId, status, err: errorText(error) })
  }
  const bytes = Buffer.concat(chunks)
  // It may repeat the key, so nothing goes on that can't be read here.
  const text = headers['content-encoding'] ? '' : bytes.toString('utf8', 0, MAX_ERROR_BODY_BYTES)
  const contentType = headers['content-type'] ?? ''
  const facts = explainRefusal({ status, contentType, text, address })
  log.info('upstream refused the request', { reqId, status, type: facts?.type })
  if (facts) return refuse(facts)
  res.writeHead(status, responseHeaders(headers))
  res.end(bytes)
}

async function passOnWhole(answer: UpstreamAnswer, res: ServerResponse, forwarding: Forwarding): Promise<void> {
  const { status, headers, body } = answer
  const isReadable = !headers['content-encoding'] && /json/i.test(headers['content-type'] ?? '')
  if (!forwarding.restore || !isReadable) return stream(answer, res, forwarding)
  const text = await readBodyWithLimit(body, MAX_ANSWER_BYTES, 'the answer of the provider is too long')
  const value = parseJson(text)
  const restored = value === undefined ? text : JSON.stringify(forwarding.restore(value))
  const { 'content-length': _, ...told } = headers
  return stream({ ...answer, status, headers: told, body: only(restored) }, res, forwarding)
}

function responseHeaders(headers: IncomingHttpHeaders) {
  return forwardedHeaders(headers, (name) => name === 'set-cookie' || name === 'alt-svc')
}

function retryHints(headers: IncomingHttpHeaders): Record<string, string> {
  const hints = ['retry-after', 'retry-after-ms', 'x-should-retry', 'request-id', 'x-request-id']
  return Object.fromEntries(hints.flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : [])))
}

async function stream(answer: UpstreamAnswer, res: ServerResponse, forwarding: Forwarding): Promise<void> {
  const { status, headers, body } = answer
  const { protocol, reqId, log, rewrite, wantsStream } = forwarding
  const isPlain = !headers['content-encoding']
  const isEvents = isPlain && (wantsStream || isEventStream(headers))
  const blocks = isEvents
    ? createBlockStream(composeSseBlockRewrites(createErrorRewrite(protocol), rewrite))
    : undefined
  const sent = responseHeaders(headers)
  // Its length is no longer what the upstream said once a repair or an error is in it.
  if (wantsStream || isEventStream(headers)) delete sent['content-length']
  res.writeHead(status, sent)
  // The agent waits for the first words of a slow model more patiently once it has the head.
  if (wantsStream) res.flushHeaders()
  const tail = new StreamTail()
  const write = async (parts: readonly Uint8Array[]) => {
    if (!parts.length) return
    const bytes = Buffer.concat(parts)
    tail.push(bytes)
    if (!res.write(bytes)) await drained(res)
  }
  try {
    for await (const chunk of body) {
      await write(blocks ? blocks.push(chunk) : [chunk])
    }
    if (blocks) await write(blocks.end())
    if (wantsStream && isEvents && !tail.isWhole(protocol)) {
      throw new Error('the upstream ended the stream before the answer was complete')
    }
    res.end()
  } catch (error) {
    if (res.destroyed) return
    log.warn('upstream response stream error', { reqId, status, err: errorText(error) })
    if (!wantsStream || !isPlain) return void res.destroy()
    const message = `the answer broke off: ${errorText(error)}`
    // Closes the event that may have been cut apart.
    res.end(`\n\n${errorEvent(protocol, { status: 502, type: 'api_error', code: 'stream_interrupted', message })}`)
  } finally {
    rewrite?.dispose?.()
  }
}

/** Keeps references to the last pieces only. */
class StreamTail {
  #chunks: Buffer[] = []
  #size = 0
  #isCut = false

  push(chunk: Buffer): void {
    this.#chunks.push(chunk)
    this.#size += chunk.byteLength
    for (let first = this.#chunks[0]; first && this.#size - first.byteLength >= STREAM_TAIL_BYTES; ) {
      this.#chunks.shift()
      this.#size -= first.byteLength
      this.#isCut = true
      first = this.#chunks[0]
    }
  }

  isWhole(protocol: WireProtocol): boolean {
    const text = Buffer.concat(this.#chunks).toString('latin1')
    // A closing event can be longer than what is kept; then its end is all that can be seen.
    const isOneEvent = this.#isCut && !/\r?\n\r?\n[^\r\n]/.test(text) && /\n\r?\n$/.test(text)
    return isOneEvent || hasEnding(protocol, text)
  }
}

/** The beginning of a body, and the whole of it. */
async function peek(body: AsyncIterable<Buffer>) {
  const iterator = body[Symbol.asyncIterator]()
  const first = await iterator.next()
  async function* whole() {
    if (!first.done) yield first.value
    yield* { [Symbol.asyncIterator]: () => iterator }
  }
  return { start: first.done ? '' : first.value.toString('latin1', 0, 64), whole: whole() }
}
