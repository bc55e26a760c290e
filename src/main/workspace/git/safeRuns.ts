import fs from 'node:fs/promises'
import path from 'node:path'
import { createHook } from '@marnu/maker-shared/hook'
import type { FolderProgram } from '@marnu/maker-shared/interactions'
import { findGitHooks, type GitHook, hookProgram, SHARED_HOOK } from '../../foundation/gitHooks'
import { type ProgramUse, programUseOf } from '../../foundation/gitProgramSettings'
import { type GitBytes, GitExecError, type GitOptions, runGit } from './gitProcess'
import { hookReader } from './hookReader'
import {
  isRepositorys,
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
 * Whose programs git may start. "users": converters and the like that the user's own settings name. "nobody": not even
 * those. "ordered": the user has told the app to do just this, so hooks run, too, and he can be asked. "allowed": the same
 * where nobody may be there; what he has not allowed before is left out.
 */
export type ProgramsOf = 'users' | 'nobody' | 'ordered' | 'allowed'

export interface NamedPrograms {
  /** Where git runs. */
  readonly folder: string
  /** What this run would start. */
  readonly programs: readonly FolderProgram[]
  /** The user has just ordered this run. He is shown these, so that one answer holds for what comes next, too. */
  readonly askedAbout?: readonly FolderProgram[]
}

/** Whether the programs that a repository itself names may run. Nothing when the user has not answered. */
export const repositoryPrograms = createHook<(named: NamedPrograms) => Promise<boolean | undefined>>(
  async () => undefined,
)

/** Runs git in a folder. Its settings are read once, so keep it only for runs that follow each other. */
export class GitFolder {
  readonly path: string | undefined
  readonly #options: GitOptions
  #own: Promise<readonly ScopedSetting[]> | undefined
  #inner: Promise<readonly GitFolder[]> | undefined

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
    this.#inner = undefined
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
      const mayLackFilters = whose === 'users' ? !writesFiles(args) : whose !== 'ordered'
      const { settings, env } = withoutPrograms(found, { uses, isIsolated: whose === 'nobody', mayLackFilters })
      const mayHook = runsHooks(args, whose) && (!uses.includes('hooks') || hasUsersHooks(found))
      return await run([...settings, ...(mayHook ? WITHOUT_WATCHER : QUIET_SETTINGS)], env)
    } catch (error) {
      throw failureOf(args, error)
    }
  }

  /** For what git does without the repository's own programs. */
  async #findForbidden(args: readonly string[], settings: readonly ScopedSetting[], whose: ProgramsOf) {
    if (whose === 'nobody') return USES
    const hooks = runsHooks(args, whose) ? await this.#findHooks(args) : []
    const names = hooksOf(args)
    const started = hooks.filter(({ name }) => !names || names.includes(name)).map(toProgram)
    const found = USES.map((use) => ({
      use,
      programs: [...programsOf(settings, (key) => programUseOf(key) === use), ...(use === 'hooks' ? started : [])],
      isNeeded: use === 'hooks' ? runsHooks(args, whose) : (use === 'transport') === goesOut(args),
    }))
    const forbidden: ProgramUse[] = []
    for (const { use, programs, isNeeded } of found) {
      if (!programs.length) continue
      if (use === 'hooks' && !isNeeded) {
        forbidden.push(use)
        continue
      }
      const mayAsk = isNeeded && whose === 'ordered'
      const askedAbout = mayAsk && [...(await this.#findHooks(args)).map(toProgram), ...programsOf(settings)]
      const named = { folder: this.path ?? process.cwd(), programs, ...(askedAbout && { askedAbout }) }
      const isAllowed = await repositoryPrograms.call(named).catch(() => undefined)
      // Without them it would not be what the user has ordered.
      if (isAllowed === undefined && mayAsk) {
        const needed = found.flatMap((one) => (one.isNeeded ? one.programs : []))
        throw new GitExecError({ args, stderr: unanswered(args, needed) })
      }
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
    const inner = goesIntoSubmodules(args) ? await this.#findInner() : []
    return [own, ...(await Promise.all(inner.map((folder) => folder.settings())))].flat()
  }

  #findInner(): Promise<readonly GitFolder[]> {
    this.#inner ??= this.#readInner()
    return this.#inner
  }

  /** The submodules that are there, and those in them. */
  async #readInner(): Promise<readonly GitFolder[]> {
    const { settings, env } = withoutPrograms(await this.settings(), {
      uses: USES,
      isIsolated: true,
      mayLackFilters: true,
    })
    const options = {
      ...this.#options,
      settings: [...settings, ...QUIET_SETTINGS],
      extraEnv: { ...this.#options.extraEnv, ...env },
    }
    const listed = await runGit.call(['ls-files', '--stage', '-z', '--', ':/'], this.path, options).catch((error) => {
      if (error instanceof GitExecError && /must be run in a work tree/.test(error.stderr)) return { stdout: '' }
      throw error
    })
    const found: GitFolder[] = []
    for (const name of submodulesIn(listed.stdout.toString())) {
      const place = path.resolve(this.path ?? '', name)
      // Git can go where no text leads.
      if (name.includes('\uFFFD')) throw new Error(`the name of a submodule can't be read: ${name}`)
      const isThere = await fs.lstat(path.join(place, '.git')).then(
        () => true,
        () => false,
      )
      if (!isThere) continue
      const inner = new GitFolder(place, this.#options)
      found.push(inner, ...(await inner.#findInner()))
    }
    return found
  }

  /** A push can go on in submodules, with their hooks. */
  async #findHooks(args: readonly string[]): Promise<readonly GitHook[]> {
    const inner = commandOf(args) === 'push' ? await this.#findInner() : []
    return (await Promise.all([this, ...inner].map((folder) => folder.#readHooks()))).flat()
  }

  async #readHooks(): Promise<readonly GitHook[]> {
    const chosen = (await this.settings()).findLast(({ name }) => name === 'core.hookspath')
    // The user has one folder of hooks for all repositories.
    if (chosen && !isRepositorys(chosen)) return []
    const ask = ['rev-parse', '--path-format=absolute', '--git-path', 'hooks']
    const asked = await runGit.call(ask, this.path, { ...this.#options, settings: WITHOUT_WATCHER })
    return findGitHooks(hookReader, asked.stdout.toString().replace(/\r?\n$/, ''))
  }
}

const toProgram = (hook: GitHook) => hookProgram(hook, path.basename(hook.file))

/** In the place of git's own words. */
function unanswered(args: readonly string[], programs: readonly FolderProgram[]): string {
  const names = [...new Set(programs.map(({ name }) => name.replace(/^git /, '')))].join(', ')
  return `git ${commandOf(args)} was stopped: this repository wants to run programs of its own (${names}), and you have not said whether they may. Try again and answer the question.`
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

const INTO_SUBMODULES = new Set('status diff diff-files diff-index add commit stash merge push fetch pull'.split(' '))

const goesIntoSubmodules = (args: readonly string[]) =>
  INTO_SUBMODULES.has(commandOf(args)) && !args.some((one) => /^--ignore-submodules(?:=all|=dirty)?$/.test(one))

const commandOf = (args: readonly string[]) => args[commandIndex(args)] ?? ''

const goesOut = (args: readonly string[]) => ['push', 'fetch', 'pull', 'clone'].includes(commandOf(args))

/** Without their converters the user's files would not be what he knows. */
const writesFiles = (args: readonly string[]) =>
  ['checkout', 'checkout-index', 'restore', 'merge', 'stash'].includes(commandOf(args))

const OF_MESSAGES = ['prepare-commit-msg', 'commit-msg']
const OF_REFS = ['reference-transaction', 'post-index-change', 'pre-auto-gc', SHARED_HOOK]
/** The hooks that a command runs; undefined: it may run any. */
const HOOKS: ReadonlyMap<string, readonly string[] | undefined> = new Map([
  ['commit', ['pre-commit', ...OF_MESSAGES, 'post-commit', 'post-rewrite', ...OF_REFS]],
  ['push', ['pre-push', ...OF_REFS]],
  ['merge', ['pre-merge-commit', ...OF_MESSAGES, 'post-merge', ...OF_REFS]],
  ['checkout', ['post-checkout', ...OF_REFS]],
  ['rebase', undefined],
  ['hook', undefined],
])

function hooksOf(args: readonly string[]): readonly string[] | undefined {
  const at = commandIndex(args)
  if (args[at] !== 'hook') return HOOKS.get(args[at] ?? '')
  return [...args.slice(at + 1).filter((one) => !one.startsWith('-')), SHARED_HOOK]
}

function runsHooks(args: readonly string[], whose: ProgramsOf): boolean {
  if (whose !== 'ordered' && whose !== 'allowed') return false
  const isWithout = args.slice(0, commandIndex(args)).some((one) => /^core\.hookspath=/i.test(one))
  return !isWithout && HOOKS.has(commandOf(args))
}

function withoutDiffPrograms(args: readonly string[]): readonly string[] {
  const at = commandIndex(args)
  if (!['diff', 'log', 'show'].includes(args[at] ?? '')) return args
  return [...args.slice(0, at + 1), '--no-ext-diff', '--no-textconv', ...args.slice(at + 1)]
}
