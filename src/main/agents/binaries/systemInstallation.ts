import { constants } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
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
async function findCommand(name: string, env: Readonly<Record<string, string | undefined>>) {
  const { HOME = '' } = env
  const searched = Object.entries(env).find(([key]) => key.toUpperCase() === 'PATH')?.[1] ?? ''
  const usual = ['.local/bin', '.npm-global/bin', '.npm/bin'].map((folder) => path.join(HOME, folder))
  for (const folder of [...searched.split(path.delimiter), ...usual, '/usr/local/bin', '/usr/bin']) {
    const file = path.join(folder, name)
    if (path.isAbsolute(file) && (await isProgram(file))) return file
  }
  return undefined
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await fs.access(file, constants.X_OK)
    return (await fs.stat(file)).isFile()
  } catch {
    return false // It isn't there, or not for this user.
  }
}

/** Codex changes its protocol from version to version, pi with its major ones; Claude Code only adds to it. */
export function supportsPin(kind: AgentKind, version: string, pinned: string): boolean {
  if (kind === 'codex') return version === pinned
  if (version.includes('-')) return false
  const isSameMajor = Number.parseInt(version, 10) === Number.parseInt(pinned, 10)
  return byVersion(version, pinned) >= 0 && (kind !== 'pi' || isSameMajor)
}
