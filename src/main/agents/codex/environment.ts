import path from 'node:path'
import { type Environment, loopbackWithoutProxy, selectEnvironment } from '../environment'

/**
 * Variables that log Codex in elsewhere, lead it to other models, or make it a part of another Codex. Its certificates and the
 * token that its servers for GitHub use are the user's own affair.
 */
const KEPT_OUT =
  /^(?:CODEX_(?!CA_CERTIFICATE$|GITHUB_).*|OPENAI_(?:API_KEY|BASE_URL|FEDERATION_RULE_ID|IDENTITY_TOKEN_FILE|WORKLOAD_IDENTITY_CONTEXT))$/i

/** What a Codex process gets that keeps its things in this home. */
export const codexEnvironment = (environment: Environment, home: string): Record<string, string> => ({
  PYTHONUTF8: '1',
  PYTHONIOENCODING: 'utf-8',
  ...selectEnvironment(environment, (name) => !KEPT_OUT.test(name)),
  ...loopbackWithoutProxy(environment),
  ...(!isUsualHome(environment, home) && { CODEX_HOME: home }),
})

/**
 * Codex finds it by itself. Told of it, it would call it by its real path where that is another one, and no longer know the
 * hooks that the user has allowed in a terminal.
 */
const isUsualHome = ({ HOME, CODEX_HOME }: Environment, home: string) =>
  process.platform !== 'win32' && !CODEX_HOME && HOME !== undefined && home === path.join(HOME, '.codex')
