import { type Environment, loopbackWithoutProxy, selectEnvironment } from '../environment'

/** Variables that log Codex in elsewhere, lead it to other models, or make it a part of another Codex. */
const KEPT_OUT =
  /^(?:CODEX_.*|OPENAI_(?:API_KEY|BASE_URL|FEDERATION_RULE_ID|IDENTITY_TOKEN_FILE|WORKLOAD_IDENTITY_CONTEXT))$/i

/** What a Codex process gets that keeps its things in this home. */
export const codexEnvironment = (environment: Environment, home: string): Record<string, string> => ({
  PYTHONUTF8: '1',
  PYTHONIOENCODING: 'utf-8',
  ...selectEnvironment(environment, (name) => !KEPT_OUT.test(name)),
  ...loopbackWithoutProxy(environment),
  CODEX_HOME: home,
})
