/*
 * Sends texts to the gateway in one request and gives back one checked vector for each. The answer
 * goes from raw text through parsing and the length check to Float32Array. An error status or
 * vectors that don't fit end as an EmbeddingError whose code tells the kind of trouble, while a
 * failed or aborted fetch throws its own error.
 */
import { parseJson } from '@marnu/maker-shared/records'
import { timeLimit } from '../foundation/timeLimit'
import { assertBatchDimensions, parseGroupedEmbeddings } from './embeddingAnswers'
import { EmbeddingError, type EmbeddingErrorCode } from './embeddingErrors'
import { DIM, MODEL_ID, REQUEST_TIMEOUT_MS } from './limits'

export interface EmbeddingClientOptions {
  /** The gateway's address, below which "embeddings" lies. */
  readonly baseUrl: URL
  readonly apiKey: string | undefined
  readonly fetch: typeof globalThis.fetch
}

/**
 * Statuses that are not listed, such as 429 or 503, count as SERVER_ERROR.
 */
const CODES: Readonly<Record<number, EmbeddingErrorCode>> = {
  400: 'INVALID_INPUT',
  401: 'UNAUTHORIZED',
  403: 'UNAUTHORIZED',
  404: 'INVALID_MODEL',
  413: 'INVALID_INPUT',
  422: 'INVALID_INPUT',
}

/** Turns texts into vectors, in their order. */
export class EmbeddingClient {
  readonly #options: EmbeddingClientOptions

  constructor(options: EmbeddingClientOptions) {
    this.#options = options
  }

  async embed(
    texts: readonly string[],
    {
      isQuery = false,
      timeoutMs = REQUEST_TIMEOUT_MS,
      signal,
    }: { isQuery?: boolean; timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<readonly Float32Array[]> {
    const { baseUrl, apiKey, fetch } = this.#options
    const timeout = timeLimit(timeoutMs)
    // The base needs its final slash: "/v1/" gives "/v1/embeddings", but "/v1" would give
    // "/embeddings".
    const response = await fetch(new URL('embeddings', baseUrl), {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
      body: JSON.stringify({
        model: MODEL_ID,
        input: texts,
        dimensions: DIM,
        input_type: isQuery ? 'query' : 'document',
      }),
      // The texts are for this address and no other.
      redirect: 'error',
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    })
    const answer = await response.text()
    if (!response.ok) {
      const message = `the embeddings service answered ${response.status}: ${answer.slice(0, 300)}`
      // A 400 can be about the texts or about the model, and only the body tells which.
      const isModel = response.status === 400 && /model/i.test(answer)
      throw new EmbeddingError(message, isModel ? 'INVALID_MODEL' : (CODES[response.status] ?? 'SERVER_ERROR'))
    }
    // Each text counts as a document with one chunk, so either shape of answer fits, and flat()
    // takes the document level away again.
    const vectors = parseGroupedEmbeddings(
      parseJson(answer),
      texts.map(() => 1),
    ).flat()
    assertBatchDimensions(vectors, MODEL_ID, DIM)
    return vectors.map((vector) => Float32Array.from(vector))
  }
}
