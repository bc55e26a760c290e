/*
 * Splits a git call into the options before its subcommand, the subcommand and the rest, and
 * approves it only where it fits patterns or tables of known reads. The judge first enters the
 * folders given with "-C" and looks for programs that git would run there, then settles calls that
 * print settings, and only then matches the reads. Its undefined means that the call was not shown
 * to be a read, which is no approval. The check for settings that name programs stands apart and
 * works on the raw words.
 */
import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import type { ShellWord } from '../reading/types'
import { askAbout, type Scene, type ShellVerdict, worst } from '../types'
import { judgeGitContents } from './gitContents'
import { enterFolders, findUnallowedPrograms, hasPlainAddresses, isKnownRepository } from './gitFolders'

/**
 * With these the value is the next word, which has to be skipped or it would pass for the
 * subcommand. Written with "=", the value is in the same word and nothing is skipped.
 */
const TAKES_VALUE = /^--(?:git-dir|work-tree|namespace|exec-path|config-env|super-prefix|attr-source|list-cmds)$/
/**
 * Any other option before the subcommand, "-C" and a harmless "-c" aside, makes the call not
 * plain.
 */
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
  // Only ever goes from true to false: a harmless option later on can't make up for an earlier
  // one.
  let isPlain = true
  let at = 1
  for (; words[at]?.text.startsWith('-'); at++) {
    const text = words[at]?.text ?? ''
    const value = words[at + 1]
    // Any folder could fit a pattern.
    if (value?.isPattern && (text === '-C' || text === '-c')) isPlain = false
    if (text === '-C' && value) folders.push(value)
    else if (text === '-c') isPlain &&= HARMLESS_SETTING.test(value?.text ?? '')
    else isPlain &&= HARMLESS_OPTION.test(text)
    // Steps over the value. In "git -C app -c color.ui=never log -3" the index goes from 1 to 3 to
    // 5, where "log" is the subcommand, "-3" is what it is given, and the call is still plain.
    if (text === '-C' || text === '-c' || TAKES_VALUE.test(text)) at++
  }
  const subcommand = words[at]
  if (!subcommand) return undefined
  if (subcommand.unknown || subcommand.isPattern) isPlain = false
  return { subcommand: subcommand.text, given: words.slice(at + 1), folders, isPlain }
}

const SUMMARIES =
  '--stat[=] --shortstat --numstat --name-only --name-status --summary --dirstat[=] --compact-summary --raw --check --quiet --exit-code'
/**
 * "--output", which writes a file, and "--ext-diff", which runs a configured program, must stay
 * out of this list.
 */
const DIFFS = `pubwzRMCDa0123456789 USGO: --patch --no-patch --unified= --cached --staged --merge-base --diff-filter= --no-color --color[=] --word-diff[=] --find-renames[=] --find-copies[=] --ignore-all-space --ignore-space-change --ignore-blank-lines --minimal --histogram --patience --relative[=] --no-ext-diff --no-renames --function-context ${SUMMARIES}`
/**
 * Takes in the options for diffs because log and show can print patches; the digits among them
 * also serve "-5", which limits the number of commits.
 */
const COMMITS = `n: --oneline --graph --all --decorate[=] --no-decorate --abbrev-commit --abbrev[=] --format= --pretty[=] --date= --since= --until= --after= --before= --author= --committer= --grep= --follow --reverse --merges --no-merges --first-parent --max-count= --skip= --branches[=] --tags[=] --remotes[=] --left-right --cherry-pick --topo-order --date-order --no-walk --count ${DIFFS}`
/**
 * Shared by branch, tag and for-each-ref, so nothing may be added that deletes or renames for one
 * of them.
 */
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
  const place = enterFolders(scene, folders)
  // Comes before any look at the subcommand, so a call that changes something, such as a commit,
  // gets this answer too.
  const programs = findUnallowedPrograms(place)
  if (programs.length) {
    // Written into the caller's object; programs that were noted there earlier are kept.
    if (scene.options.finding) scene.options.finding.programs ??= programs
    return askAbout(scene, 'runs-later')
  }
  const isKnown = isPlain && !given.some(mayBecomeOption) && isKnownRepository(place)
  // Has to come before the return for calls that aren't plain: "git --git-dir=x remote -v" gets
  // 'ask' here and would get undefined below.
  if (gitPrintsConfig(subcommand, given)) {
    return isKnown && listsAddresses(subcommand, given) && hasPlainAddresses(place) ? 'auto-approve' : 'ask'
  }
  if (!isPlain || given.some(mayBecomeOption)) return undefined
  const known = isKnown ? 'auto-approve' : 'review'
  if (isNamedRead(subcommand, given)) return known
  const table = READ_ONLY.get(subcommand)
  const end = given.findIndex((word) => word.text === '--')
  // After "--" even a word with a dash is a path, as "-p" is in "git log -- -p", so it mustn't be
  // read as an option.
  const read = table && readArguments(table, end < 0 ? given : given.slice(0, end))
  if (!read) return undefined
  const names = read.options.map((option) => option.name)
  // A name alone would create a branch or tag.
  const onlyLists = names.some((name) => /^(?:-l|--list|--(?:no-)?(?:contains|merged)|--points-at)$/.test(name))
  const paths = end < 0 ? [] : given.slice(end + 1)
  // "git branch topic" ends here, while "git branch --list topic" goes on, since there the name is
  // a pattern to search for.
  if (/^(?:branch|tag)$/.test(subcommand) && read.operands.length + paths.length && !onlyLists) return undefined
  // What is read can only make the verdict stricter than what the repository allows, never milder.
  return worst(known, judgeGitContents({ subcommand, options: names, operands: read.operands, paths }, place))
}

/**
 * The whole call has to fit, so "git remote show origin", which counts as printing settings but
 * isn't named here, gets 'ask'.
 */
const listsAddresses = (subcommand: string, given: readonly ShellWord[]) =>
  subcommand === 'remote' &&
  /^(?:-v|--verbose|get-url(?: --all)? [\w./-]+)$/.test(given.map(({ text }) => text).join(' '))

/** Reads that are told from changes by their second word. */
const NAMED_READS =
  /^(?:remote|(?:stash|worktree) list(?: --porcelain)?|reflog(?: show)?(?: -\d+)?|submodule status|version|config (?:--get )?(?:user\.(?:name|email)|init\.defaultbranch|core\.\w+))$/i

/**
 * Both ends of the pattern are fixed, which keeps reads apart from writes: "config user.name"
 * fits, "config user.name Ann" has a word too many and doesn't.
 */
const isNamedRead = (subcommand: string, given: readonly ShellWord[]) =>
  NAMED_READS.test([subcommand, ...given.map((word) => word.text)].join(' '))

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
    // Without an operand, remote prints only names unless it is told to be verbose, and then the
    // addresses as well.
    return operands[0] ? /^(?:get-url|show)$/.test(operands[0]) : texts.some((text) => /^(?:-v+|--verbose)$/.test(text))
  }
  if (subcommand !== 'config' || (operands.length === 1 && HARMLESS_KEY.test(operands[0] ?? ''))) return false
  // Tested before the writes, so a call with words of both kinds counts as one that prints.
  if (texts.some((text) => GIT_CONFIG_READS.test(text))) return true
  if (texts.some((text) => GIT_CONFIG_WRITES.test(text))) return false
  // With neither kind of word, the number of operands decides: "config remote.origin.url" prints
  // the value, while a second operand would set it.
  return operands.length <= 1
}

/** Settings that name a program, which git then runs unasked, or that make every push a forced one. */
const PROGRAM_SETTING =
  /^(?:alias\..*|core\.(?:hookspath|sshcommand|pager|editor|fsmonitor|askpass|gitproxy|attributesfile|worktree)|credential\..*|.*(?:command|hook)|.*\.(?:textconv|cmd|clean|smudge|process|driver|program|helper|uploadpack|receivepack|vcs)|submodule\..*\.update|pager\..*|diff\.external|sequence\.editor|include\.path|includeif\..*|url\..*|http\..*proxy.*|protocol\..*|remote\..*\.(?:push|mirror))$/i

/** Whether a setting is given, for now or for later, that makes git run another program. */
export const setsGitProgram = (words: readonly ShellWord[]): boolean =>
  words.some(({ text }, index) => {
    // The name ends at the first "=", so "-c core.pager=less" is compared as "core.pager".
    if (words[index - 1]?.text === '-c') return PROGRAM_SETTING.test(text.split('=', 1)[0] ?? '')
    // Elsewhere the name counts only after a word "config", at any distance, so options such as
    // "--global" may stand between; a branch called "alias.x" in a call of log doesn't count.
    return PROGRAM_SETTING.test(text) && words.slice(0, index).some((word) => word.text === 'config')
  })
