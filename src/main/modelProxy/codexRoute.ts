/** The model that Codex itself asks for when it reviews permissions; only OpenAI has it. */
export const CODEX_AUTO_REVIEW_MODEL = 'codex-auto-review'

/**
 * Codex records it in every thread and refuses to go on with another one. So all providers behind the proxy have this one:
 * a session can change between them, and the proxy knows by the secret which of them it is on.
 */
export const CODEX_MODEL_PROVIDER = 'marnu'

/** Codex makes images only with OpenAI's own login, or where it is told a header like this. */
const CODEX_IMAGE_GENERATION_ACTOR_HEADER = 'x-openai-actor-authorization'
const CODEX_IMAGE_GENERATION_ACTOR_VALUE = 'marnu'

export interface CodexRouteFacts {
  readonly contextWindow: number | undefined
  readonly makesImages: boolean
}

/** Codex knows OpenAI's models only, and takes any other for one with a large window. */
const windowSettings = (contextWindow: number | undefined) =>
  contextWindow
    ? { model_context_window: contextWindow, model_auto_compact_token_limit: Math.floor(contextWindow * 0.9) }
    : {}

/**
 * The configuration of one thread, for a server that runs threads of several sessions. It holds the secret that lets the
 * thread in at the proxy, and must only go through the server's pipe. A provider's key never reaches Codex.
 */
export const codexThreadConfig = (
  endpoint: string,
  secret: string,
  { contextWindow, makesImages }: CodexRouteFacts,
) => ({
  model_provider: CODEX_MODEL_PROVIDER,
  model_providers: {
    [CODEX_MODEL_PROVIDER]: {
      name: 'Marnu Custom Provider',
      base_url: `${endpoint}/codex`,
      wire_api: 'responses',
      supports_websockets: false,
      experimental_bearer_token: secret,
      ...(makesImages && {
        http_headers: { [CODEX_IMAGE_GENERATION_ACTOR_HEADER]: CODEX_IMAGE_GENERATION_ACTOR_VALUE },
      }),
    },
  },
  ...windowSettings(contextWindow),
})
