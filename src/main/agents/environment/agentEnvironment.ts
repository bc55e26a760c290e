import os from 'node:os'
import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { computeToolchainThreadCapEnv } from './toolchainThreads'

export type Environment = Readonly<Record<string, string | undefined>>

/**
 * What an agent needs of its surroundings. Everything else stays outside: keys and tokens that happen to stand in the
 * environment of the app are no business of an agent. The commands that it runs read the user's own shell profile.
 */
const PASSED_ON = new RegExp(
  `^(?:${[
    'PATH|HOME|USER|LOGNAME|SHELL|TZ|TERM|COLORTERM|LANG|LANGUAGE|LC_[A-Z]+',
    'TMPDIR|TMP|TEMP',
    'DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|SSH_AUTH_SOCK|XDG_[A-Z_]+',
    '(?:HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(?:FILE|DIR)',
    'CLAUDE_CONFIG_DIR|CLAUDE_CODE_GIT_BASH_PATH|CODEX_HOME',
    'VITEST_MAX_(?:FORKS|THREADS)|CARGO_BUILD_JOBS|MAKEFLAGS',
    'SYSTEMROOT|SYSTEMDRIVE|WINDIR|COMSPEC|PATHEXT|OS|APPDATA|LOCALAPPDATA|USERPROFILE|USERNAME|USERDOMAIN',
    'HOMEDRIVE|HOMEPATH|PUBLIC|ALLUSERSPROFILE|PROGRAMDATA|PROGRAMFILES(?:\\(X86\\))?|PROGRAMW6432|COMMONPROGRAM[A-Z0-9()]+',
    'NUMBER_OF_PROCESSORS|PROCESSOR_[A-Z0-9_]+',
  ].join('|')})$`,
)

/** Model endpoints of the app lie on this computer. */
const LOOPBACK = ['127.0.0.1', 'localhost', '::1']

export interface AgentEnvironmentOptions {
  readonly env?: Environment
  readonly resources?: AgentResourceSettings
  readonly platform?: NodeJS.Platform
  readonly cpuCount?: number
}

/** The environment that every agent process starts with. The adapters add what leads it to its models. */
export function createAgentEnvironment({
  env = process.env,
  resources,
  platform = process.platform,
  cpuCount = os.availableParallelism(),
}: AgentEnvironmentOptions = {}): Record<string, string> {
  const passed = Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => {
      const [name, value] = entry
      return value !== undefined && PASSED_ON.test(name.toUpperCase())
    }),
  )
  return {
    ...passed,
    ...(resources && computeToolchainThreadCapEnv(resources, env, cpuCount, platform)),
    ...(Object.keys(passed).some((name) => /^(https?|all)_proxy$/i.test(name)) && loopbackWithoutProxy(passed)),
  }
}

/** Keeps requests to the app's own model endpoints away from every proxy. */
export function loopbackWithoutProxy(env: Environment): Record<'NO_PROXY' | 'no_proxy', string> {
  const listed = (env.no_proxy ?? env.NO_PROXY ?? '').split(',').map((entry) => entry.trim())
  const list = [...new Set([...listed.filter(Boolean), ...LOOPBACK])].join(',')
  return { NO_PROXY: list, no_proxy: list }
}
