import os from 'node:os'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isOrdinaryGitCommand } from './ordinaryGitPrograms'

// A repository's own settings can name programs that git starts. What the folder's question for agents shows and what the
// app's own git does without goes by this one table, so that one answer serves both.

export type GitSettings = readonly (readonly [key: string, value: string])[]

/**
 * What a program is started for: the content of files, the way to other repositories, a step such as a commit, or only for
 * whoever works with git in a terminal, as agents do.
 */
export type ProgramUse = 'content' | 'transport' | 'hooks' | 'terminal'

/**
 * Settings that name a program, and what git takes in its place. Nothing would often be worse: an empty driver for merges
 * reports success, and an empty converter of texts ends the run.
 */
const PROGRAMS: readonly (readonly [use: ProgramUse, keys: RegExp, instead: string])[] = [
  ['terminal', /^core\.fsmonitor$/, 'false'],
  ['terminal', /^core\.pager$/, ''],
  ['terminal', /^pager\./, 'false'],
  ['terminal', /^interactive\.difffilter$/, 'cat'],
  ['terminal', /^(?:diff|merge)tool\..*\.cmd$/s, 'false'],
  ['terminal', /^uploadpack\.packobjectshook$/, ''],
  ['content', /^filter\..*\.(?:clean|smudge|process)$/s, ''],
  // git has no word for none here: this is what it would show by itself.
  [
    'content',
    /^diff\.(?:external|.*\.command)$/s,
    'f() { git diff --no-index --no-ext-diff --no-textconv -- "$2" "$5"; :; }; f',
  ],
  ['content', /^diff\..*\.textconv$/s, 'cat'],
  ['content', /^merge\..*\.driver$/s, 'git merge-file --marker-size=%L %A %O %B'],
  ['content', /^(?:core|sequence)\.editor$/, ':'],
  ['content', /^trailer\..*\.(?:command|cmd)$/s, 'true'],
  ['content', /^gpg\.(?:openpgp\.)?program$/, 'gpg'],
  ['content', /^gpg\.x509\.program$/, 'gpgsm'],
  ['content', /^gpg\.ssh\.program$/, 'ssh-keygen'],
  ['content', /^gpg\.ssh\.defaultkeycommand$/, 'false'],
  ['transport', /^core\.sshcommand$/, 'ssh'],
  ['transport', /^core\.askpass$/, ''],
  ['transport', /^core\.alternaterefscommand$/, 'true'],
]
/** Of these git asks every one, unless an empty one comes between. */
const LOGIN_HELPER = /^credential\.(?:.*\.)?helper$/s
/** Of these the first one counts, or there is no other value: only the way to other repositories can be closed. */
const WAY_OUT = /^remote\..*\.(?:uploadpack|receivepack|vcs)$|^core\.gitproxy$/s
const WAYS = ['file', 'git', 'ssh']
/** Let addresses be commands. */
const COMMANDS_AS_ADDRESSES = /^protocol\.(?:ext\.)?allow$/
const OWN_HOOK = /^(hook\..*)\.command$/s
/** Asked by what cleans up after a commit or a fetch. */
const CLEANING = /^gc\.recentobjectshook$/
/** Names no program itself: what lies in that folder counts. */
const HOOKS_FOLDER = 'core.hookspath'
const FILTER = /^(filter\..*)\.(?:clean|smudge|process|required)$/s

const YES_OR_NO = /^(?:true|false|yes|no|on|off|\d*)$/i

/** What git starts the program of a setting for; nothing for settings that have to do with none. */
export function programUseOf(key: string): ProgramUse | undefined {
  if (LOGIN_HELPER.test(key) || isWayOut(key) || COMMANDS_AS_ADDRESSES.test(key)) return 'transport'
  if (OWN_HOOK.test(key) || CLEANING.test(key) || key === HOOKS_FOLDER) return 'hooks'
  return FILTER.test(key) ? 'content' : PROGRAMS.find(([, keys]) => keys.test(key))?.[0]
}

export const isWayOut = (key: string): boolean => WAY_OUT.test(key)

/** Whether git starts it for who merely looks at files. */
export const servesLooks = (key: string): boolean => key === 'core.fsmonitor' || /^(?:filter|diff)\./.test(key)

/** Whether a repository's setting names a program that is neither common nor the user's own choice for all repositories. */
export function namesGitProgram(key: string, value: string, users: GitSettings): boolean {
  if (programUseOf(key) === undefined || key === HOOKS_FOLDER || key.endsWith('.required')) return false
  if (YES_OR_NO.test(value) || isOrdinaryGitCommand(value)) return false
  return !users.some(([own, chosen]) => own === key && chosen === value)
}

/** As users are asked about it, and by which their answer is found again. */
export const settingProgram = (key: string, value: string, source: string): FolderProgram => ({
  kind: 'helper',
  name: `git ${key}`,
  command: value,
  source,
})

/** The settings with which git does without what these name, and goes by what the user has set for all repositories. */
export function settingsWithout(
  keys: readonly string[],
  users: GitSettings,
  /** A file that needs its converter may go without. */
  mayLackFilters: boolean,
): GitSettings {
  const settings = new Map<string, string>()
  const set = (key: string, none: string) => settings.set(key, users.findLast(([own]) => own === key)?.[1] ?? none)
  for (const key of keys) {
    const instead = PROGRAMS.find(([, pattern]) => pattern.test(key))?.[2]
    if (instead !== undefined) set(key, instead)
    if (key === HOOKS_FOLDER) set(key, os.devNull)
    const filter = FILTER.exec(key)?.[1]
    if (filter && mayLackFilters) set(`${filter}.required`, 'false')
    const hook = OWN_HOOK.exec(key)?.[1]
    if (hook) settings.set(`${hook}.enabled`, 'false')
    if (CLEANING.test(key)) settings.set('gc.auto', '0').set('maintenance.auto', 'false')
    if (COMMANDS_AS_ADDRESSES.test(key)) set('protocol.ext.allow', 'never')
    if (isWayOut(key)) for (const way of WAYS) settings.set(`protocol.${way}.allow`, 'never')
  }
  const helpers = users.filter(([key]) => LOGIN_HELPER.test(key))
  const hasHelper = keys.some((key) => LOGIN_HELPER.test(key))
  return [...settings, ...(hasHelper ? [['credential.helper', ''] as const, ...helpers] : [])]
}
