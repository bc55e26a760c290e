/** Holds what lets a Codex process in at the proxy. A provider's key never reaches Codex. */
export const CODEX_GATEWAY_ENV_KEY = 'MARNU_CODEX_GATEWAY_KEY'

/** The model that Codex itself asks for when it reviews permissions; only OpenAI has it. */
export const CODEX_AUTO_REVIEW_MODEL = 'codex-auto-review'

/**
 * Codex records it in every thread and refuses to go on with another one. So all providers behind the proxy have this one:
 * a session can change between them, and the proxy knows by the secret which of them it is on.
 */
export const CODEX_MODEL_PROVIDER = 'marnu'

/** Codex makes images only with OpenAI's own login, or where it is told a header like this. */
export const CODEX_IMAGE_GENERATION_ACTOR_HEADER = 'x-openai-actor-authorization'
const CODEX_IMAGE_GENERATION_ACTOR_VALUE = 'marnu'

export interface CodexRouteFacts {
  readonly contextWindow: number | undefined
  readonly makesImages: boolean
}

const entry = (endpoint: string) => ({
  name: 'Marnu Custom Provider',
  base_url: `${endpoint}/codex`,
  wire_api: 'responses',
  supports_websockets: false,
})

/** Codex knows OpenAI's models only, and takes any other for one with a large window. */
const windowSettings = (contextWindow: number | undefined) =>
  contextWindow
    ? { model_context_window: contextWindow, model_auto_compact_token_limit: Math.floor(contextWindow * 0.9) }
    : {}

/**
 * The configuration of one thread, for a server that runs threads of several sessions. It holds the secret and must only
 * go through the server's pipe.
 */
export const codexThreadConfig = (
  endpoint: string,
  secret: string,
  { contextWindow, makesImages }: CodexRouteFacts,
) => ({
  model_provider: CODEX_MODEL_PROVIDER,
  model_providers: {
    [CODEX_MODEL_PROVIDER]: {
      ...entry(endpoint),
      experimental_bearer_token: secret,
      ...(makesImages && {
        http_headers: { [CODEX_IMAGE_GENERATION_ACTOR_HEADER]: CODEX_IMAGE_GENERATION_ACTOR_VALUE },
      }),
    },
  },
  ...windowSettings(contextWindow),
})

/** The same for a process of its own. Everybody on the computer can read these, so the secret stays in the environment. */
export function codexArgs(endpoint: string, contextWindow?: number): string[] {
  const provider = Object.entries({ ...entry(endpoint), env_key: CODEX_GATEWAY_ENV_KEY }).map(
    ([key, value]) => [`model_providers.${CODEX_MODEL_PROVIDER}.${key}`, value] as const,
  )
  const settings = Object.entries({ model_provider: CODEX_MODEL_PROVIDER, ...windowSettings(contextWindow) })
  return [...provider, ...settings].flatMap(([key, value]) => ['-c', `${key}=${JSON.stringify(value)}`])
}
