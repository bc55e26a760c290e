import { execFileSync } from 'node:child_process'
import { environmentOfNoRepository } from './gitProcess'
import { readScopedSettings, type ScopedSetting, type Settings, withoutPrograms } from './programSettings'
import { QUIET_SETTINGS } from './quietSettings'

// For rules that judge in a thread of their own. Whoever runs on the host's loop takes `gitExec`.

const LIMIT_MS = 3000
const MAX_BYTES = 8 * 1024 * 1024

/** What git's settings say in a folder; nothing when it can't tell. */
export const readSettingsNow = (folder: string): readonly ScopedSetting[] | undefined => {
  const listed = run(['config', '--null', '--list', '--show-scope'], folder, QUIET_SETTINGS)
  return listed === undefined ? undefined : readScopedSettings(listed)
}

/** The output of a call that only looks, and starts no program that the repository names. */
export function lookWithGitNow(args: readonly string[], folder: string, found: readonly ScopedSetting[]) {
  const uses = ['content', 'transport', 'hooks'] as const
  const { settings, env } = withoutPrograms(found, { uses, isIsolated: true, mayLackFilters: true })
  return run(args, folder, [...settings, ...QUIET_SETTINGS], env)
}

function run(args: readonly string[], cwd: string, settings: Settings, env: NodeJS.ProcessEnv = {}) {
  // Git would cut such a name short. Nobody needs one.
  if (settings.some(([name]) => name.includes('='))) return undefined
  const given = settings.flatMap(([name, value]) => ['-c', `${name}=${value}`])
  try {
    return execFileSync('git', [...given, ...args], {
      cwd,
      env: { ...environmentOfNoRepository(), GIT_OPTIONAL_LOCKS: '0', GIT_TERMINAL_PROMPT: '0', ...env },
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: LIMIT_MS,
      maxBuffer: MAX_BYTES,
      windowsHide: true,
    })
  } catch {
    return undefined
  }
}
