import { textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import { type GitOptions, gitExecBytes, QUIET_SETTINGS } from '../git'

/** A savepoint was given up, since git could have run programs that the repository names. */
class SnapshotGitIsolationError extends Error {
  override readonly name = 'SnapshotGitIsolationError'
}

export interface IsolatedGit {
  readonly repoRoot: string
  /** False when the user doesn't want git to look at files that it doesn't know. */
  readonly showsUntracked: boolean
  /** Runs git and answers its output; names in it keep every byte (see `textOfBytes`). */
  run(args: readonly string[], options?: GitOptions): Promise<string>
}

/** Git for savepoints: no hook, filter or diff program of the repository runs, and no lock of the user's is taken. */
export async function isolateGit(repoRoot: string, options: GitOptions = {}): Promise<IsolatedGit> {
  if (!repoRoot) throw new SnapshotGitIsolationError('snapshot git isolation requires a repository path')
  let listed: string
  try {
    listed = await runWith(QUIET_SETTINGS, ['config', '--null', '--list'], repoRoot, options)
  } catch (cause) {
    const message = 'snapshot git isolation could not read repository config; aborting automatic snapshot'
    throw new SnapshotGitIsolationError(message, { cause })
  }
  const found = new Map(listed.split('\0').map((entry) => splitOnce(entry, '\n')))
  const drivers = [...found.keys()].flatMap((key) => {
    const value = neutralValue(key)
    return value === undefined ? [] : [[key, value] as const]
  })
  return {
    repoRoot,
    showsUntracked: !['no', 'false'].includes(found.get('status.showuntrackedfiles') ?? ''),
    run: (args, more = {}) => {
      const extraEnv = { ...options.extraEnv, ...more.extraEnv }
      return runWith([...QUIET_SETTINGS, ...drivers], args, repoRoot, { ...options, ...more, extraEnv })
    },
  }
}

/** One isolated run. */
export async function isolatedGitExec(
  args: readonly string[],
  repoRoot: string | undefined,
  options: GitOptions = {},
): Promise<string> {
  if (args[0] === 'config') return runWith(QUIET_SETTINGS, args, repoRoot, options)
  return (await isolateGit(repoRoot ?? '', options)).run(args)
}

async function runWith(
  settings: typeof QUIET_SETTINGS,
  args: readonly string[],
  cwd: string | undefined,
  options: GitOptions,
): Promise<string> {
  // Through the environment, since git cuts "-c" at the first "=", which the name of a filter may hold.
  const config = settings.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ])
  const extraEnv = {
    GIT_OPTIONAL_LOCKS: '0',
    ...options.extraEnv,
    ...Object.fromEntries(config),
    GIT_CONFIG_COUNT: String(settings.length),
  }
  const { stdout } = await gitExecBytes(withoutPrograms(args), cwd, { ...options, extraEnv })
  return textOfBytes(stdout)
}

function withoutPrograms([command = '', ...rest]: readonly string[]): readonly string[] {
  return ['diff', 'log', 'show'].includes(command)
    ? [command, '--no-ext-diff', '--no-textconv', ...rest]
    : [command, ...rest]
}

/** For a setting that names a program which git would run on the content of files. */
function neutralValue(key: string): string | undefined {
  if (/^filter\..*\.(?:clean|smudge|process)$/is.test(key)) return ''
  if (/^filter\..*\.required$/is.test(key)) return 'false'
  return /^diff\.(?:external|.*\.(?:command|textconv))$/is.test(key) ? '' : undefined
}

function splitOnce(text: string, separator: string): readonly [string, string] {
  const at = text.indexOf(separator)
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at + 1)]
}
