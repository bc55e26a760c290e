import os from 'node:os'
import path from 'node:path'
import type { Environment } from '../environment'

/** Where Codex keeps its settings, logins and conversations. */
export interface CodexHomes {
  /** The app's own, without any login: for the models that the proxy serves. */
  forModels(): string
  /** The user's, where their login with Codex lies. */
  ownLogin(environment: Environment): string
}

export function createCodexHomes(userDataDir: string): CodexHomes {
  return {
    forModels: () => path.join(userDataDir, 'codex-home'),
    ownLogin: (environment) => environment.CODEX_HOME || path.join(environment.HOME || os.homedir(), '.codex'),
  }
}
