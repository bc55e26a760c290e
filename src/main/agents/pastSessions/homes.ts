import os from 'node:os'
import path from 'node:path'
import { configDirOf } from '../claude/terminalTrust'
import type { Environment } from '../environment'
import type { AgentHomes } from './types'

/** The folders that the agents use when the user starts them in a terminal. */
export function findHomes(environment: Environment): AgentHomes {
  const user = environment.HOME || environment.USERPROFILE || os.homedir()
  return {
    user,
    'claude-code': configDirOf(environment),
    codex: environment.CODEX_HOME || path.join(user, '.codex'),
    pi: environment.PI_CODING_AGENT_DIR || path.join(user, '.pi', 'agent'),
  }
}
