import type { LoginProgram } from '../../providers'
import { type LoginProgramDeps, runLoginProgram } from '../shared/loginProgram'
import { listClaudeModels } from './models'
import { loadSdk } from './sdk'

/** The user's own login with Claude Code. `refresh` looks again who is logged in. */
export function claudeLoginProgram(deps: LoginProgramDeps, refresh: () => Promise<unknown>): LoginProgram {
  const run = async (args: readonly string[], watch?: Parameters<LoginProgram['signIn']>[0]) => {
    await runLoginProgram(deps, 'claude-code', ['auth', ...args], watch)
    await refresh()
  }
  return {
    signIn: (watch) => run(['login', '--claudeai'], watch),
    signOut: () => run(['logout']),
    async listModels() {
      const [startQuery, binaryPath, own, network] = await Promise.all([
        loadSdk(),
        deps.binaries.ensure('claude-code'),
        deps.environment(),
        deps.networkEnvironment(),
      ])
      return listClaudeModels({ startQuery, binaryPath, environment: { ...own, ...network } })
    },
  }
}
