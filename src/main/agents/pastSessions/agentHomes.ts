/*
 * Works out the agents' folders from an environment; for the home, Codex and pi, an empty variable
 * counts like a missing one and the usual place is taken.
 */
import os from 'node:os'
import path from 'node:path'
import { configDirOf } from '../claude/terminalTrust'
import type { Environment } from '../environment'
import type { AgentHomes } from './types'

/** The folders that the agents use when the user starts them in a terminal. */
export function findHomes(environment: Environment): AgentHomes {
  const user = environment.HOME || environment.USERPROFILE || os.homedir()
  const codex = environment.CODEX_HOME || path.join(user, '.codex')
  return {
    user,
    'claude-code': configDirOf(environment),
    codex,
    formerCodex: otherCodexHomes(user, environment).filter((home) => path.resolve(home) !== path.resolve(codex)),
    pi: environment.PI_CODING_AGENT_DIR || path.join(user, '.pi', 'agent'),
  }
}

/**
 * On Linux with CODEX_HOME set to /x, the caller keeps both folders as former ones; without it,
 * the filter drops .codex and leaves .config/codex.
 */
function otherCodexHomes(user: string, { APPDATA }: Environment): readonly string[] {
  const usual = path.join(user, '.codex')
  if (process.platform === 'linux') return [usual, path.join(user, '.config', 'codex')]
  const data = process.platform === 'darwin' ? path.join(user, 'Library', 'Application Support') : APPDATA
  return data ? [usual, path.join(data, 'Codex', 'codex-home'), path.join(data, 'Codex')] : [usual]
}
