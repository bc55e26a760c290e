/*
 * Connects a function that answers Responses requests with the proxy's HTTP response. asHandler
 * passes the request to it and writes the result, either as one JSON body or as an event stream.
 * createResponsesChatHandler does this with answerWithChat. Errors go on to the caller as long as
 * the client is still there.
 */
import type { ServerResponse } from 'node:http'
import { keepStreamAlive, sendJson, startEventStream } from '../shared/answers'
import { failWhenBlocked } from '../shared/blockedAnswers'
import { writeEvents } from '../sse/writer'
import type { LocalHandler } from '../types'
import { answerWithChat, type BridgeAnswer, type ResponsesChatOptions, type ResponsesRequest } from './answer'

export type AnswerResponses = (request: ResponsesRequest) => Promise<BridgeAnswer>

/** Answers Responses requests of the proxy with a model that speaks Chat Completions. */
export const createResponsesChatHandler = (options: ResponsesChatOptions): LocalHandler =>
  asHandler((request) => answerWithChat(request, options))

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

async function write(answer: BridgeAnswer, res: ServerResponse): Promise<void> {
  if ('json' in answer) return sendJson(res, answer.status, answer.json, answer.headers)
  startEventStream(res)
  // Starts before the first event is awaited, because the model may be silent for long.
  const stopKeepalives = keepStreamAlive(res, 'keepalive')
  try {
    for await (const events of answer.events) await writeEvents(res, events.map(failWhenBlocked))
  } finally {
    // Runs also when the events throw; otherwise the keepalives would go on without an answer
    // behind them.
    stopKeepalives()
  }
  res.end()
}
