import { createHash } from 'node:crypto'

/** Holds what lets a Codex process in at the proxy. A provider's key never reaches Codex. */
export const CODEX_GATEWAY_ENV_KEY = 'MARNU_CODEX_GATEWAY_KEY'

/** The model that Codex itself asks for when it reviews permissions; only OpenAI has it. */
export const CODEX_AUTO_REVIEW_MODEL = 'codex-auto-review'

/** Codex records it in every thread, so it has to be the same in each run. */
export const codexModelProviderId = (providerId: string): string =>
  `marnu-${createHash('sha256').update(providerId).digest('hex').slice(0, 20)}`

const entry = (endpoint: string) => ({
  name: 'Marnu Custom Provider',
  base_url: `${endpoint}/codex`,
  wire_api: 'responses',
  supports_websockets: false,
})

/**
 * The configuration of one thread, for a server that runs threads of several sessions. It holds the secret and must only
 * go through the server's pipe.
 */
export const codexThreadConfig = (endpoint: string, modelProvider: string, secret: string) => ({
  model_provider: modelProvider,
  model_providers: { [modelProvider]: { ...entry(endpoint), experimental_bearer_token: secret } },
})

/** The same for a process of its own. Everybody on the computer can read these, so the secret stays in the environment. */
export function codexArgs(endpoint: string, modelProvider: string): string[] {
  const settings = { ...entry(endpoint), env_key: CODEX_GATEWAY_ENV_KEY }
  const pairs = Object.entries(settings).map(([key, value]) => [`model_providers.${modelProvider}.${key}`, value])
  return [...pairs, ['model_provider', modelProvider]].flatMap(([key, value]) => [
    '-c',
    `${key}=${JSON.stringify(value)}`,
  ])
}
