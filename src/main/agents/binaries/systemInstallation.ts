import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { byVersion, type ProbeOptions, probeVersion, run } from './versions'

const COMMANDS: Readonly<Record<AgentKind, string>> = { 'claude-code': 'claude', codex: 'codex', pi: 'pi' }

/** The user's own installation of an agent, when it is one that the app can work with. */
export async function findSystemBinary(
  kind: AgentKind,
  pinned: string,
  options: ProbeOptions,
): Promise<{ readonly binaryPath: string; readonly version: string } | undefined> {
  const name = COMMANDS[kind]
  try {
    const found =
      process.platform === 'win32'
        ? await run('where.exe', [`${name}.exe`], options)
        : await run('/bin/sh', ['-c', commandLookupScript(name)], options)
    const binaryPath = found.split(/\r?\n/)[0]?.trim()
    if (!binaryPath) return undefined
    const version = await probeVersion(binaryPath, options)
    return supportsPin(kind, version, pinned) ? { binaryPath, version } : undefined
  } catch {
    options.signal?.throwIfAborted()
    return undefined // Not installed, or broken: the app brings its own.
  }
}

/** A desktop session often lacks the folders that the user's shell adds to the path. */
function commandLookupScript(name: string): string {
  const quoted = `'${name.replaceAll("'", `'\\''`)}'`
  return [
    `name=${quoted}`,
    'command -v "$name" && exit 0',
    'for dir in "$HOME/.local/bin" "$HOME/.npm-global/bin" "$HOME/.npm/bin" /usr/local/bin /usr/bin; do',
    '  if [ -f "$dir/$name" ] && [ -x "$dir/$name" ]; then printf "%s\\n" "$dir/$name"; exit 0; fi',
    'done',
    'exit 1',
  ].join('\n')
}

/** Codex changes its protocol from version to version, pi with its major ones; Claude Code only adds to it. */
export function supportsPin(kind: AgentKind, version: string, pinned: string): boolean {
  if (kind === 'codex') return version === pinned
  if (version.includes('-')) return false
  const isSameMajor = Number.parseInt(version, 10) === Number.parseInt(pinned, 10)
  return byVersion(version, pinned) >= 0 && (kind !== 'pi' || isSameMajor)
}
