import path from 'node:path'
import { findProgram } from '@marnu/host-files/findProgram'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { byVersion, type ProbeOptions, probeVersion } from './versions'

const COMMANDS: Readonly<Record<AgentKind, string>> = { 'claude-code': 'claude', codex: 'codex', pi: 'pi' }

/** The user's own installation of an agent, when it is one that the app can work with. */
export async function findSystemBinary(
  kind: AgentKind,
  pinned: string,
  options: ProbeOptions,
): Promise<{ readonly binaryPath: string; readonly version: string } | undefined> {
  const name = COMMANDS[kind]
  try {
    const binaryPath = await findCommand(process.platform === 'win32' ? `${name}.exe` : name, options.env)
    if (!binaryPath) return undefined
    const version = await probeVersion(binaryPath, options)
    return supportsPin(kind, version, pinned) ? { binaryPath, version } : undefined
  } catch {
    options.signal?.throwIfAborted()
    return undefined // Not installed, or broken: the app brings its own.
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
