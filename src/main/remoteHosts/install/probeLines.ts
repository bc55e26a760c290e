/*
 * Turns the keyword lines that the host scripts print into values. parseProbeLine takes one line,
 * notes it in a state that the caller owns and gives an event where there is progress to show.
 * parseHostProbe searches a whole answer for the machine and the keeper. Both can read the same
 * text, since each passes over the other's keywords.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { InstallEvent } from '@marnu/maker-shared/remoteHosts/install'
import type { Machine } from '../../agents'

/** How it stands with an agent on a host. */
export interface AgentInstallState {
  installDir?: string
  binaryPath?: string
  nodeReady?: boolean
  nodeVersion?: string
  installed?: boolean
  installedVersion?: string
  error?: string
}

export interface HostProbe {
  readonly machine?: Omit<Machine, 'node'>
  readonly hasKeeper: boolean
}

/** Notes what a line of a script says, with what there is to tell of it. */
export function parseProbeLine(line: string, state: AgentInstallState): InstallEvent | undefined {
  // "NODE_CACHED 22.1.0" gives the keyword NODE_CACHED and the value "22.1.0", while a line
  // without a blank is all keyword with an empty value.
  const at = line.indexOf(' ')
  const keyword = at < 0 ? line : line.slice(0, at)
  const value = at < 0 ? '' : line.slice(at).trim()
  switch (keyword) {
    case 'INSTALL_DIR':
      state.installDir = value
      return { kind: 'install-dir', path: value }
    case 'NODE_CACHED':
      state.nodeReady = true
      state.nodeVersion = value
      return { kind: 'node-cached', version: value }
    case 'NODE_MISSING':
      state.nodeReady = false
      return undefined
    case 'NODE_INSTALL':
      return { kind: 'node-install-start', version: value }
    case 'DOWNLOAD':
      return { kind: 'node-download', url: value }
    case 'INSTALL':
      return { kind: 'install-start', pkg: value }
    // Leaves the state as it is: the script prints READY right behind this line, and that one sets
    // installed.
    case 'ALREADY_INSTALLED':
      return { kind: 'already-installed', version: value }
    case 'READY':
      state.installed = true
      state.installedVersion = value
      return { kind: 'ready', version: value }
    case 'NOT_INSTALLED':
      state.installed = false
      return undefined
    case 'ERROR':
      state.error = value
      return { kind: 'error', message: value }
    default:
      return undefined
  }
}

const PLATFORMS: Readonly<Record<string, NodeJS.Platform>> = { Linux: 'linux', Darwin: 'darwin' }
const PROCESSORS: Readonly<Record<string, string>> = { x86_64: 'x64', amd64: 'x64', aarch64: 'arm64', arm64: 'arm64' }

export function parseHostProbe(text: string): HostProbe {
  const valueAt = (key: string) =>
    text
      .split('\n')
      .find((line) => line === key || line.startsWith(`${key} `))
      ?.slice(key.length)
      .trim()
  const [system = '', processor = ''] = (valueAt('MACHINE') ?? '').split(' ')
  // A system or processor that isn't in the tables gives undefined, and the result then has no
  // machine, which the caller takes as a host that can't run agents.
  const platform = PLATFORMS[system]
  const arch = PROCESSORS[processor]
  // Only Linux gets a libc, and there a missing LIBC line counts as glibc.
  const libc = platform !== 'linux' ? undefined : valueAt('LIBC') === 'musl' ? 'musl' : 'glibc'
  return {
    ...(platform && arch && { machine: { platform, arch, libc } }),
    hasKeeper: valueAt('MGR_READY') !== undefined,
  }
}

/** Where an agent of this version lies below the private tree. */
export const agentFolder = (kind: AgentKind, version: string) => `agents/${kind}-${version}`
