/*
 * Reads a shell command as text, without running it, and names what it does, or gives undefined as
 * soon as some part is not understood. A command of several parts is cut at its separators, each
 * part is judged as a single command, and the results are joined into one intent. A single command
 * is cut at its pipes: the first stage decides, and the later ones may only filter. The program's
 * name then picks the handler that looks at the arguments. Actions that an agent reports about its
 * command take a second way in and are checked with the same handlers.
 */
import { baseName } from '../paths'
import { hasOption, isVersionRequest, positionals } from './cliArguments'
import { githubCliIntent } from './githubIntents'
import { PACKAGE_MANAGERS, packageManagerIntent, toolBinaryIntent } from './packageManagerIntents'
import {
  findChangesFiles,
  gitSearchStartsProgram,
  grepIntent,
  hasFdExecFlag,
  jqIntent,
  nodeIntent,
  perlIntent,
  searchStartsProgram,
  sedTokensAreReadOnly,
  sqliteIntent,
  swiftCompilerIntent,
} from './programIntents'
import { splitTopLevel, tokenize } from './shellWords'

/** What a command does, when that is certain. */
export interface CommandIntent {
  /**
   * A plain string, so the compiler does not notice a misspelt one. The sets below compare by it:
   * an action that none of them names can't be joined with a different one.
   */
  readonly action: string
  /**
   * What the action is about, such as a file's name, the text searched for or a program. Two
   * intents with the same action and target count as the same when they are joined.
   */
  readonly target?: string
  /**
   * The path as the command wrote it, where target holds just the last part: "cat src/a.ts" gives
   * the target "a.ts" and the path "src/a.ts".
   */
  readonly path?: string
}

/** An action that the agent itself read out of its command. */
interface ParsedCommandAction {
  /**
   * Only "read", "listFiles" and "search" lead to an intent.
   */
  readonly type?: string
  readonly command?: string
  readonly path?: string
  /**
   * For a read, this is preferred to the last part of the path.
   */
  readonly name?: string
  readonly query?: string
}

/**
 * Counted in characters of the trimmed text. It limits only the composite reading; a single
 * command has no such limit.
 */
const MAX_COMPOSITE_LENGTH = 2000

/** What one command, or several that belong together, does; nothing when that is not certain. */
export function commandIntent(command: string): CommandIntent | undefined {
  // The composite reading gives nothing for "cd app && npm test", as one part is left after the
  // cd. The second reading drops that cd and judges "npm test". Text that was refused for other
  // reasons comes here too, which is why simpleCommandIntent checks for separators and
  // substitutions itself.
  return commandIntentFromCompositeCommand(command) ?? simpleCommandIntent(withoutLeadingCd(command.trim()))
}

/**
 * Besides forming a category of their own, these may stand beside changes: "git add . && git
 * status" is still a change of the repository.
 */
const REPOSITORY_READS = new Set(['gitStatus', 'gitDiff', 'gitLog', 'gitShow', 'gitBranch', 'ghPrRead', 'ghPrChecks'])
const REPOSITORY_CHANGES = new Set(['gitAdd', 'gitCommit', 'gitPush', 'gitPull', 'gitCheckout', 'gitStash'])
/**
 * The first category that covers all actions wins, so the order matters. Reading, listing and
 * searching are in the first two; with "inspect" in front, "cat a.txt && ls src" becomes
 * "inspect", and a git or pull request read is needed to reach "inspectRepository".
 */
const CATEGORIES: readonly (readonly [string, ReadonlySet<string>])[] = [
  ['inspect', new Set(['read', 'list', 'search', 'parseJson', 'showCurrentDirectory'])],
  ['inspectRepository', new Set([...REPOSITORY_READS, 'read', 'list', 'search'])],
  ['inspectEnvironment', new Set(['showVersion', 'showCurrentDirectory', 'findProgram', 'ghAuthStatus'])],
  ['verify', new Set(['test', 'lint', 'typecheck', 'build', 'checkFormatting', 'checkSyntax'])],
]

export function commandIntentFromCompositeCommand(command: unknown): CommandIntent | undefined {
  if (typeof command !== 'string') return undefined
  const text = command.trim()
  // Backticks, "$(" and "<<" bring in commands or text that the split below would not see as
  // parts. They are looked for in the raw text, so they also count inside quotes.
  if (!text || text.length > MAX_COMPOSITE_LENGTH || /`|\$\(|<</.test(text)) return undefined
  // Copied because the loop below takes segments off the front. A text that can't be split gives
  // an empty list and ends at the next check.
  const segments = [...(splitTopLevel(text, ['&&', '||', ';', '\n']) ?? [])]
  if (segments.length < 2) return undefined
  while (segments.length > 1 && /^cd(\s|$)/.test(segments[0] ?? '')) {
    // A cd with more than one argument or with shell signs could do more than change the
    // directory, so nothing is said about the whole.
    if (!isPlainCd(segments.shift() ?? '')) return undefined
  }
  if (segments.length < 2) return undefined
  const intents: CommandIntent[] = []
  for (const segment of segments) {
    if (isIgnorable(segment)) continue
    const intent = simpleCommandIntent(segment)
    // One part that is not understood makes the whole uncertain; the known parts are not reported
    // alone.
    if (!intent) return undefined
    intents.push(intent)
  }
  // If every part was ignorable, the list is empty and so is the answer.
  return combine(intents)
}

function combine(all: readonly CommandIntent[]): CommandIntent | undefined {
  // A pwd beside other commands adds nothing to what they tell. If there are only such commands,
  // the next line keeps the first of them.
  const telling = all.length > 1 ? all.filter(({ action }) => action !== 'showCurrentDirectory') : all
  const intents = telling.length ? telling : all.slice(0, 1)
  const [first] = intents
  if (!first || intents.length === 1) return first
  // True if each action is in at least one of the sets; they need not all be in the same one.
  const every = (...sets: readonly ReadonlySet<string>[]) =>
    intents.every(({ action }) => sets.some((set) => set.has(action)))
  const changesRepository = intents.some(({ action }) => REPOSITORY_CHANGES.has(action))
  // Asked before the categories because none of them contains a change. "git add . && git commit"
  // ends here, while a change next to a test run fits neither and gives undefined.
  if (changesRepository && every(REPOSITORY_CHANGES, REPOSITORY_READS)) return { action: 'modifyRepository' }
  const category = CATEGORIES.find(([, actions]) => every(actions))
  if (!category) return undefined
  if (intents.every(({ action, target }) => action === first.action && target === first.target)) return first
  // Searches for different things stay a search, but without a target, since no single one would
  // be right.
  return { action: intents.every(({ action }) => action === 'search') ? 'search' : category[0] }
}

/** What one command does. A pipe into a program that only shortens its input changes nothing. */
function simpleCommandIntent(command: string): CommandIntent | undefined {
  // Here "&" separates too, so a command sent to the background with another behind it is not
  // taken for one.
  const isOne = splitTopLevel(command, ['&&', '||', ';', '\n', '&'])?.length === 1
  if (!isOne || /`|\$\(|<\(/.test(command)) return undefined
  const stages = splitTopLevel(command, ['|'])
  const [first, ...filters] = stages ?? []
  // "cat a.txt | head -5" is the reading of a.txt. With a later stage that is not a known filter,
  // the first stage no longer tells the whole effect.
  if (!first || !filters.every(isOutputFilter)) return undefined
  const words = commandWords(first)
  const [program, ...args] = words ?? []
  // With baseName, "/usr/bin/git" is handled like "git".
  return program === undefined ? undefined : programIntent(baseName(program), args)
}

function programIntent(program: string, args: readonly string[]): CommandIntent | undefined {
  if (PACKAGE_MANAGERS.has(program)) return packageManagerIntent(program, args)
  switch (program) {
    case 'node':
      return nodeIntent(args)
    case 'perl':
      return perlIntent(args)
    case 'swiftc':
      return swiftCompilerIntent(args)
    case 'jq':
      return jqIntent(args)
    case 'sqlite3':
      return sqliteIntent(args)
    case 'gh':
      return githubCliIntent(args)
    case 'git':
      return gitIntent(args)
    case 'rg':
    case 'grep':
    case 'egrep':
    case 'fgrep':
    case 'ag':
      return grepIntent(args, program)
    case 'sed':
      // The script stands before the file, hence the last positional: "sed -n 1,5p a.txt" leaves
      // "1,5p" and "a.txt".
      return sedTokensAreReadOnly(args)
        ? fileIntent(positionals(args, new Set(['-e', '--expression'])).at(-1))
        : undefined
    case 'cat':
    case 'bat':
    case 'less':
    case 'nl':
    case 'wc':
      return fileIntent(positionals(args)[0])
    case 'head':
    case 'tail':
      // These options take a value. Without the set, "head -n 20 a.txt" would give 20 as the file.
      return fileIntent(positionals(args, new Set(['-n', '-c', '--lines', '--bytes']))[0])
    case 'ls':
    case 'tree':
    case 'du':
      return program === 'tree' && treeWrites(args)
        ? undefined
        : listIntent(positionals(args, new Set(['-L', '-I']))[0])
    case 'find':
      // The starting directory of find comes before its tests: "find src -name x" lists src, "find
      // -name x" has no target.
      return findChangesFiles(args) ? undefined : listIntent(args[0]?.startsWith('-') ? undefined : args[0])
    case 'fd':
      // The first positional of fd is the pattern and the second the directory, as in "fd foo
      // src".
      return args.some(hasFdExecFlag) ? undefined : listIntent(positionals(args)[1])
    case 'pwd':
      return { action: 'showCurrentDirectory' }
    case 'which':
      return { action: 'findProgram', ...(args[0] && { target: args[0] }) }
    case 'npx':
    case 'bunx':
      // The tool is the first word without a dash, and what follows is its own: "npx --yes eslint
      // src" hands on "eslint" with "src".
      return toolBinaryIntent(positionals(args)[0] ?? '', args.slice(args.findIndex((one) => !one.startsWith('-')) + 1))
    case 'python':
    case 'python3':
      return pythonIntent(args)
    case 'cargo':
    case 'go':
      return buildToolIntent(args)
    default:
      return isVersionRequest(args) ? { action: 'showVersion', target: program } : toolBinaryIntent(program, args)
  }
}

function gitIntent(args: readonly string[]): CommandIntent | undefined {
  const [command = '', ...rest] = positionals(args, new Set(['-C', '-c', '--git-dir', '--work-tree']))
  const actions: Readonly<Record<string, string>> = {
    status: 'gitStatus',
    diff: 'gitDiff',
    log: 'gitLog',
    show: 'gitShow',
    blame: 'gitLog',
    add: 'gitAdd',
    commit: 'gitCommit',
    push: 'gitPush',
    pull: 'gitPull',
    fetch: 'gitPull',
    checkout: 'gitCheckout',
    switch: 'gitCheckout',
    stash: 'gitStash',
  }
  // Comes before the grep branch, so that a search which starts a program is not reported as a
  // mere search.
  if (gitSearchStartsProgram(args)) return undefined
  if (command === 'grep') return rest[0] ? { action: 'search', target: rest[0] } : undefined
  if (command === 'ls-files') return listIntent(rest[0])
  // With a name behind it, git branch would create a branch, so only the bare listing counts.
  if (command === 'branch' && !rest.length && !hasOption(args, '-d', '-D', '-m')) return { action: 'gitBranch' }
  // An external program or file may take the output.
  if (hasOption(args, '--output', '--ext-diff')) return undefined
  // hasOwn keeps inherited names such as "constructor" from passing as commands.
  return Object.hasOwn(actions, command) ? { action: actions[command] ?? '' } : undefined
}

function pythonIntent(args: readonly string[]): CommandIntent | undefined {
  if (isVersionRequest(args)) return { action: 'showVersion', target: 'Python' }
  const module = args.indexOf('-m')
  if (module >= 0) return toolBinaryIntent(args[module + 1] ?? '', args.slice(module + 2))
  if (args.includes('-c')) return { action: 'runPythonScript' }
  const [script] = positionals(args, new Set(['-W', '-X']))
  // A lone "-" means that the script comes from standard input, so there is no file to name.
  return script && script !== '-' ? { action: 'runScript', target: baseName(script) } : undefined
}

function buildToolIntent(args: readonly string[]): CommandIntent | undefined {
  const [command = ''] = positionals(args)
  const actions: Readonly<Record<string, string>> = {
    test: 'test',
    build: 'build',
    check: 'typecheck',
    clippy: 'lint',
    vet: 'lint',
  }
  // With --fix the linter rewrites sources, which is more than a check.
  return Object.hasOwn(actions, command) && !hasOption(args, '--fix') ? { action: actions[command] ?? '' } : undefined
}

function fileIntent(path: string | undefined): CommandIntent | undefined {
  // No path, or "-" for standard input, means that no file can be named.
  return path && path !== '-' ? { action: 'read', target: baseName(path), path } : undefined
}

function listIntent(target: string | undefined): CommandIntent {
  // The key is left out when there is no target: "ls" gives just the action.
  return { action: 'list', ...(target && { target }) }
}

/** The words of a command without redirections that change nothing; nothing when it writes to a file. */
function commandWords(command: string): readonly string[] | undefined {
  // Takes out "2>&1" and output sent to /dev/null before the check for shell signs, which would
  // refuse them. The lookahead keeps a path that merely begins with /dev/null from matching.
  const tokens = tokenize(command.replace(/(?<!\s)\s*(2>&1|[12&]?>\s*\/dev\/null)(?=\s|$)/g, ''))
  if (!tokens || tokens.some((token) => token.unquotedMeta)) return undefined
  const words = tokens.map(({ text }) => text)
  // Skips variables set for this one command: in "CI=1 npm test" the program is npm. If there is
  // nothing but assignments, there is no program and no answer.
  const start = words.findIndex((word) => !/^[A-Za-z_]\w*=/.test(word))
  return start < 0 ? undefined : words.slice(start)
}

function isOutputFilter(stage: string): boolean {
  const [program = '', ...args] = commandWords(stage) ?? []
  if (program === 'sed') return sedTokensAreReadOnly(args)
  // With -o or --output, sort writes a file instead of passing its lines on.
  if (program === 'sort') return !args.some((one) => one.startsWith('-o') || one.startsWith('--output'))
  return ['head', 'tail', 'wc', 'cat', 'grep', 'rg', 'uniq', 'cut', 'nl', 'tr', 'column', 'jq'].includes(program)
}

function isIgnorable(segment: string): boolean {
  // An echo into a file has no words here, so it is not ignored and makes the whole command
  // uncertain.
  const [program = ''] = commandWords(segment) ?? []
  return ['echo', 'printf', 'true', ':', 'set', 'export', 'sleep'].includes(program)
}

function isPlainCd(segment: string): boolean {
  const words = tokenize(segment)
  return words !== undefined && words.length <= 2 && !words.some((word) => word.unquotedMeta)
}

/** A change of directory before the only command says nothing about what that does. */
function withoutLeadingCd(command: string): string {
  const segments = splitTopLevel(command, ['&&', ';', '\n']) ?? []
  const rest = segments.findIndex((segment) => !/^cd(\s|$)/.test(segment) || !isPlainCd(segment))
  // Strips only if at least one cd was found and exactly one command follows. Otherwise the text
  // stays whole, and its separators make simpleCommandIntent refuse it.
  return rest > 0 && rest === segments.length - 1 ? (segments[rest] ?? command) : command
}

/**
 * Catches -o, which names an output file, also within joined options such as "-ao". Longer options
 * with an o in them match as well, and then no intent is given.
 */
const treeWrites = (args: readonly string[]) => args.some((one) => /^-.*[oR]/.test(one))

/** Whether a command that says it only searches could do more. */
function searchCommandHasSideEffects(command: string): boolean {
  if (!command.trim()) return false
  // A text that can't be split into words leaves the program empty, which counts as a possible
  // side effect.
  const [program = '', ...args] = tokenize(command)?.map(({ text }) => text) ?? []
  switch (baseName(program)) {
    case '':
      return true
    case 'find':
      return findChangesFiles(args)
    case 'fd':
      return args.some(hasFdExecFlag)
    case 'rg':
    case 'grep':
    case 'egrep':
    case 'fgrep':
    case 'ag':
      return searchStartsProgram(args)
    case 'git':
      return gitSearchStartsProgram(args)
    case 'tree':
      return treeWrites(args)
    default:
      return false
  }
}

function structuredActionsMatchSafeComposite(command: string, intents: readonly CommandIntent[]): boolean {
  if (!intents.length || command.includes('||')) return false
  if (!intents.every(({ action }) => ['read', 'list', 'search'].includes(action))) return false
  const action = commandIntentFromCompositeCommand(command)?.action ?? ''
  return ['inspect', 'read', 'list', 'search'].includes(action)
}

/** The intents of the actions that an agent read out of its command, unless the command may do more than they say. */
export function readParsedCommandActions(actions: unknown, rawCommand?: string): readonly CommandIntent[] {
  if (!Array.isArray(actions)) return []
  // An action that is not understood drops out by itself; the others keep their order.
  const intents = actions.flatMap((action) => parsedActionIntent(action) ?? [])
  if (rawCommand === undefined || commandIntent(rawCommand)) return intents
  return structuredActionsMatchSafeComposite(rawCommand, intents) ? intents : []
}

function parsedActionIntent(value: unknown): CommandIntent | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { type, command = '', path, name, query } = value as ParsedCommandAction
  if (type === 'read') {
    const target = name || (path && baseName(path))
    // A read that comes with its command has to be recognised as a read from that command too; the
    // agent's word alone is enough only if there is none.
    const isRead = !command || simpleCommandIntent(command)?.action === 'read'
    return isRead && target ? { action: 'read', target, ...(path && { path }) } : undefined
  }
  if ((type !== 'listFiles' && type !== 'search') || searchCommandHasSideEffects(command)) return undefined
  if (type === 'listFiles') return listIntent(path)
  if (query) return { action: 'search', target: query, ...(path && { path }) }
  // Without a query, the place searched is the best target there is; without either, nothing is
  // said.
  return path ? { action: 'search', target: path } : undefined
}
