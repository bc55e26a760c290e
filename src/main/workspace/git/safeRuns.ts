import fs from 'node:fs/promises'
import path from 'node:path'
import { createHook } from '@marnu/maker-shared/hook'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { isOrdinaryHook } from '../../foundation/ordinaryGitPrograms'
import { type GitBytes, GitExecError, type GitOptions, runGit } from './gitProcess'
import {
  isRepositorys,
  type ProgramUse,
  programsOf,
  readScopedSettings,
  type ScopedSetting,
  type Settings,
  withoutPrograms,
} from './programSettings'
import { QUIET_SETTINGS } from './quietSettings'

// A repository can name programs that git starts on the way: hooks, converters of files, watchers, ways to other
// repositories. An unpacked archive brings such settings along, and any folder with the right files in it is a repository.

/**
 * Whose programs git may start. "users": converters and the like that the user's own settings name. "nobody's": not even
 * those. "ordered": the user has told the app to do just this, so hooks run, too.
 */
export type ProgramsOf = 'users' | 'nobody' | 'ordered'

export interface NamedPrograms {
  /** Where git runs. */
  readonly folder: string
  readonly programs: readonly FolderProgram[]
  readonly mayAsk: boolean
}

/** Whether the programs that a repository itself names may run. Without an answer they may not. */
export const repositoryPrograms = createHook<(named: NamedPrograms) => Promise<boolean>>(async () => false)

/** Runs git in a folder. Its settings are read once, so keep it only for runs that follow each other. */
export class GitFolder {
  readonly path: string | undefined
  readonly #options: GitOptions
  #own: Promise<readonly ScopedSetting[]> | undefined
  #submodules: Promise<readonly ScopedSetting[]> | undefined

  /** The options hold for reading the settings. */
  constructor(folder: string | undefined, { signal, timeoutMs, extraEnv }: GitOptions = {}) {
    this.path = folder
    this.#options = {
      settings: QUIET_SETTINGS,
      ...(signal && { signal }),
      ...(timeoutMs !== undefined && { timeoutMs }),
      ...(extraEnv && { extraEnv }),
    }
  }

  /** What git's settings say here, in their order. */
  settings(): Promise<readonly ScopedSetting[]> {
    this.#own ??= this.#readSettings()
    return this.#own
  }

  /** What the settings say may have changed. */
  forget(): void {
    this.#own = undefined
    this.#submodules = undefined
  }

  async run(args: readonly string[], options: GitOptions, whose: ProgramsOf): Promise<GitBytes> {
    const run = (settings: Settings, env: GitOptions['extraEnv'] = {}) =>
      runGit.call(whose === 'ordered' ? args : withoutDiffPrograms(args), this.path, {
        ...options,
        settings,
        extraEnv: { ...options.extraEnv, ...env },
      })
    if (looksAtNoFile(args)) return run(QUIET_SETTINGS, FETCHES_NOTHING)
    try {
      const found = await this.#settingsFor(args)
      const uses = await this.#findForbidden(args, found, whose)
      const isLook = whose === 'nobody' || (whose === 'users' && !writesFiles(args))
      const { settings, env } = withoutPrograms(found, { uses, isIsolated: whose === 'nobody', isLook })
      const mayHook = runsHooks(args, whose) && (!uses.includes('hooks') || hasUsersHooks(found))
      return run([...settings, ...(mayHook ? WITHOUT_WATCHER : QUIET_SETTINGS)], env)
    } catch (error) {
      throw failureOf(args, error)
    }
  }

  /** For what git does without the repository's own programs. */
  async #findForbidden(args: readonly string[], found: readonly ScopedSetting[], whose: ProgramsOf) {
    if (whose === 'nobody') return USES
    const forbidden: ProgramUse[] = []
    for (const use of USES) {
      const isHooks = use === 'hooks'
      const programs = [...programsOf(found, use), ...(isHooks ? await this.#listHooks(args, found, whose) : [])]
      const isNeeded = isHooks || (use === 'transport') === goesOut(args)
      const mayAsk = isNeeded && (whose === 'ordered' || (use === 'content' && writesFiles(args)))
      const named = { folder: this.path ?? process.cwd(), programs, mayAsk }
      const isAllowed =
        !programs.length ||
        ((!isHooks || runsHooks(args, whose)) && (await repositoryPrograms.call(named).catch(() => false)))
      if (!isAllowed) forbidden.push(use)
    }
    return forbidden
  }

  async #readSettings(): Promise<readonly ScopedSetting[]> {
    try {
      const { stdout } = await runGit.call(['config', '--null', '--list', '--show-scope'], this.path, this.#options)
      const found = readScopedSettings(stdout.toString())
      // Git keeps silent about a repository that it refuses to open, and may open it a moment later.
      if (!found.some(isRepositorys)) this.forget()
      return found
    } catch (error) {
      this.forget()
      throw error
    }
  }

  /** Git goes on in submodules, whose settings are their own. */
  async #settingsFor(args: readonly string[]): Promise<readonly ScopedSetting[]> {
    const own = await this.settings()
    if (!goesIntoSubmodules(args)) return own
    this.#submodules ??= this.#readSubmodules(own)
    return [...own, ...(await this.#submodules)]
  }

  async #readSubmodules(own: readonly ScopedSetting[]): Promise<readonly ScopedSetting[]> {
    const { settings, env } = withoutPrograms(own, { uses: USES, isIsolated: true, isLook: true })
    const options = {
      ...this.#options,
      settings: [...settings, ...QUIET_SETTINGS],
      extraEnv: { ...this.#options.extraEnv, ...env },
    }
    const listed = await runGit.call(['ls-files', '--stage', '-z', '--', ':/'], this.path, options).catch((error) => {
      if (error instanceof GitExecError && /must be run in a work tree/.test(error.stderr)) return { stdout: '' }
      throw error
    })
    const found: ScopedSetting[] = []
    for (const name of submodulesIn(listed.stdout.toString())) {
      const place = path.resolve(this.path ?? '', name)
      // Git can go where no text leads.
      if (name.includes('\uFFFD')) throw new Error(`the name of a submodule can't be read: ${name}`)
      const isThere = await fs.lstat(path.join(place, '.git')).then(
        () => true,
        () => false,
      )
      if (isThere) found.push(...(await new GitFolder(place, this.#options).#settingsFor(['status'])))
    }
    return found
  }

  async #listHooks(args: readonly string[], found: readonly ScopedSetting[], whose: ProgramsOf) {
    // Where a setting names their folder, it is the user's or stands among the programs already.
    if (!runsHooks(args, whose) || found.some(({ name }) => name === 'core.hookspath')) return []
    const asked = await runGit.call(['rev-parse', '--git-path', 'hooks'], this.path, { ...this.#options, settings: [] })
    const folder = path.resolve(this.path ?? '', asked.stdout.toString().replace(/\r?\n$/, ''))
    const names = await fs.readdir(folder).catch(() => [])
    const hooks = await Promise.all(
      names.map(async (name): Promise<readonly FolderProgram[]> => {
        const stats = await fs.stat(path.join(folder, name)).catch(() => null)
        const canRun = stats?.isFile() && (process.platform === 'win32' || (stats.mode & 0o111) !== 0)
        if (!canRun || name.endsWith('.sample')) return []
        if (isOrdinaryHook(await readHook(path.join(folder, name)))) return []
        return [{ kind: 'hook', name, command: `.git/hooks/${name}`, source: `.git/hooks/${name}` }]
      }),
    )
    return hooks.flat()
  }
}

const MAX_HOOK_BYTES = 4000

async function readHook(file: string): Promise<string> {
  const { buffer, bytesRead } = await fs
    .open(file)
    .then(async (open) => open.read(Buffer.alloc(MAX_HOOK_BYTES)).finally(() => open.close()))
    .catch(() => ({ buffer: Buffer.alloc(0), bytesRead: 0 }))
  return buffer.toString('utf8', 0, bytesRead)
}

const USES: readonly ProgramUse[] = ['content', 'transport', 'hooks']

/** Watchers only save time, and every look would start them. */
const WITHOUT_WATCHER: Settings = [['core.fsmonitor', 'false']]

/** The user has one folder of hooks for all repositories. */
const hasUsersHooks = (found: readonly ScopedSetting[]) =>
  found.some((one) => one.name === 'core.hookspath' && !isRepositorys(one))

const failureOf = (args: readonly string[], error: unknown) => {
  if (!(error instanceof GitExecError)) return error
  const { exitCode, stderr, stdout, timedOut, cause } = error
  return new GitExecError({
    ...{ args, stderr, stdout, timedOut },
    ...(exitCode !== undefined && { exitCode }),
    ...(cause instanceof Error && { cause }),
  })
}

const submodulesIn = (listed: string): readonly string[] =>
  listed.includes('160000 ')
    ? listed.split('\0').flatMap((entry) => (entry.startsWith('160000 ') ? [entry.slice(entry.indexOf('\t') + 1)] : []))
    : []

/** Where the command stands behind options such as "-c name=value". */
function commandIndex(args: readonly string[]): number {
  let at = 0
  while (args[at]?.startsWith('-')) at += args[at] === '-c' || args[at] === '-C' ? 2 : 1
  return at
}

/** These look at no file, so their settings need not be read first. */
function looksAtNoFile(args: readonly string[]): boolean {
  const [command, ...rest] = args.slice(commandIndex(args))
  if (command !== 'worktree') return command === undefined || WITHOUT_FILES.has(command)
  const [step] = rest
  return rest.includes('--no-checkout') || (step === 'remove' ? rest.includes('--force') : step !== 'add')
}

const WITHOUT_FILES = new Set(
  'config init check-ignore check-attr symbolic-ref rev-parse for-each-ref show-ref update-ref merge-base mktree'.split(
    ' ',
  ),
)
/** A commit that is missing would be fetched, by a program that the repository can name. Clones have all commits. */
const FETCHES_NOTHING = { GIT_ALLOW_PROTOCOL: 'none' }

const INTO_SUBMODULES = new Set(['status', 'diff', 'diff-files', 'diff-index', 'add', 'commit', 'stash', 'merge'])

const goesIntoSubmodules = (args: readonly string[]) =>
  INTO_SUBMODULES.has(commandOf(args)) && !args.some((one) => /^--ignore-submodules(?:=all|=dirty)?$/.test(one))

const commandOf = (args: readonly string[]) => args[commandIndex(args)] ?? ''

const goesOut = (args: readonly string[]) => ['push', 'fetch', 'pull', 'clone'].includes(commandOf(args))

/** Without their converters the user's files would not be what he knows. */
const writesFiles = (args: readonly string[]) =>
  ['checkout', 'checkout-index', 'restore', 'merge', 'stash'].includes(commandOf(args))

const HOOKED = ['commit', 'push', 'merge', 'rebase', 'checkout', 'hook']
const runsHooks = (args: readonly string[], whose: ProgramsOf) =>
  whose === 'ordered' && HOOKED.includes(commandOf(args))

function withoutDiffPrograms(args: readonly string[]): readonly string[] {
  const at = commandIndex(args)
  if (!['diff', 'log', 'show'].includes(args[at] ?? '')) return args
  return [...args.slice(0, at + 1), '--no-ext-diff', '--no-textconv', ...args.slice(at + 1)]
}
