import path from 'node:path'
import { findProgram } from '@marnu/host-files/findProgram'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { byVersion, type ProbeOptions, probeVersion, VersionTimeoutError } from './versions'

const COMMANDS: Readonly<Record<AgentKind, string>> = { 'claude-code': 'claude', codex: 'codex', pi: 'pi' }

export interface SystemInstallation {
  readonly binaryPath: string
  /** Missing when it took too long to tell it. */
  readonly version?: string
}

/** The user's own installation of an agent, unless it is one that the app can't work with. */
export async function findSystemBinary(
  kind: AgentKind,
  pinned: string,
  options: ProbeOptions,
): Promise<SystemInstallation | undefined> {
  const name = COMMANDS[kind]
  const binaryPath = await findCommand(process.platform === 'win32' ? `${name}.exe` : name, options.env)
  if (!binaryPath) return undefined
  try {
    const version = await probeVersion(binaryPath, options)
    return supportsPin(kind, version, pinned) ? { binaryPath, version } : undefined
  } catch (error) {
    options.signal?.throwIfAborted()
    // A broken one is none: the app brings its own.
    return error instanceof VersionTimeoutError ? { binaryPath } : undefined
  }
}

/** A desktop session often lacks the folders that the user's shell adds to the path. */
function findCommand(name: string, env: Readonly<Record<string, string | undefined>>) {
  const { HOME = '' } = env
  const usual = ['.local/bin', '.npm-global/bin', '.npm/bin'].map((folder) => path.join(HOME, folder))
  const places = [...usual, '/usr/local/bin', '/usr/bin'].map((folder) => path.join(folder, name))
  return findProgram(name, env, places)
}

/** Codex changes its protocol from version to version, pi with its major ones; Claude Code only adds to it. */
export function supportsPin(kind: AgentKind, version: string, pinned: string): boolean {
  if (kind === 'codex') return version === pinned
  if (version.includes('-')) return false
  const isSameMajor = Number.parseInt(version, 10) === Number.parseInt(pinned, 10)
  return byVersion(version, pinned) >= 0 && (kind !== 'pi' || isSameMajor)
}
