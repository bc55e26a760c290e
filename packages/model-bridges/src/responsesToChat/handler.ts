import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { parseJson } from '../shared/json'
import type { FetchFunction, LocalHandler } from '../types'
import { answerWithChat, type BridgeAnswer, type ResponsesChatOptions, type ResponsesRequest } from './answer'

export type AnswerResponses = (request: ResponsesRequest) => Promise<BridgeAnswer>

/** Answers Responses requests of the proxy with a model that speaks Chat Completions. */
export const createResponsesChatHandler = (options: ResponsesChatOptions): LocalHandler =>
  asHandler((request) => answerWithChat(request, options))

/** The same for a translator from another protocol, which takes it for its Responses upstream. */
export const createResponsesChatFetch = (options: ResponsesChatOptions): FetchFunction =>
  asFetch((request) => answerWithChat(request, options))

export function asHandler(answer: AnswerResponses): LocalHandler {
  return async ({ reqId, body, headers, signal, res }) => {
    try {
      await write(await answer({ reqId, body, headers, signal }), res)
    } catch (error) {
      // Nobody is left to answer.
      if (!signal.aborted && !res.destroyed) throw error
    }
  }
}

async function write({ status, headers, body }: BridgeAnswer, res: ServerResponse): Promise<void> {
  res.writeHead(status, headers)
  // The agent waits for the first words of a slow model more patiently once it has the head.
  res.flushHeaders()
  await pipeline(Readable.from(body, { objectMode: false }), res)
}

export function asFetch(answer: AnswerResponses): FetchFunction {
  return async (_address, { headers, body, signal }) => {
    const text = typeof body === 'string' ? body : new TextDecoder().decode(body)
    const names = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value])
    const answered = await answer({
      reqId: randomUUID(),
      body: parseJson(text),
      headers: Object.fromEntries(names),
      signal,
    })
    return { ...answered, headers: new Headers(answered.headers) }
  }
}
