import { readErrorText } from '@marnu/model-bridges/shared/bodies'
import { MAX_ERROR_BODY_BYTES, MAX_REDIRECTS } from '../limits'
import { classifyAnswer, classifyNetworkError, ProviderFailure } from './probeFailures'

export interface Question {
  readonly method: 'GET' | 'POST'
  readonly headers: Readonly<Record<string, string>>
  readonly body?: string
  readonly signal: AbortSignal
  /** On the same server. Without it a redirect is a fault of the address. */
  readonly followsRedirects?: boolean
}

/** Sends one request with credentials. They reach the origin that was asked and no other, whatever it answers. */
export async function ask(fetch: typeof globalThis.fetch, address: string, question: Question): Promise<Response> {
  let url = new URL(address)
  for (let hop = 0; ; hop++) {
    const response = await send(fetch, url, question)
    if (response.ok) return response
    if (response.status < 300 || response.status >= 400) {
      throw classifyAnswer(response.status, await readErrorText(response.body, MAX_ERROR_BODY_BYTES))
    }
    await response.body?.cancel()
    const location = response.headers.get('location') ?? ''
    const next = URL.canParse(location, url.href) ? new URL(location, url) : undefined
    if (!question.followsRedirects || next?.origin !== url.origin || hop === MAX_REDIRECTS) {
      const target = next ? `${next.origin}${next.pathname}` : 'nowhere'
      throw new ProviderFailure('ADDRESS_INVALID', `the server redirects to ${target}`, response.status)
    }
    url = next
  }
}

async function send(
  fetch: typeof globalThis.fetch,
  url: URL,
  { followsRedirects: _, ...question }: Question,
): Promise<Response> {
  try {
    return await fetch(url.href, { ...question, redirect: 'manual' })
  } catch (error) {
    throw classifyNetworkError(error)
  }
}
