import http, { type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { withUsage } from './answerUsage'
import { forwardedHeaders } from './forward'
import { isCredentialHeader } from './routes/routeCredentials'

/** Which model an agent on another computer asks. */
export interface WantedModel {
  readonly agent: AgentKind
  readonly providerId: string
  readonly model: string
}

/** The same with what it asks, as it has said it. */
export interface OthersRequest extends WantedModel {
  /** What this computer calls the conversation. */
  readonly sessionId: string
  /** Of the address, with its query. */
  readonly path: string
  readonly headers: IncomingHttpHeaders
  readonly body: Buffer
  readonly signal: AbortSignal
  /** Takes what the provider counts for the request, as often as that grows. */
  readonly noteUse: (tokens: TokenCounts) => void
}

export interface ModelAnswer {
  readonly status: number
  readonly headers: IncomingHttpHeaders
  readonly body: AsyncIterable<Buffer>
}

const MODEL_PATHS = [
  /^(?:\/v\d\w{0,9})?\/(?:messages(?:\/count_tokens)?|responses(?:\/compact)?|chat\/completions)$/,
  /^\/v\d\w{0,9}\/models\/[\w.-]{1,200}:(?:generateContent|streamGenerateContent|countTokens)$/,
]

/** An agent's own request may go anywhere at its provider. Those of others reach models, and none of its other services. */
export const isModelPath = (target: string): boolean => {
  const [path = '', query = ''] = target.split('?', 2)
  return /^[\x21-\x7e]{0,1000}$/.test(query) && MODEL_PATHS.some((known) => known.test(path))
}

const staysHere = (name: string) =>
  isCredentialHeader(name) || /^(host|origin|expect|accept-encoding|content-(?:length|encoding|type))$/.test(name)

/** By the door through which the agents of this computer go, so it is answered in the same way. */
export async function requestForOthers(
  address: string,
  { headers, body, signal, noteUse }: OthersRequest,
): Promise<ModelAnswer> {
  const sent = { ...forwardedHeaders(headers, staysHere), 'content-type': 'application/json' }
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    const request = http.request(address, { method: 'POST', headers: sent, signal, agent: false }, resolve)
    request.on('error', reject)
    request.end(body)
  })
  // An aborted answer reports that once more.
  answer.on('error', () => {})
  const { statusCode: status = 502 } = answer
  const told = forwardedHeaders(answer.headers, (name) => name === 'content-length')
  return withUsage({ status, headers: told, body: answer }, noteUse)
}
