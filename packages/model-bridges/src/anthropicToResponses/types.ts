import type { BridgeLogger, FetchFunction, JsonObject } from '../types'
import type { SendResponses } from './upstream'

/** One upstream that speaks OpenAI Responses, as the route's wiring describes it. */
export interface ProviderConfiguration {
  /** What the ids of its models begin with, for example "xai/". It is cut off before the request is sent. */
  readonly prefix: string
  readonly wireProtocol: 'openai-responses'
  /** The address below which "/responses" lies. */
  readonly upstreamBase: string
  /** The service tier of fast mode. */
  readonly fastServiceTier?: string
  readonly supportedReasoningEfforts?: (model: string) => readonly string[]
  readonly maxOutputTokensSupported?: boolean
  readonly supportsReasoning?: (model: string) => boolean
  readonly strictFunctionTools?: boolean
  /** The upstream knows no "instructions": the system text becomes the first message. */
  readonly systemInInput?: boolean
  /** Tools that the upstream runs itself. They go along with the agent's own. */
  readonly serverSideTools?: readonly JsonObject[]
  /** Authorization and account headers. Nothing of the agent's request headers goes upstream. */
  readonly buildHeaders: (request: {
    readonly sessionId: string | undefined
  }) => Readonly<Record<string, string>> | Promise<Readonly<Record<string, string>>>
}

export interface MessagesHandlerOptions {
  readonly providers: readonly ProviderConfiguration[]
  readonly logger: BridgeLogger
  readonly send: SendResponses
  /** Logs the shapes of tools and arguments, never their contents. */
  readonly wireDiagnostics?: boolean
  /** Sends every function tool strict whose schema allows it, to tell a model's mistakes from a lax schema. */
  readonly wireDiagnosticsStrict?: boolean
}

export interface ResponsesHandlerOptions extends Omit<MessagesHandlerOptions, 'send'> {
  readonly fetch: FetchFunction
}
