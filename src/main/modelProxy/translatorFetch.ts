/*
 * Carries the requests of translators to the upstream and sorts what comes back by status and
 * content type. Redirects and successes that hold no answer become errors in the OpenAI chat form,
 * and refusals do where they can be explained. Streams go on unread, while JSON, HTML and refusals
 * are read within a limit first, since their text decides what the translator gets.
 */
import { readBodyWithLimit, readErrorText } from '@marnu/model-bridges/shared/bodies'
import type { FetchFunction, UpstreamResponse } from '@marnu/model-bridges/types'
import { MAX_ANSWER_BYTES, MAX_ERROR_BODY_BYTES } from './limits'
import { errorBody } from './protocols'
import { explainMissingStream, explainRedirect, explainRefusal, isErrorBody } from './refusals'
import { only, type SendUpstream, type UpstreamAnswer, UpstreamUnreachableError } from './upstream'

export interface TranslatorFetchOptions {
  readonly reqId: string
  readonly send: SendUpstream
  /** Sees each answer first, with the headers of its request, and gives it on. */
  readonly onAnswer: (answer: UpstreamAnswer, headers: Readonly<Record<string, string>>) => Promise<UpstreamAnswer>
}

/** The way out for translators. What no model would say reaches them as an error that they can pass on. */
export function createTranslatorFetch({ reqId, send, onAnswer }: TranslatorFetchOptions): FetchFunction {
  return async (address, { method, headers, body, signal }) => {
    let answer: UpstreamAnswer
    try {
      // `onAnswer` stands inside the `try`, so an unreachable upstream is treated alike whether
      // `send` or `onAnswer` throws it.
      answer = await onAnswer(await send(address, { reqId, method, headers, body, signal }), headers)
    } catch (error) {
      // Aborts and failures that another try may cure go to the caller as they are. A final one
      // becomes an answer with status 400, which agents don't try again.
      if (!(error instanceof UpstreamUnreachableError) || !error.isFinal) throw error
      return asError(NO_HEADERS, error.facts)
    }
    const { status } = answer
    if (status >= 300 && status < 400) {
      // Nobody reads the body of a redirect, so its stream has to be ended here.
      answer.discard()
      return asError(answer, explainRedirect(address, String(answer.headers.location ?? '')))
    }
    const contentType = answer.headers['content-type'] ?? ''
    if (status < 400) {
      // A type such as `text/event-stream`, or none at all, passes for a stream.
      if (!/json|html/i.test(contentType)) return asResponse(answer, answer.body)
      const text = await readBodyWithLimit(answer.body, MAX_ANSWER_BYTES, 'the answer of the provider is too long')
      // A success can still carry an error: JSON counts as an answer unless it has the form of an
      // error, HTML doesn't count at all.
      const isAnswer = /json/i.test(contentType) && !isErrorBody(text)
      if (isAnswer) return asResponse(answer, only(text))
      // `send` takes the credentials out of the body of a refusal only, so the text of a success
      // has to be cleared of them here.
      return asError(answer, explainMissingStream({ status, contentType, text: answer.hideCredentials(text), address }))
    }
    const text = await readErrorText(answer.body, MAX_ERROR_BODY_BYTES)
    const facts = explainRefusal({ status, contentType, text, address })
    // Without an explanation the refusal keeps its status, with the text that was read in place of
    // the used-up stream.
    return facts ? asError(answer, facts) : asResponse(answer, only(text))
  }
}

const NO_HEADERS = { headers: {} }

function asError(answer: Pick<UpstreamAnswer, 'headers'>, facts: Parameters<typeof errorBody>[1]): UpstreamResponse {
  // The status of the facts wins over that of the upstream, whose headers stay.
  return asResponse({ ...answer, status: facts.status }, only(JSON.stringify(errorBody('openai-chat', facts))))
}

function asResponse(
  { status, headers }: Pick<UpstreamAnswer, 'status' | 'headers'>,
  body: AsyncIterable<Uint8Array>,
): UpstreamResponse {
  // Node gives header names in lower case, so a translator may spell them as it likes. A repeated
  // header that comes as a list is joined: ['a', 'b'] becomes 'a,b'.
  const get = (name: string) => {
    const value = headers[name.toLowerCase()]
    return value === undefined ? null : String(value)
  }
  return { status, headers: { get }, body }
}
