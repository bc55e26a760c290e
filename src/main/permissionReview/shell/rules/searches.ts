/*
 * Judges searches with grep, rg and ag by whether they may show lines of files with credentials.
 * judgeSearch finds the program by name, reads the words with its options, and gives undefined
 * when those can't be relied on. File names decide first, then options that only list; what
 * remains is the worst of several verdicts on links, files and folders. judgeFolder looks on the
 * disk through findsCredentials where paths are resolved on the host, and otherwise leaves it to
 * judgeHiddenSearch to go by the name.
 */
import {
  credentialRiskOf,
  isSensitiveCredentialPath,
  selectorOnlyMatchesSourceFiles,
} from '../credentials/credentialPaths'
import { mayBecomeOption, type OptionTable, optionTable, readArguments } from '../programs/options'
import type { ShellWord } from '../reading/types'
import { type Scene, type ShellVerdict, worst, worstOf } from '../types'
import { isFolder, locate } from './commandPlaces'
import { judgeFileRead } from './readingRules'
import { type FolderSearch, findsCredentials, needlesOf } from './searchedFolders'

interface SearchProgram {
  readonly options: OptionTable
  /** With these it goes through folders; the others always do. */
  readonly recurses?: RegExp
  /** With these it looks into hidden files, and some into those that git ignores; without them named it always does. */
  readonly hidden?: RegExp
  readonly follows: RegExp
  /** With these it only tells names and numbers. */
  readonly lists: RegExp
  /** Their values choose the files. */
  readonly selects: RegExp
}

/**
 * Letters before a colon take a value, which settles what is an operand: as `m` takes one, `grep
 * -m 5 foo a.txt` has the operands foo and a.txt, not 5.
 */
const COMMON =
  'hHilLnoqsvwxc0123456789 ABCem: --count --ignore-case --line-number --invert-match --fixed-strings --word-regexp --only-matching --files-with-matches --with-filename --no-filename --max-count= --context= --after-context= --before-context= --regexp= --quiet --text --null --no-messages'

const grep: SearchProgram = {
  options: optionTable(
    `${COMMON} abEFGPRrTUyzIZ Dd: --recursive --dereference-recursive --include= --exclude= --exclude-dir= --color[=] --colour[=] --extended-regexp --perl-regexp --basic-regexp --files-without-match --silent --binary-files= --line-regexp --initial-tab --byte-offset`,
  ),
  recurses: /^(?:-[rRd]|--recursive|--dereference-recursive)$/,
  follows: /^(?:-R|--dereference-recursive)$/,
  lists: /^(?:-[lLcq]|--count|--files-with(?:out)?-match(?:es)?|--quiet|--silent)$/,
  selects: /^--include$/,
}

/**
 * Without `recurses`, `rg foo` counts as a search of the whole working folder. -L follows links
 * here but lists files in grep, so the two can't share these expressions.
 */
const rg: SearchProgram = {
  options: optionTable(
    `${COMMON} aFIUNpPSu. gtTMjrdE: --glob= --iglob= --type= --type-not= --files --hidden --no-ignore --no-ignore-vcs --json --heading --no-heading --no-line-number --column --color= --colors= --max-depth= --max-columns= --multiline --smart-case --case-sensitive --files-without-match --replace= --sort= --sortr= --stats --trim --vimgrep --pcre2 --follow --unrestricted --type-list --encoding= --threads=`,
  ),
  hidden: /^(?:-[.u]|--hidden|--unrestricted|--no-ignore(?:-vcs)?)$/,
  follows: /^(?:-L|--follow)$/,
  lists: /^(?:-[lcq]|--files(?:-with(?:out)?-match(?:es)?)?|--count|--quiet|--type-list)$/,
  selects: /^(?:-g|--i?glob)$/,
}

const ag: SearchProgram = {
  options: optionTable(
    'acfFgHilLnoQrRsSuUvw0123456789 ABCGm: --hidden --unrestricted --follow --count --literal --depth=',
  ),
  hidden: /^(?:-[u]|--hidden|--unrestricted)$/,
  follows: /^(?:-f|--follow)$/,
  lists: /^(?:-[glLc]|--count)$/,
  selects: /^$/,
}

const PROGRAMS: ReadonlyMap<string, SearchProgram> = new Map([
  ['grep', grep],
  ['egrep', grep],
  ['fgrep', grep],
  ['rg', rg],
  ['ag', ag],
])

/** Judges a search for text in files; nothing for other programs, and for options with another effect. */
export function judgeSearch(name: string, words: readonly ShellWord[], scene: Scene): ShellVerdict | undefined {
  const program = PROGRAMS.get(name)
  const given = words.slice(1)
  if (!program || given.some(mayBecomeOption)) return undefined
  // Ripgrep takes further arguments from the file that RIPGREP_CONFIG_PATH names, so the words
  // alone don't tell what it does. An explicit false in the options overrules the environment.
  if (name === 'rg' && (scene.options.ripgrepConfigActive ?? process.env.RIPGREP_CONFIG_PATH)) return undefined
  const read = readArguments(program.options, given)
  if (!read) return undefined
  const has = (names: RegExp) => read.options.some((option) => names.test(option.name))
  // When an option gives the pattern, the first operand is already a file: `rg -e foo src` and `rg
  // foo src` both leave src.
  const hasPattern = has(/^(?:-e|--regexp|--files|--type-list)$/) || (name === 'ag' && has(/^-g$/))
  const files = read.operands.slice(hasPattern ? 0 : 1)
  // Has to stand before the check of `lists`, which would otherwise approve -l on such a file.
  if (files.some((file) => credentialRiskOf(file) === 'names')) return 'ask'
  if (has(program.lists)) return 'auto-approve'

  const selectors = read.options.flatMap(({ name: option, value }) =>
    value && program.selects.test(option) && !value.text.startsWith('!') ? [value.text] : [],
  )
  if (selectors.some((text) => credentialRiskOf({ text, isPattern: true, scripts: [] }) === 'names')) return 'ask'
  // `every` holds for an empty list, hence the length: without selectors, files of other kinds are
  // searched too.
  const findsSourceOnly = selectors.length > 0 && selectors.every(selectorOnlyMatchesSourceFiles)
  const recurses = program.recurses ? has(program.recurses) : true
  const seesHidden = program.hidden ? has(program.hidden) : true
  const patterns = read.options.flatMap(({ name: option, value }) =>
    value && /^(?:-e|--regexp)$/.test(option) ? [value.text] : [],
  )
  // `useState|Key` gives usestate and key, and a file with neither can't show a line. `[A-Z]`
  // gives nothing, which like -v means that any line may be shown.
  const needles = has(SHOWS_OTHERS)
    ? undefined
    : needlesOf(hasPattern ? patterns : read.operands.slice(0, 1).map(({ text }) => text))
  // grep has no `hidden`, so it sees hidden files and `keepsToGit` hangs on this alone. egrep and
  // fgrep share its options but not its name, so they never count.
  const isFunction = name === 'grep' && scene.options.grepKeepsToGit && !scene.isStarted && !has(/^(?:-z|-Z|--null)$/)
  const search = { seesHidden, keepsToGit: !seesHidden || isFunction === true, ...(needles && { needles }) }
  // The invented file x tells whether a named folder makes whatever lies in it count as
  // credentials.
  return worst(
    recurses && has(program.follows) ? 'review' : 'auto-approve',
    recurses && files.some(({ text }) => isSensitiveCredentialPath(`${text}/x`)) ? 'review' : 'auto-approve',
    worstOf(files, (file) => judgeFileRead(file, scene)),
    recurses && !findsSourceOnly
      ? worstOf(files.length ? files : [HERE], (file) => judgeFolder(file, search, scene))
      : 'auto-approve',
  )
}

/** With these, lines are shown in which the pattern doesn't stand. */
const SHOWS_OTHERS = /^(?:-[vZ]|--invert-match)$/

const HERE: ShellWord = { text: '.', isPattern: false, scripts: [] }

function judgeFolder(file: ShellWord, search: FolderSearch, scene: Scene): ShellVerdict {
  const place = scene.options.destructivePathResolution === 'host' ? locate(file.text, scene) : undefined
  if (place === undefined) return search.seesHidden ? judgeHiddenSearch(file) : 'auto-approve'
  if (!isFolder(place)) return 'auto-approve'
  const finds = findsCredentials(place, search, scene)
  // Too many entries to look at: only a search that sees hidden files is held back for that.
  if (finds === undefined) return search.seesHidden ? 'review' : 'auto-approve'
  return finds ? 'ask' : 'auto-approve'
}

/** Credentials mostly lie at the top of a project and in the home folder. What is below a named folder may hold some. */
function judgeHiddenSearch({ text }: ShellWord): ShellVerdict {
  if (selectorOnlyMatchesSourceFiles(text)) return 'auto-approve'
  // `.`, `~/`, `/home/dev` and `$HOME` lead to ask; `src` and `/home/dev/app` lead to review.
  return /^(?:[./\\~*]+|\/\w+(?:\/\w+)?\/?|\$HOME\/?)$/.test(text) ? 'ask' : 'review'
}
