import os from 'node:os'
import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { computeToolchainThreadCapEnv } from './toolchainThreads'

export type Environment = Readonly<Record<string, string | undefined>>

/** What says something of the app itself. */
const OF_THE_APP = /^(?:TOVRA|MARNU)_/

/** Model endpoints of the app lie on this computer. */
const LOOPBACK = ['127.0.0.1', 'localhost', '::1']

export interface AgentEnvironmentOptions {
  readonly env?: Environment
  readonly resources?: AgentResourceSettings
  readonly platform?: NodeJS.Platform
  readonly cpuCount?: number
}

/**
 * The environment that every agent process starts with: the user's own, since commands, servers and build tools rely on
 * it. The adapters take out what would lead their agent to other models, and add what leads it to its own.
 */
export function createAgentEnvironment({
  env = process.env,
  resources,
  platform = process.platform,
  cpuCount = os.availableParallelism(),
}: AgentEnvironmentOptions = {}): Record<string, string> {
  const passed = selectEnvironment(env, (name) => !OF_THE_APP.test(name))
  return {
    ...passed,
    ...(resources && computeToolchainThreadCapEnv(resources, env, cpuCount, platform)),
    ...(Object.keys(passed).some((name) => /^(https?|all)_proxy$/i.test(name)) && loopbackWithoutProxy(passed)),
  }
}

export function selectEnvironment(env: Environment, isWanted: (name: string) => boolean): Record<string, string> {
  return Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => entry[1] !== undefined && isWanted(entry[0])),
  )
}

/** Keeps requests to the app's own model endpoints away from every proxy. */
export function loopbackWithoutProxy(env: Environment): Record<'NO_PROXY' | 'no_proxy', string> {
  const listed = [env.no_proxy, env.NO_PROXY].flatMap((list = '') => list.split(',').map((entry) => entry.trim()))
  const list = [...new Set([...listed.filter(Boolean), ...LOOPBACK])].join(',')
  return { NO_PROXY: list, no_proxy: list }
}
