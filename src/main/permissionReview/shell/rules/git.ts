import { isSensitiveCredentialPath, selectorOnlyMatchesSourceFiles } from '../credentials/paths'
import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import type { ShellWord } from '../reading/types'
import { type Scene, type ShellVerdict, worst } from '../types'
import { isKnownRepository } from './gitFolders'

const TAKES_VALUE = /^--(?:git-dir|work-tree|namespace|exec-path|config-env|super-prefix|attr-source|list-cmds)$/
const HARMLESS_OPTION = /^(?:-P|--no-pager|--no-optional-locks|--literal-pathspecs)$/
/** These only change how the output looks. */
const HARMLESS_SETTING = /^(?:color\.\w+|core\.quotepath|log\.\w+)=\w*$|^core\.pager=(?:cat)?$/i

export interface GitInvocation {
  readonly subcommand: string
  readonly given: readonly ShellWord[]
  /** The folders into which git goes first, one from the other. */
  readonly folders: readonly ShellWord[]
  /** False when options before the subcommand change what git does, or where its repository lies. */
  readonly isPlain: boolean
}

/** The subcommand of a call of git; nothing when there is none. */
export function parseGitInvocation(words: readonly ShellWord[]): GitInvocation | undefined {
  const folders: ShellWord[] = []
  let isPlain = true
  let at = 1
  for (; words[at]?.text.startsWith('-'); at++) {
    const text = words[at]?.text ?? ''
    const value = words[at + 1]
    if (text === '-C' && value) folders.push(value)
    else if (text === '-c') isPlain &&= HARMLESS_SETTING.test(value?.text ?? '')
    else isPlain &&= HARMLESS_OPTION.test(text)
    if (text === '-C' || text === '-c' || TAKES_VALUE.test(text)) at++
  }
  const subcommand = words[at]
  if (!subcommand) return undefined
  if (subcommand.unknown || subcommand.isPattern) isPlain = false
  return { subcommand: subcommand.text, given: words.slice(at + 1), folders, isPlain }
}

const SUMMARIES =
  '--stat[=] --shortstat --numstat --name-only --name-status --summary --dirstat[=] --compact-summary --raw --check --quiet --exit-code'
const DIFFS = `pubwzRMCDa0123456789 USGO: --patch --no-patch --unified= --cached --staged --merge-base --diff-filter= --no-color --color[=] --word-diff[=] --find-renames[=] --find-copies[=] --ignore-all-space --ignore-space-change --ignore-blank-lines --minimal --histogram --patience --relative[=] --no-ext-diff --no-renames --function-context ${SUMMARIES}`
const COMMITS = `n: --oneline --graph --all --decorate[=] --no-decorate --abbrev-commit --abbrev[=] --format= --pretty[=] --date= --since= --until= --after= --before= --author= --committer= --grep= --follow --reverse --merges --no-merges --first-parent --max-count= --skip= --branches[=] --tags[=] --remotes[=] --left-right --cherry-pick --topo-order --date-order --no-walk --count ${DIFFS}`
const REFS =
  '--list --sort= --format= --contains= --no-contains= --merged[=] --no-merged[=] --points-at= --no-color --color[=] --column[=] --no-column'

/** Subcommands that change nothing, with their options that don't either. */
const READ_ONLY: ReadonlyMap<string, OptionTable> = new Map(
  Object.entries({
    status:
      'sbzu? --short --branch --porcelain[=] --long --untracked-files[=] --ignored[=] --show-stash --ahead-behind --no-renames',
    diff: DIFFS,
    log: COMMITS,
    show: `s ${COMMITS}`,
    'rev-list': COMMITS,
    shortlog: 'nse --summary --numbered --email --since= --until= --all --no-merges',
    blame: 'fnwelpst L: MC? --date= --porcelain --line-porcelain --show-email --show-name --root',
    'rev-parse':
      'q --show-toplevel --abbrev-ref[=] --short[=] --verify --quiet --is-inside-work-tree --is-bare-repository --git-dir --git-common-dir --show-prefix --show-cdup --symbolic-full-name --absolute-git-dir --all --branches',
    'ls-files':
      'comdskutvz x: --cached --others --modified --deleted --ignored --stage --unmerged --exclude-standard --error-unmatch --exclude= --full-name --directory --eol',
    'ls-tree': 'rdtlz --name-only --name-status --long --full-tree --full-name',
    'merge-base': 'a --all --is-ancestor --fork-point --octopus',
    describe: '--tags --all --always --long --abbrev= --dirty[=] --match= --exact-match --contains',
    'for-each-ref': `--count= ${REFS}`,
    'show-ref': 'dsq --heads --branches --tags --verify --head --hash[=]',
    'name-rev': '--name-only --tags --all --always',
    'count-objects': 'vH --verbose --human-readable',
    'check-ignore': 'vqn --verbose --quiet --non-matching --no-index',
    branch: `avrqi --all --remotes --verbose --show-current ${REFS}`,
    tag: `li n? ${REFS}`,
    'cat-file': 'pets --batch-check[=]',
    grep: 'nHhilLcwvEFGPoqI0123456789 ABCem: --count --ignore-case --line-number --files-with-matches --name-only --files-without-match --heading --break --word-regexp --cached --show-function --quiet --and --or --not --extended-regexp --fixed-strings --perl-regexp',
  }).map(([name, notation]) => [name, optionTable(notation)]),
)

/** Judges a call of git that only reads; nothing for all others. */
export function judgeGitRead(words: readonly ShellWord[], scene: Scene): ShellVerdict | undefined {
  const invocation = parseGitInvocation(words)
  if (!invocation) return undefined
  const { subcommand, given, folders, isPlain } = invocation
  if (gitPrintsConfig(subcommand, given)) return 'ask'
  if (!isPlain || given.some(mayBecomeOption)) return undefined
  if (isNamedRead(subcommand, given)) return isKnownRepository(scene, folders) ? 'auto-approve' : 'review'
  const table = READ_ONLY.get(subcommand)
  const end = given.findIndex((word) => word.text === '--')
  const read = table && readArguments(table, end < 0 ? given : given.slice(0, end))
  if (!read) return undefined
  const names = read.options.map((option) => option.name)
  // A name alone would create a branch or tag.
  const onlyLists = names.some((name) => /^(?:-l|--list|--(?:no-)?(?:contains|merged)|--points-at)$/.test(name))
  if (/^(?:branch|tag)$/.test(subcommand) && read.operands.length && !onlyLists) return undefined
  const known = isKnownRepository(scene, folders) ? 'auto-approve' : 'review'
  return showsContents(subcommand, names) ? worst(known, judgeContents(pathsOf(subcommand, given))) : known
}

/** A file of any name may be among what git shows, unless each one is named. */
function judgeContents(paths: readonly ShellWord[]): ShellVerdict {
  if (paths.some(({ text }) => isSensitiveCredentialPath(text))) return 'ask'
  const isKnown = ({ text }: ShellWord) =>
    /[*?[]/.test(text) ? selectorOnlyMatchesSourceFiles(text) : /[^/]\.[a-z]\w*$/i.test(text)
  return paths.length && paths.every(isKnown) ? 'auto-approve' : 'review'
}

/** Reads that are told from changes by their second word. */
const NAMED_READS =
  /^(?:remote|(?:stash|worktree) list(?: --porcelain)?|reflog(?: show)?(?: -\d+)?|submodule status|version|config (?:--get )?(?:user\.(?:name|email)|init\.defaultbranch|core\.\w+))$/i

const isNamedRead = (subcommand: string, given: readonly ShellWord[]) =>
  NAMED_READS.test([subcommand, ...given.map((word) => word.text)].join(' '))

/** The files that the arguments name, be it in a commit or the working tree; what may as well be a commit isn't one. */
function pathsOf(subcommand: string, given: readonly ShellWord[]): readonly ShellWord[] {
  const end = given.findIndex((word) => word.text === '--')
  const before = end < 0 ? given : given.slice(0, end)
  const operands = before.filter(({ text }) => !text.startsWith('-')).slice(subcommand === 'grep' ? 1 : 0)
  const named = operands.flatMap((word) => {
    const [, revision, path] = /^([^:]*):(?:\d:)?(.+)$/.exec(word.text) ?? []
    if (path !== undefined && !/^[(!^/]/.test(path)) return [{ ...word, text: path }]
    return revision === undefined && /[^/]\.[a-z]\w*$|(?:^|\/)\.env/i.test(word.text) ? [word] : []
  })
  const isExclusion = ({ text }: ShellWord) => /^:(?:[!^]|\((?:[^)]*,)?exclude)/.test(text)
  const after = end < 0 ? [] : given.slice(end + 1).filter((word) => !isExclusion(word))
  return [...named, ...after.map((word) => ({ ...word, text: word.text.replace(/^:(?:\([^)]*\)|\/)/, '') }))]
}

/** Whether it shows what stands in files. */
function showsContents(subcommand: string, options: readonly string[]): boolean {
  const has = (names: RegExp) => options.some((name) => names.test(name))
  const asksForPatch = has(/^(?:-[pu]|--patch|-U|--unified|--word-diff|--function-context)$/)
  const isSummary = has(
    /^--(?:stat|shortstat|numstat|name-only|name-status|summary|dirstat|compact-summary|raw|check|quiet)$/,
  )
  if (subcommand === 'log' || subcommand === 'rev-list') return asksForPatch
  if (subcommand === 'diff') return asksForPatch || !isSummary
  if (subcommand === 'show') return asksForPatch || !(isSummary || has(/^(?:-s|--no-patch)$/))
  if (subcommand === 'cat-file') return has(/^-p$/) || !has(/^(?:-[ets]|--batch-check)$/)
  if (subcommand === 'grep') return !has(/^(?:-[lLcq]|--count|--name-only|--files-with(?:out)?-match(?:es)?|--quiet)$/)
  return subcommand === 'blame'
}

const HARMLESS_KEY = /^(?:user\.(?:name|email)|init\.defaultbranch|core\.\w+)$/i
const GIT_CONFIG_READS = /^(?:-l|--list|--get(?:-.*)?|get|list)$/
const GIT_CONFIG_WRITES =
  /^(?:--(?:add|unset|unset-all|replace-all|rename-section|remove-section|edit)|-e|set|unset|edit|rename-section|remove-section)$/

/** Whether it shows settings, addresses or passwords; addresses hold passwords at times. */
export function gitPrintsConfig(subcommand: string, given: readonly ShellWord[]): boolean {
  const texts = given.map((word) => word.text)
  const operands = texts.filter((text) => !text.startsWith('-'))
  if (subcommand === 'var' || /^credential(?:-|$)/.test(subcommand)) return true
  if (subcommand === 'remote') {
    return operands[0] ? /^(?:get-url|show)$/.test(operands[0]) : texts.some((text) => /^(?:-v+|--verbose)$/.test(text))
  }
  if (subcommand !== 'config' || (operands.length === 1 && HARMLESS_KEY.test(operands[0] ?? ''))) return false
  if (texts.some((text) => GIT_CONFIG_READS.test(text))) return true
  if (texts.some((text) => GIT_CONFIG_WRITES.test(text))) return false
  return operands.length <= 1
}

/** Settings that name a program, which git then runs unasked. */
const PROGRAM_SETTING =
  /^(?:alias\..*|core\.(?:hookspath|sshcommand|pager|editor|fsmonitor|askpass|gitproxy|attributesfile)|credential\..*|.*\.(?:textconv|command|cmd|clean|smudge|process|driver|program|helper|uploadpack|receivepack)|diff\.external|sequence\.editor|include\.path|includeif\..*|url\..*|http\..*proxy.*|protocol\..*)$/i

/** Whether a setting is given, for now or for later, that makes git run another program. */
export const setsGitProgram = (words: readonly ShellWord[]): boolean =>
  words.some(({ text }, index) => {
    if (words[index - 1]?.text === '-c') return PROGRAM_SETTING.test(text.split('=', 1)[0] ?? '')
    return PROGRAM_SETTING.test(text) && words.slice(0, index).some((word) => word.text === 'config')
  })
