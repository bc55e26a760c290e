import type { FolderProgram } from '@marnu/maker-shared/interactions'
import {
  type GitSettings,
  isWayOut,
  namesGitProgram,
  type ProgramUse,
  programUseOf,
  servesLooks,
  settingProgram,
  settingsWithout,
} from '../../foundation/gitProgramSettings'

export type Settings = GitSettings

/** A setting as git reads it, with the place that makes it. */
export interface ScopedSetting {
  readonly scope: string
  readonly name: string
  readonly value: string
}

export const isRepositorys = ({ scope }: ScopedSetting) => scope === 'local' || scope === 'worktree'

/** The entries of `git config --null --list --show-scope`, without those of that run alone. */
export function readScopedSettings(listed: string): readonly ScopedSetting[] {
  const parts = listed.split('\0')
  const settings = Array.from({ length: Math.floor(parts.length / 2) }, (_, index) => {
    const [scope = '', entry = ''] = parts.slice(2 * index, 2 * index + 2)
    const at = entry.indexOf('\n')
    return { scope, name: at < 0 ? entry : entry.slice(0, at), value: at < 0 ? '' : entry.slice(at + 1) }
  })
  return settings.filter(({ scope }) => scope !== 'command')
}

const asSettings = (found: readonly ScopedSetting[]): Settings => found.map(({ name, value }) => [name, value])

/** What the repository's own settings would have git start, other than what is common. */
export function programsOf(
  settings: readonly ScopedSetting[],
  isWanted: (key: string) => boolean = () => true,
): readonly FolderProgram[] {
  const users = asSettings(settings.filter((one) => !isRepositorys(one)))
  return settings
    .filter((one) => isRepositorys(one) && isWanted(one.name) && namesGitProgram(one.name, one.value, users))
    .map(({ name, value }) => settingProgram(name, value, '.git/config'))
}

/** What it would have git start for a mere look at files. */
export const programsForLooks = (settings: readonly ScopedSetting[]) => programsOf(settings, servesLooks)

export interface Avoided {
  /** For these uses git does without what the repository names. Nobody ever sits at a terminal. */
  readonly uses: readonly ProgramUse[]
  /** Not even the user's own programs may see the content of files. */
  readonly isIsolated: boolean
  /** A file that needs its converter may go without. Otherwise that is an error. */
  readonly mayLackFilters: boolean
}

/** The settings and variables that keep git from starting these programs. */
export function withoutPrograms(
  found: readonly ScopedSetting[],
  { uses, isIsolated, mayLackFilters }: Avoided,
): { readonly settings: Settings; readonly env: Readonly<Record<string, string>> } {
  const isAvoided = (one: ScopedSetting) =>
    ['terminal', ...uses].some((use) => use === programUseOf(one.name)) &&
    (isRepositorys(one) || (isIsolated && /^(?:filter|diff)\./.test(one.name)))
  const keys = [...new Set(found.filter(isAvoided).map(({ name }) => name))]
  const users = asSettings(found.filter((one) => !isRepositorys(one) && !isAvoided(one)))
  return {
    settings: settingsWithout(keys, users, mayLackFilters),
    // The settings for that don't count beside a variable of the user's.
    env: keys.some(isWayOut) ? { GIT_ALLOW_PROTOCOL: 'none' } : {},
  }
}
