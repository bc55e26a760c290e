import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withFoldersAbove } from '@marnu/host-files/places'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { findGitHooks, type GitHook, hookProgram } from '../../foundation/gitHooks'
import { readGitIndex } from '../../foundation/gitIndex'
import { namesGitProgram, settingProgram, settingsWithout } from '../../foundation/gitProgramSettings'
import { type FolderReader, statsOf } from './folderReader'
import { type GitSetting, readGitSettings, readUsersGitSettings } from './gitSettings'
import { readBeginning } from './readRegularFile'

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

/** Runs when somebody only looks. All others run with a step of the agent's, as they do when the user takes it. */
const LOOKING_HOOKS = ['post-index-change']

export function findGitPrograms(reader: FolderReader, folder: string, home: string): GitPrograms {
  const place = findGitFolder(folder)
  // What lies in the home folder the user has put there.
  if (!place || withFoldersAbove(home).includes(place.top)) return { programs: [], without: [], folders: [] }
  const usersOwn = readUsersGitSettings(reader, home)
  const users = usersOwn.map(({ key, value }) => [key, value] as const)
  const inner = repositoriesIn(reader, place)
  const repositories = [...repositoriesOf(reader, place), ...inner.map((at) => ({ top: at, folders: [at] }))]
  const found = repositories.map(({ top, folders }) => {
    const settings = folders
      .flatMap((at) => [path.join(at, 'config'), path.join(at, 'config.worktree')])
      .flatMap((file) => readGitSettings(reader, file, home))
    return {
      named: settings.filter(({ key, value }) => namesGitProgram(key, value, users)),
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
      ...hooks.map((hook) => hookProgram(hook, nameOf(hook.file))),
      ...named.map(({ key, value, file }) => settingProgram(key, value, nameOf(file))),
    ],
    without: [
      ...settingsWithout([...new Set(named.map(({ key }) => key))], users, true),
      ['core.hooksPath', valuesOf(usersOwn, 'core.hookspath').at(-1) ?? os.devNull],
      // Folders of the project that only look like one are none then.
      ...(inner.length ? [['safe.bareRepository', 'explicit'] as const] : []),
    ],
    folders,
  }
}

const MAX_HEADS = 5000

/** The tracked folders that git itself would take for repositories. */
function repositoriesIn(reader: FolderReader, { top, gitFolder }: GitPlace): readonly string[] {
  const heads = readGitIndex(gitFolder)?.heads
  if (!heads || heads.length > MAX_HEADS) reader.noteUnread(path.join(gitFolder, 'index'))
  return (heads ?? [])
    .slice(0, MAX_HEADS)
    .map((file) => path.dirname(path.join(top, file)))
    .filter(isGitFolder)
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

const MAX_PATH = 10_000

interface GitPlace {
  readonly top: string
  readonly gitFolder: string
}

/** As git looks for it: the folder itself can be one, too. */
function findGitFolder(folder: string): GitPlace | undefined {
  for (const top of withFoldersAbove(folder)) {
    const gitFolder = gitFolderIn(top) ?? (isGitFolder(top) ? top : undefined)
    if (gitFolder) return { top, gitFolder }
  }
  return undefined
}

function gitFolderIn(top: string): string | undefined {
  const entry = path.join(top, '.git')
  const stats = statsOf(entry)
  if (stats?.isDirectory()) return entry
  const linked = stats?.isFile() && /^gitdir:\s*(\S.*)$/m.exec(readPath(entry))?.[1]
  return linked ? path.resolve(top, linked.trim()) : undefined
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

/** Nobody has as many repositories in one. */
const MAX_REPOSITORIES = 1000

/** The one, and those within it that git looks into together with it. */
function repositoriesOf(reader: FolderReader, place: GitPlace): readonly Repository[] {
  const found = new Map<string, Repository>()
  const waiting = [place]
  for (let at = waiting.pop(); at; at = waiting.pop()) {
    const { top, gitFolder } = at
    if (found.has(gitFolder)) continue
    const links = found.size < MAX_REPOSITORIES ? readGitIndex(gitFolder)?.links : undefined
    // Nobody can tell into which others git would look.
    if (!links) reader.noteUnread(path.join(gitFolder, 'index'))
    found.set(gitFolder, { top, folders: [...new Set([commonFolder(gitFolder), gitFolder])] })
    for (const link of links ?? []) {
      const linked = gitFolderIn(path.join(top, link))
      if (linked) waiting.push({ top: path.join(top, link), gitFolder: linked })
    }
  }
  // Those that are not checked out now can be so in a moment.
  const parts = reader.files(path.join(commonFolder(place.gitFolder), 'modules'), {
    takes: (name) => name === 'config',
    enters: (name) => !['objects', 'refs', 'logs', 'hooks'].includes(name),
  })
  const others = parts.map(path.dirname).filter((folder) => !found.has(folder))
  return [...found.values(), ...others.map((folder) => ({ top: folder, folders: [folder] }))]
}

function hooksOf(
  reader: FolderReader,
  settings: readonly GitSetting[],
  top: string,
  [common = top]: readonly string[],
): readonly GitHook[] {
  const chosen = valuesOf(settings, 'core.hookspath').at(-1)
  const folder = chosen ? path.resolve(top, chosen) : path.join(common, 'hooks')
  return findGitHooks({ names: (at) => reader.names(at), text: (file) => reader.text(file), isProgram }, folder)
}

function isProgram(file: string): boolean {
  const stats = statsOf(file)
  return stats?.isFile() === true && (process.platform === 'win32' || (stats.mode & 0o111n) !== 0n)
}
