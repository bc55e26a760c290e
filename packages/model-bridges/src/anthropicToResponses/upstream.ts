import { readErrorText } from '../shared/bodies'
import { type EventObjects, readEventObjects } from '../shared/streams'
import type { FetchFunction, JsonObject } from '../types'

interface ResponsesCall {
  readonly headers: Readonly<Record<string, string>>
  readonly body: JsonObject
  readonly signal: AbortSignal
}

export interface ResponsesAnswer {
  readonly status: number
  readonly headers: { get(name: string): string | null }
  /** For a request that was accepted. */
  readonly events: Pick<EventObjects, 'lists' | 'explainMissing'>
  /** For one that was refused: the beginning of what was said. */
  readErrorText(limit: number): Promise<string>
}

/** Whoever answers Responses requests: a service in the network, or another translator in this process. */
export type SendResponses = (address: string, call: ResponsesCall) => Promise<ResponsesAnswer>

export const sendOverNetwork =
  (fetch: FetchFunction): SendResponses =>
  async (address, { headers, body, signal }) => {
    const answer = await fetch(address, { method: 'POST', headers, body: JSON.stringify(body), signal })
    return {
      status: answer.status,
      headers: answer.headers,
      events: readEventObjects(answer),
      readErrorText: (limit) => readErrorText(answer.body, limit),
    }
  }
