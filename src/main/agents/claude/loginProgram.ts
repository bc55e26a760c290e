/*
 * Signs the user in and out by running Claude Code's own "auth" commands, and asks Claude Code
 * which models it offers and how much has been used. Signing in and out share one path that looks
 * at the login again afterwards. Each question builds a new probe first.
 */
import type { LoginProgram, LoginWatch } from '../../providers'
import { type LoginProgramDeps, runLoginProgram } from '../shared/loginProgram'
import { listClaudeModels } from './models'
import { askClaude, type ClaudeProbe } from './probe'
import { loadSdk } from './sdk'
import { readClaudeUsage } from './subscriptionUsage'

/** The user's own login with Claude Code. `refresh` looks again who is logged in. */
export function claudeLoginProgram(deps: LoginProgramDeps, refresh: () => Promise<unknown>): LoginProgram {
  const run = async (args: readonly string[], watch?: LoginWatch) => {
    await runLoginProgram(deps, 'claude-code', ['auth', ...args], watch)
    // Skipped when the command rejects: the caller then gets that error.
    await refresh()
  }
  return {
    signIn: (watch) => run(['login', '--claudeai'], watch),
    signOut: () => run(['logout']),
    listModels: async () => listClaudeModels(await probe(deps)),
    readUsage: async () => askClaude(await probe(deps), readClaudeUsage),
  }
}

async function probe({ binaries, environment, networkEnvironment }: LoginProgramDeps): Promise<ClaudeProbe> {
  const [startQuery, binaryPath, own, network] = await Promise.all([
    loadSdk(),
    binaries.ensure('claude-code'),
    environment(),
    networkEnvironment(),
  ])
  // Where both name the same variable, the network's value wins.
  return { startQuery, binaryPath, environment: { ...own, ...network } }
}
