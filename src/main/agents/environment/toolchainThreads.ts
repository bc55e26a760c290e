import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import type { Environment } from './agentEnvironment'

/** The part of the processors that build tools may take, by the priority that agents run with. */
const SHARE = { normal: 1 / 2, low: 1 / 3, lowest: 1 / 4 } as const

/** Keeps the build tools in an agent's shell from flooding the machine. A value of the user's own always wins. */
export function computeToolchainThreadCapEnv(
  { capToolchainThreads, processPriority }: Pick<AgentResourceSettings, 'capToolchainThreads' | 'processPriority'>,
  env: Environment,
  cpuCount: number,
  platform: NodeJS.Platform,
): Record<string, string> {
  if (!capToolchainThreads) return {}
  const threads = String(Math.max(1, Math.floor(cpuCount * SHARE[processPriority])))
  const caps = {
    VITEST_MAX_FORKS: threads,
    VITEST_MAX_THREADS: threads,
    CARGO_BUILD_JOBS: threads,
    ...(platform !== 'win32' && { MAKEFLAGS: `-j${threads}` }),
  }
  return Object.fromEntries(Object.entries(caps).filter(([name]) => env[name] === undefined))
}
