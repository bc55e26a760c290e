import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withFoldersAbove } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isOrdinaryGitCommand } from '../../foundation/ordinaryGitPrograms'
import { type FolderReader, statsOf } from './folderReader'
import { type GitSetting, readGitSettings, readUsersGitSettings } from './gitSettings'
import { readBeginning } from './readRegularFile'
import { trackedFiles } from './trackedFiles'

// A repository can name programs that git runs, some of them as soon as anybody looks at its state. A clone brings none along,
// an unpacked archive does, and so does any folder of a clone that looks like a repository itself.

/** What of git a folder makes an agent run. */
export interface GitPrograms {
  readonly programs: readonly FolderProgram[]
  /** With these settings git runs none of them, and goes by what the user has set for all repositories. */
  readonly without: readonly (readonly [key: string, value: string])[]
  /** Where the repository and its settings lie. */
  readonly folders: readonly string[]
}

/** Settings that name a program, with what stands for none. */
const PROGRAMS: readonly (readonly [key: RegExp, none: string])[] = [
  [/^core\.fsmonitor$/, 'false'],
  [/^core\.sshcommand$/, 'ssh'],
  [/^core\.(?:pager|askpass|gitproxy|alternaterefscommand)$/, ''],
  [/^pager\./, 'false'],
  [/^(?:core|sequence)\.editor$/, ':'],
  [/^interactive\.difffilter$/, 'cat'],
  // git has no word for none here: this is what it would show by itself.
  [/^diff\.(?:external|.*\.command)$/s, 'f() { git diff --no-index --no-ext-diff --no-textconv -- "$2" "$5"; :; }; f'],
  [/^diff\..*\.textconv$/s, 'cat'],
  [/^filter\..*\.(?:clean|smudge|process)$/s, ''],
  [/^merge\..*\.driver$/s, 'false'],
  [/^credential\.(?:.*\.)?helper$/s, ''],
  [/^gpg\.(?:.*\.)?program$|^gpg\.ssh\.defaultkeycommand$/s, 'false'],
  [/^(?:diff|merge)tool\..*\.cmd$|^hook\..*\.command$|^trailer\..*\.(?:command|cmd)$/s, 'false'],
  [/^remote\..*\.uploadpack$/s, 'git-upload-pack'],
  [/^remote\..*\.receivepack$/s, 'git-receive-pack'],
  [/^uploadpack\.packobjectshook$/, ''],
  // Addresses that are commands.
  [/^protocol\.ext\.allow$/, 'never'],
  [/^protocol\.allow$/, 'user'],
]

const YES_OR_NO = /^(?:true|false|yes|no|on|off|\d*)$/i
/** Runs when somebody only looks. All others run with a step of the agent's, as they do when the user takes it. */
const LOOKING_HOOKS = ['post-index-change']

export function findGitPrograms(reader: FolderReader, folder: string, home: string): GitPrograms {
  const place = findGitFolder(folder)
  // What lies in the home folder the user has put there.
  if (!place || withFoldersAbove(home).includes(place.top)) return { programs: [], without: [], folders: [] }
  const usersOwn = readUsersGitSettings(reader, home)
  const inner = trackedFiles(place.gitFolder, place.top, 'HEAD').map(path.dirname).filter(isGitFolder)
  const repositories = [...repositoriesOf(reader, place), ...inner.map((at) => ({ top: at, folders: [at] }))]
  const found = repositories.map(({ top, folders }) => {
    const settings = folders
      .flatMap((at) => [path.join(at, 'config'), path.join(at, 'config.worktree')])
      .flatMap((file) => readGitSettings(reader, file, home))
    return {
      named: settings.filter((one) => namesProgram(one, usersOwn)),
      hooks: hooksOf(reader, settings, top, folders),
    }
  })
  const named = found.flatMap((one) => one.named)
  const hooks = found.flatMap((one) => one.hooks).filter(({ name }) => named.length > 0 || LOOKING_HOOKS.includes(name))
  const folders = [...new Set([place.top, commonFolder(place.gitFolder)])]
  if (!named.length && !hooks.length) return { programs: [], without: [], folders }
  const nameOf = (file: string) => path.relative(folder, file) || file
  return {
    programs: [
      ...hooks.map(
        ({ name, file }): FolderProgram => ({
          kind: 'hook',
          name: `git ${name}`,
          command: reader.text(file) ?? '',
          source: nameOf(file),
        }),
      ),
      ...named.map(
        ({ key, value, file }): FolderProgram => ({
          kind: 'helper',
          name: `git ${key}`,
          command: value,
          source: nameOf(file),
        }),
      ),
    ],
    without: [
      ...[...new Set(named.map(({ key }) => key))].flatMap((key) => settingsWithout(key, usersOwn)),
      ['core.hooksPath', valuesOf(usersOwn, 'core.hookspath').at(-1) ?? os.devNull],
      // Folders of the project that only look like one are none then.
      ...(inner.length ? [['safe.bareRepository', 'explicit'] as const] : []),
    ],
    folders,
  }
}

/** The files of this name that git keeps in the repository around a folder. */
export function trackedBeside(folder: string, name: string): readonly string[] {
  const place = findGitFolder(folder)
  return place ? trackedFiles(place.gitFolder, place.top, name) : []
}

/** The variables that give git these settings, beside those that it is given already. */
export function gitVariables(
  settings: GitPrograms['without'],
  { GIT_CONFIG_COUNT = '0' }: Readonly<Record<string, string | undefined>>,
): Record<string, string> {
  if (!settings.length) return {}
  const first = Number(GIT_CONFIG_COUNT) || 0
  const variables = settings.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, key],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ])
  return { ...Object.fromEntries(variables), GIT_CONFIG_COUNT: String(first + settings.length) }
}

const valuesOf = (settings: readonly GitSetting[], key: string) =>
  settings.filter((setting) => setting.key === key).map(({ value }) => value)

const noneFor = (key: string) => PROGRAMS.find(([pattern]) => pattern.test(key))?.[1]

function namesProgram({ key, value }: GitSetting, usersOwn: readonly GitSetting[]): boolean {
  if (noneFor(key) === undefined) return false
  return !YES_OR_NO.test(value) && !isOrdinaryGitCommand(value) && !valuesOf(usersOwn, key).includes(value)
}

/** The empty one makes git forget the helpers before it. */
function settingsWithout(key: string, usersOwn: readonly GitSetting[]): (readonly [string, string])[] {
  const none = noneFor(key) ?? ''
  const own = valuesOf(usersOwn, key)
  if (key.startsWith('credential.')) return ['', ...own].map((value) => [key, value])
  const filter = /^(filter\..*)\.\w+$/s.exec(key)?.[1]
  return [[key, own.at(-1) ?? none], ...(filter && !own.length ? [[`${filter}.required`, 'false'] as const] : [])]
}

const MAX_PATH = 10_000

interface GitPlace {
  readonly top: string
  readonly gitFolder: string
}

/** As git looks for it: the folder itself can be one, too. */
function findGitFolder(folder: string): GitPlace | undefined {
  for (const top of withFoldersAbove(folder)) {
    const entry = path.join(top, '.git')
    const stats = statsOf(entry)
    if (stats?.isDirectory()) return { top, gitFolder: entry }
    const linked = stats?.isFile() && /^gitdir:\s*(\S.*)$/m.exec(readPath(entry))?.[1]
    if (linked) return { top, gitFolder: path.resolve(top, linked.trim()) }
    if (isGitFolder(top)) return { top, gitFolder: top }
  }
  return undefined
}

const isGitFolder = (at: string) =>
  fs.existsSync(path.join(at, 'HEAD')) && ['objects', 'commondir'].some((name) => fs.existsSync(path.join(at, name)))

/** Work trees share what lies in the main one. */
function commonFolder(gitFolder: string): string {
  return path.resolve(gitFolder, readPath(path.join(gitFolder, 'commondir')).trim())
}

function readPath(file: string): string {
  try {
    return readBeginning(file, MAX_PATH).text
  } catch {
    return '' // Only work trees have such files.
  }
}

interface Repository {
  readonly top: string
  /** Where its settings lie, what it shares with others first. */
  readonly folders: readonly string[]
}

/** The one, and those within it that git looks into together with it. */
function repositoriesOf(reader: FolderReader, { top, gitFolder }: GitPlace): readonly Repository[] {
  const common = commonFolder(gitFolder)
  const parts = reader.files(path.join(common, 'modules'), {
    takes: (name) => name === 'config',
    enters: (name) => !['objects', 'refs', 'logs', 'hooks'].includes(name),
  })
  return [
    { top, folders: [...new Set([common, gitFolder])] },
    ...parts.map((file) => ({ top: path.dirname(file), folders: [path.dirname(file)] })),
  ]
}

function hooksOf(
  reader: FolderReader,
  settings: readonly GitSetting[],
  top: string,
  [common = top]: readonly string[],
): readonly { readonly name: string; readonly file: string }[] {
  const chosen = valuesOf(settings, 'core.hookspath').at(-1)
  const folder = chosen ? path.resolve(top, chosen) : path.join(common, 'hooks')
  return reader.names(folder).flatMap((name) => {
    const file = path.join(folder, name)
    return !name.includes('.') && isProgram(file) ? [{ name, file }] : []
  })
}

function isProgram(file: string): boolean {
  const stats = statsOf(file)
  return stats?.isFile() === true && (process.platform === 'win32' || (stats.mode & 0o111n) !== 0n)
}
