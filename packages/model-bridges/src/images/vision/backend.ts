/*
 * Sends one image with a prompt to a model that can see and returns its description. The protocol
 * decides the default path, the shape of the body and how the answer is read; the last two are
 * left to the helpers in messages. The result is never empty: whatever yields no description ends
 * in an error.
 */
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { readBodyWithLimit } from '../../shared/bodies'
import { parseJson } from '../../shared/json'
import { joinUpstreamAddress } from '../../shared/upstreamAddress'
import type { FetchFunction } from '../../types'
import { buildVisionRequestBody, extractVisionAnswer } from './messages'

/** A model that can see, and the way to it. */
export interface VisionBackend {
  readonly baseUrl: string
  /** Defaults to the protocol's own. */
  readonly requestPath?: string
  readonly model: string
  readonly headers: Readonly<Record<string, string>>
  readonly wireProtocol: WireProtocol
}

/**
 * A protocol with undefined here works just when the backend brings its own requestPath.
 */
const PATHS: Readonly<Record<WireProtocol, string | undefined>> = {
  'anthropic-messages': '/v1/messages',
  'openai-responses': '/responses',
  'openai-chat': '/chat/completions',
  'google-generative-ai': undefined,
}

const PROMPT = `Describe this image for an assistant that cannot see it. Copy all readable text word for word, code and error messages above all. Then say what is shown, how it is laid out, and what stands out. Do not guess at what you cannot make out.`

const MAX_ANSWER_BYTES = 4 * 1024 * 1024

/** The image in words. The question tells what to look for. */
export async function describeImage(
  { baseUrl, requestPath, model, headers, wireProtocol }: VisionBackend,
  { image, question }: { readonly image: string; readonly question: string },
  { fetch, signal }: { readonly fetch: FetchFunction; readonly signal?: AbortSignal },
): Promise<string> {
  const path = requestPath ?? PATHS[wireProtocol]
  if (!path) throw new Error(`no images are sent by '${wireProtocol}'`)
  // The question is added after the fixed instructions, and an empty one leaves them unchanged.
  const prompt = question ? `${PROMPT}\n\nThe user's message with it:\n${question}` : PROMPT
  const answer = await fetch(joinUpstreamAddress(baseUrl, path, { invalidPath: 'invalid path', sharesVersion: true }), {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: JSON.stringify(buildVisionRequestBody(wireProtocol, model, prompt, image)),
    signal,
  })
  // Read under a limit before the status is looked at, so error answers are bounded as well.
  const text = await readBodyWithLimit(answer.body, MAX_ANSWER_BYTES, 'the vision answer is too long')
  // From status 400 on, the body is not searched for a description; the error below names the
  // status but not the body.
  const description = answer.status < 400 ? extractVisionAnswer(wireProtocol, parseJson(text)) : undefined
  if (!description) throw new Error(`the vision model gave no description (HTTP ${answer.status})`)
  return description
}
