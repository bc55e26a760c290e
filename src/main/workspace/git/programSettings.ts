import os from 'node:os'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isOrdinaryGitCommand } from '../../foundation/ordinaryGitPrograms'

export type Settings = readonly (readonly [name: string, value: string])[]

/** A setting as git reads it, with the place that makes it. */
export interface ScopedSetting {
  readonly scope: string
  readonly name: string
  readonly value: string
}

/** What a program is started for: the content of files, the way to other repositories, or a step such as a commit. */
export type ProgramUse = 'content' | 'transport' | 'hooks'

/**
 * Settings that name a program, and what git takes in its place. Nothing would often be worse: an empty driver for merges
 * reports success, and an empty converter of texts ends the run.
 */
const PROGRAMS: readonly (readonly [use: ProgramUse, names: RegExp, instead: string])[] = [
  ['content', /^filter\..*\.(?:clean|smudge|process)$/s, ''],
  ['content', /^diff\.(?:external|.*\.command)$/s, ''],
  ['content', /^diff\..*\.textconv$/s, 'cat'],
  ['content', /^merge\..*\.driver$/s, 'git merge-file --marker-size=%L %A %O %B'],
  ['content', /^(?:core|sequence)\.editor$/, ':'],
  ['content', /^trailer\..*\.(?:command|cmd)$/s, ''],
  ['content', /^gpg\.(?:openpgp\.)?program$/, 'gpg'],
  ['content', /^gpg\.x509\.program$/, 'gpgsm'],
  ['content', /^gpg\.ssh\.program$/, 'ssh-keygen'],
  ['content', /^gpg\.ssh\.defaultkeycommand$/, ''],
  ['transport', /^core\.sshcommand$/, 'ssh'],
  ['transport', /^core\.askpass$/, ''],
  ['transport', /^core\.alternaterefscommand$/, 'true'],
  ['hooks', /^core\.hookspath$/, os.devNull],
]
/** Of these git asks every one, unless an empty one comes between. */
const LOGIN_HELPER = /^credential\.(?:.*\.)?helper$/s
/** Of these the first one counts, or there is no other value: only the way to other repositories can be closed. */
const WAY_OUT = /^remote\..*\.(?:uploadpack|receivepack|vcs)$|^protocol\.(?:.*\.)?allow$|^core\.gitproxy$/s
const OWN_HOOK = /^(hook\..*)\.command$/s
/** Asked by what cleans up after a commit or a fetch. */
const CLEANING = /^gc\.recentobjectshook$/
const WATCHER = /^core\.fsmonitor$/

const SEES_CONTENT = /^(?:filter|diff)\./
const NEEDED_FILTER = /^filter\..*\.required$/s

function purposeOf(name: string): ProgramUse | undefined {
  if (LOGIN_HELPER.test(name) || WAY_OUT.test(name)) return 'transport'
  if (OWN_HOOK.test(name) || CLEANING.test(name)) return 'hooks'
  return PROGRAMS.find(([, names]) => names.test(name))?.[0]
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

/** What the repository's own settings would have git start, other than what is common; of one use, or of all. */
export function programsOf(settings: readonly ScopedSetting[], use?: ProgramUse): readonly FolderProgram[] {
  const isNamed = ({ name, value }: ScopedSetting) => {
    if (value === '' || isOrdinaryGitCommand(value)) return false
    const isWatcher = WATCHER.test(name) && !/^(?:true|false|yes|no|on|off|[01])$/i.test(value)
    return use ? purposeOf(name) === use : isWatcher || purposeOf(name) !== undefined
  }
  return settings
    .filter((one) => isRepositorys(one) && isNamed(one))
    .map(({ name, value }) => ({ kind: 'helper', name, command: value, source: '.git/config' }))
}

/** What it would have git start for a mere look at files. */
export const programsForLooks = (settings: readonly ScopedSetting[]): readonly FolderProgram[] =>
  programsOf(settings).filter(({ name }) => WATCHER.test(name) || SEES_CONTENT.test(name))

export interface Avoided {
  /** For these uses git does without what the repository names. */
  readonly uses: readonly ProgramUse[]
  /** Not even the user's own programs may see the content of files. */
  readonly isIsolated: boolean
  /** For who only looks, a file that needs its converter may go without. Who stores it gets an error. */
  readonly isLook: boolean
}

/** The settings and variables that keep git from starting these programs. */
export function withoutPrograms(
  found: readonly ScopedSetting[],
  { uses, isIsolated, isLook }: Avoided,
): { readonly settings: Settings; readonly env: Readonly<Record<string, string>> } {
  const isUsed = (name: string) => uses.some((use) => use === (NEEDED_FILTER.test(name) ? 'content' : purposeOf(name)))
  const isAvoided = (one: ScopedSetting) =>
    isUsed(one.name) && (isRepositorys(one) || (isIsolated && SEES_CONTENT.test(one.name)))
  const named = found.filter(isAvoided)
  const users = found.filter((one) => !isRepositorys(one) && !isAvoided(one))
  const usersValue = (name: string) => users.findLast((one) => one.name === name)?.value
  const settings = new Map<string, string>()
  for (const { name } of named) {
    const instead = PROGRAMS.find(([, names]) => names.test(name))?.[2]
    if (instead !== undefined) settings.set(name, usersValue(name) ?? instead)
    if (isLook && NEEDED_FILTER.test(name)) settings.set(name, usersValue(name) ?? 'false')
    const hook = OWN_HOOK.exec(name)?.[1]
    if (hook) settings.set(`${hook}.enabled`, 'false')
    if (CLEANING.test(name)) settings.set('gc.auto', '0').set('maintenance.auto', 'false')
  }
  const has = (names: RegExp) => named.some((one) => names.test(one.name))
  const helpers = users.filter(({ name }) => LOGIN_HELPER.test(name)).map(({ name, value }) => [name, value] as const)
  return {
    settings: [...settings, ...(has(LOGIN_HELPER) ? [['credential.helper', ''] as const, ...helpers] : [])],
    env: has(WAY_OUT) ? { GIT_ALLOW_PROTOCOL: 'none' } : {},
  }
}
