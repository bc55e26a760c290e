/*
 * Judges from the arguments alone what calls of node, perl, the Swift compiler, jq, sqlite, grep,
 * sed, find and fd do. The intent functions return an action, mostly with a target, or undefined
 * when the call can't be described or might do more than the action says; the boolean helpers
 * answer a single question for their callers. No state is shared, but the order of checks within a
 * function matters, because an early match settles the call before its words are taken for files.
 */
import { baseName } from '../paths'
import { hasOption, isVersionRequest, positionals } from './cliArguments'
import type { CommandIntent } from './commandIntents'

// An option or word counts as harmless only when it can't write, delete or run another program.

const NODE_VALUE_FLAGS = new Set(
  '-r --require --import --loader --experimental-loader -C --conditions --env-file --title --input-type'.split(' '),
)

export function nodeIntent(args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: 'Node.js' }
  // Must come before the positional words are read: in `node -p 1` the `1` is code, not the name
  // of a script.
  if (hasOption(args, '-e', '--eval', '-p', '--print')) return { action: 'runNodeScript' }
  const isCheck = args.includes('-c') || args.includes('--check')
  return scriptIntent(positionals(args, NODE_VALUE_FLAGS)[0], isCheck ? 'checkSyntax' : 'runScript')
}

export function perlIntent(args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: 'Perl' }
  const [script] = positionals(args, new Set(['-I', '-M', '-m']))
  if (args.includes('-c')) return scriptIntent(script, 'checkSyntax')
  // `-lne` matches because other switches may stand before the `e`, and ignoring case brings in
  // `-E`.
  if (args.some((one) => /^-\S*e/i.test(one))) return { action: 'runPerlScript' }
  return scriptIntent(script, 'runScript')
}

export function swiftCompilerIntent(args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: 'Swift' }
  // With several source files only the first one is named.
  const file = args.find((one) => /\.swift$/i.test(one))
  if (!file) return undefined
  // `-typecheck` wins over `-parse`, and a call with neither counts as a build.
  const action = args.includes('-typecheck') ? 'typecheck' : args.includes('-parse') ? 'checkSyntax' : 'build'
  return { action, target: baseName(file) }
}

/**
 * These take two words, a name and a value, as in `--arg n 1`, so they can't join the set of flags
 * with one value.
 */
const JQ_TWO_VALUE_FLAGS = ['--arg', '--argjson', '--slurpfile', '--rawfile']
const JQ_VALUE_FLAGS = new Set(['-f', '--from-file', '-L', '--indent'])

export function jqIntent(args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: 'jq' }
  if (args.includes('-h') || args.includes('--help')) return undefined
  // Behind such a flag the places of filter and input are no longer certain, so the action is
  // given without a target.
  if (args.some((one) => JQ_TWO_VALUE_FLAGS.includes(one))) return { action: 'parseJson' }
  const filterIsFile = args.includes('-f') || args.includes('--from-file')
  // In `jq .a data.json` the filter comes first and the input is at 1; in `jq -f prog.jq
  // data.json` the filter belongs to the flag and the input moves to 0.
  const input = positionals(args, JQ_VALUE_FLAGS)[filterIsFile ? 0 : 1]
  return { action: 'parseJson', ...(input && { target: baseName(input) }) }
}

const SQLITE_UNSAFE_OPTIONS = ['-init', '--init', '-cmd', '--cmd', '-A', '-append', '-deserialize', '-unsafe-testing']
const SQLITE_VALUE_FLAGS = new Set(['-separator', '-nullvalue', '-newline', '-vfs', '-maxsize', '-mmap', '-lookaside'])
const SQLITE_READ_ONLY_DOT_COMMANDS = new Set(
  '.tables .schema .indexes .indices .databases .dbinfo .headers .mode .show .width .stats .timer .help'.split(' '),
)
/**
 * Matches whole words anywhere in the SQL, even inside a string: `select 'drop'` is refused, but a
 * column named `updated_at` is not, since the underscore and letters continue the word.
 */
const SQLITE_MUTATING_SQL =
  /\b(insert|update|delete|replace|create|drop|alter|attach|detach|vacuum|reindex|analyze|pragma|begin|commit|rollback|savepoint|release|load_extension|writefile|edit)\b/i

export function sqliteIntent(args: readonly string[]): CommandIntent | undefined {
  // Checked ahead of `-readonly`, which doesn't excuse these: `-init`, for one, takes its commands
  // from a file whose text isn't seen here.
  if (hasOption(args, ...SQLITE_UNSAFE_OPTIONS)) return undefined
  const [database, ...rest] = positionals(args, SQLITE_VALUE_FLAGS)
  if (!database) return undefined
  // Read-only access has to be explicit, by the switch or by a URI such as `file:a.db?mode=ro`;
  // `mode=rw` doesn't pass.
  if (!args.includes('-readonly') && !/[?&]mode=ro(&|$)/i.test(database)) return undefined
  const dotCommands = rest.filter((one) => one.startsWith('.'))
  // Only the first word is compared, so `.schema users` is looked up as `.schema`. A single
  // unlisted dot command rejects the whole call.
  if (dotCommands.some((one) => !SQLITE_READ_ONLY_DOT_COMMANDS.has(one.split(/\s/, 1)[0] ?? ''))) return undefined
  if (SQLITE_MUTATING_SQL.test(rest.filter((one) => !one.startsWith('.')).join(' '))) return undefined
  return { action: 'queryDatabase', target: baseName(database.split('?', 1)[0] ?? '') }
}

const GREP_VALUE_FLAGS = new Set(
  `-A -B -C -m -g -t -T -d -D -j -M -r --after-context --before-context --context --max-count --glob --iglob --type
  --type-not --type-add --include --exclude --exclude-dir --max-depth --maxdepth --color --colors --sort --sortr
  --replace --threads --encoding --max-columns --max-filesize --ignore-file`.split(/\s+/),
)
// For grep itself "-r" is a switch, and ripgrep's "--replace" only changes what is printed.
const PLAIN_GREP_VALUE_FLAGS = new Set([...GREP_VALUE_FLAGS].filter((flag) => !['-r', '-T', '-M'].includes(flag)))

/** Ripgrep has other programs prepare files or name the computer, and "git grep" can open what it finds with one. */
export const searchStartsProgram = (args: readonly string[]): boolean =>
  args.some((one) => /^--(?:pre|hostname-bin)/.test(one))
/**
 * `--op` also catches shortened forms of the long option, which git accepts. In `-nO./x` the class
 * takes the `n` and then meets the capital `O`.
 */
export const gitSearchStartsProgram = (args: readonly string[]): boolean =>
  args.includes('grep') && args.some((one) => /^(?:--op|-[a-zA-NP-Z\d]*O)/.test(one))

export function grepIntent(args: readonly string[], program = 'grep'): CommandIntent | undefined {
  const flags = program === 'rg' ? GREP_VALUE_FLAGS : PLAIN_GREP_VALUE_FLAGS
  // The value of `-e` is kept out of the places, which is why the path moves to the front when a
  // pattern is given that way.
  const places = positionals(args, new Set([...flags, '-e', '--regexp']))
  if (searchStartsProgram(args)) return undefined
  if (args.includes('--files')) return { action: 'list', ...(places[0] && { target: places[0] }) }
  // Patterns kept in a file can't be shown. `-lf` is caught as a cluster, while `-ef` is left
  // alone, being `-e` with the pattern `f`.
  if (hasOption(args, '--file') || args.some((one) => one.startsWith('-f') || /^-(?!e)[a-zA-Z]*f/.test(one))) {
    return undefined
  }
  const given = explicitPattern(args)
  const pattern = given ?? places[0]
  // `grep foo src` has its path at 1; `grep -e foo src` has it at 0.
  const path = given === undefined ? places[1] : places[0]
  return pattern ? { action: 'search', target: pattern, ...(path && { path }) } : undefined
}

/**
 * Tries the separate form first, then `--regexp=foo`, then `-efoo`, from which the first two
 * characters are cut. With several patterns just one is returned.
 */
function explicitPattern(args: readonly string[]): string | undefined {
  const at = args.findIndex((one) => one === '-e' || one === '--regexp')
  if (at >= 0) return args[at + 1]
  const long = args.find((one) => one.startsWith('--regexp='))
  return long?.slice('--regexp='.length) ?? args.find((one) => /^-e./.test(one))?.slice(2)
}

const MAX_SED_SCRIPT = 200

/** Prints lines by number, range or pattern, and does nothing else. */
const SED_PRINT_ONLY_SCRIPT =
  // Short text: of at most MAX_SED_SCRIPT characters.
  /^\s*((\d+|\$|\/[^/]*\/)(\s*,\s*(\d+|\$|\/[^/]*\/|[+~]\d+))?)?\s*p(\s*;\s*((\d+|\$)(\s*,\s*(\d+|\$))?\s*)?[pq])*\s*;?\s*$/

export function sedTokensAreReadOnly(args: readonly string[]): boolean {
  // Without this switch sed prints each line anyway, so the script alone wouldn't tell what is
  // shown. A cluster such as `-ne` isn't recognised and yields false.
  if (!args.includes('-n')) return false
  // Testing the prefix covers an attached suffix such as `-i.bak`.
  if (args.some((one) => one.startsWith('-i') || one.startsWith('-f'))) return false
  if (hasOption(args, '--in-place', '--file')) return false
  const scripts = args.flatMap((one, i) => (one === '-e' || one === '--expression' ? [args[i + 1] ?? ''] : []))
  if (scripts.length > 1) return false
  // Without `-e` the first positional word is the script. If there is none, the empty text fails
  // the pattern, which requires a `p`.
  const script = scripts[0] ?? positionals(args)[0] ?? ''
  // The length is tested first, so the pattern never runs on a longer script. `1,20p` passes,
  // `1,20d` doesn't.
  return script.length <= MAX_SED_SCRIPT && SED_PRINT_ONLY_SCRIPT.test(script)
}

const FIND_DESTRUCTIVE_FLAGS = new Set('-delete -exec -execdir -ok -okdir -fprint -fprint0 -fprintf -fls'.split(' '))

export function findChangesFiles(args: readonly string[]): boolean {
  return args.some((one) => FIND_DESTRUCTIVE_FLAGS.has(one))
}

/**
 * Short clusters count when an `x` of either case follows other letters, as in `-Hx`. The long
 * names must end or meet `=`, so `--exec=rm` matches and `--execute` doesn't.
 */
export function hasFdExecFlag(argument: string): boolean {
  return /^-(?:[a-wyz]*x|-exec(?:-batch)?(?:=|$))/i.test(argument)
}

/**
 * `-` stands for standard input, which has no file name to show.
 */
function scriptIntent(script: string | undefined, action: string): CommandIntent | undefined {
  return script && script !== '-' ? { action, target: baseName(script) } : undefined
}
