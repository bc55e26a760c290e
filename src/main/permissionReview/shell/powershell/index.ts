/*
 * Judges a call of PowerShell by the script on its command line. The whole text is held against
 * the danger patterns first; then the script is split into commands, each is judged by what it
 * reads, writes or shows, and the worst verdict counts. `judgeCommand` goes back to `judgeScript`
 * for scripts nested in its words, and leaves programs that aren't cmdlets to the judge it was
 * given. The scene is copied when something in it changes, so a caller's own scene stays as it
 * was.
 */
import { takesSecretVariable } from '../credentials/credentialCommands'
import { mentionsCredential } from '../credentials/mentions'
import type { Redirection, ShellCommand, ShellScript, ShellWord } from '../reading/types'
import { namesServer } from '../rules/commandPlaces'
import { deletionNeedsConsent } from '../rules/deletions'
import { judgeFileRead } from '../rules/readingRules'
import { writingNeedsConsent } from '../rules/writingRules'
import { type Scene, type ShellVerdict, worst, worstOf } from '../types'
import { cmdletName, HARMLESS_PARAMETERS, POWERSHELL_DANGER_PATTERNS, READS_FILES, TELLS, WRITES } from './cmdlets'
import { powerShellCommandPayload } from './invocation'
import { readPowerShellScript } from './powershellScript'

export { powerShellExecCommand } from './invocation'

type JudgeProgram = (words: readonly ShellWord[], scene: Scene) => ShellVerdict

/** Judges a call of PowerShell; nothing for other programs. Programs that its script calls are left to the given judge. */
export function judgePowerShell(words: readonly ShellWord[], scene: Scene, judgeProgram: JudgeProgram) {
  const call = powerShellCommandPayload(words)
  if (!call) return undefined
  if (call.kind === 'encoded') return 'ask'
  // There is no script text here, as with `pwsh build.ps1`, so only the words of the call itself
  // can be looked at.
  if (call.kind === 'other') return words.some(mentionsCredential) ? 'ask' : 'review'
  // This runs on the raw text, before it is split, so a pattern also hits inside quotes, comments
  // and nested scripts.
  if (POWERSHELL_DANGER_PATTERNS.some((pattern) => pattern.test(call.text))) return 'ask'
  const script = readPowerShellScript(call.text)
  return worst(
    call.isKnown ? 'auto-approve' : 'review',
    judgeScript(script, { ...scene, depth: scene.depth + 1 }, judgeProgram),
  )
}

function judgeScript(script: ShellScript, scene: Scene, judgeProgram: JudgeProgram): ShellVerdict {
  // Verdicts are only ever joined by `worst`, so a script that couldn't be read in full can't get
  // back to approval, however plain its commands look.
  let verdict: ShellVerdict = script.isReadable ? 'auto-approve' : 'review'
  let at = scene
  for (const [index, command] of script.commands.entries()) {
    const before = script.commands[index - 1]
    const source = before?.separatorAfter === 'pipe' ? before : undefined
    // The command is judged before a move counts, since the path of a `cd` still starts from the
    // old folder.
    verdict = worst(verdict, judgeCommand(command, source, at, judgeProgram))
    const name = cmdletName(command.words[0]?.text ?? '')
    // `sl` and `chdir` have become `set-location` by now, but `cd`, `pushd` and `popd` have no
    // alias entry and must be named. From here on relative paths have no known start.
    if (/^(?:set-location|cd|pushd|popd|push-location|pop-location)$/.test(name)) {
      at = { ...at, cwd: undefined, hasMoved: true }
    }
  }
  return verdict
}

function judgeCommand(
  { words, redirections }: ShellCommand,
  source: ShellCommand | undefined,
  scene: Scene,
  judgeProgram: JudgeProgram,
): ShellVerdict {
  const [program] = words
  // Nested scripts and redirections count whichever branch is taken below: `get-date > out.txt`
  // only tells something, yet gets at least a review for its target.
  const outer = worst(
    worstOf(words, (word) => worstOf(word.scripts, (script) => judgeScript(script, scene, judgeProgram))),
    worstOf(redirections, (one) => judgeRedirection(one, scene)),
  )
  if (!program) return outer
  const name = cmdletName(program.text)
  // An expression in parentheses, perhaps with one of its properties, only shows its value.
  if (words.length === 1 && /^\$\(\)(?:\.\w+)*$/.test(program.text)) return outer
  if (words.some((word) => showsSecret(word) || namesServer(word.text, scene))) return 'ask'
  if (program.unknown || program.isPattern) return worst(outer, words.some(mentionsCredential) ? 'ask' : 'review')
  if (READS_FILES.has(name) || TELLS.has(name)) return worst(outer, judgeReading(name, words, source, scene))
  const targets = WRITES.get(name)
  if (targets) return worst(outer, judgeWriting(name, words, targets, source, scene))
  // An unlisted name of the form verb-noun, such as `invoke-pester`, is taken for a cmdlet and
  // reviewed; `git` doesn't have that form and goes to the given judge.
  return worst(
    outer,
    /^[a-z]+-[a-z]+$/.test(name) && !words.some(mentionsCredential) ? 'review' : judgeProgram(words, scene),
  )
}

/** The environment is a drive like others, and each of its variables a file there. */
const ENVIRONMENT = /^(?:-\w+:)?(?:[\w.]+\\)?(?:env|environment):/i
/**
 * At least two characters must stand before the colon, so `HKLM:` matches and the disk `C:`
 * doesn't.
 */
const OTHER_DRIVE = /^(?:-\w+:)?(?:[\w.]+\\)?[a-z]\w+:/i

/**
 * `$env:NAME` is turned into `$NAME`, and `${env:NAME}` into `${NAME}`, before the shared check
 * for secret variables sees it.
 */
const showsSecret = (word: ShellWord) =>
  ENVIRONMENT.test(word.text) || takesSecretVariable({ ...word, text: word.text.replace(/\$(\{?)env:/gi, '$$$1') })

function judgeRedirection({ target }: Redirection, scene: Scene): ShellVerdict {
  if (/^\$null$/i.test(target.text)) return 'auto-approve'
  return writingNeedsConsent(target, scene) ? 'ask' : 'review'
}

/** The paths among the words: those that stand alone, and those that a parameter holds. */
const pathsOf = (words: readonly ShellWord[]): readonly ShellWord[] =>
  words.slice(1).flatMap((word) => {
    // `-Path:src` leaves `src`, while a bare `-Recurse` leaves nothing and is dropped. A value in
    // a word of its own counts as a path whatever parameter stands before it.
    const text = word.text.startsWith('-') ? word.text.replace(/^-\w*[:=]?/, '') : word.text
    return text ? text.split(',').map((one) => ({ ...word, text: stripFileSystemQualifier(one.trim()) })) : []
  })

const stripFileSystemQualifier = (path: string) => path.replace(/^(?:microsoft\.powershell\.core\\)?filesystem::/i, '')

function judgeReading(
  name: string,
  words: readonly ShellWord[],
  source: ShellCommand | undefined,
  scene: Scene,
): ShellVerdict {
  const isKnown = words.every(({ text }) => {
    // Takes the name without an attached value, so `-Rec` passes as a beginning of `-recurse`, and
    // `-Path:src` is looked up as `-path`.
    const parameter = /^(-[a-z]+)(?=[:=]|$)/i.exec(text)?.[1]?.toLowerCase()
    return (
      !text.startsWith('-') ||
      /^-\d+$/.test(text) ||
      HARMLESS_PARAMETERS.some((one) => parameter && one.startsWith(parameter))
    )
  })
  const least = isKnown && !words.some(({ text }) => OTHER_DRIVE.test(text)) ? 'auto-approve' : 'review'
  if (!READS_FILES.has(name)) {
    // Text that is only shown may hold the values of variables.
    return worst(least, words.some((word) => word.unknown === 'variable') ? 'review' : 'auto-approve')
  }
  const paths = pathsOf(words)
  // It then reads the files that it is handed.
  const isFed = source !== undefined && !READS_FILES.has(cmdletName(source.words[0]?.text ?? ''))
  return worst(
    least,
    isFed ? 'review' : 'auto-approve',
    worstOf(paths, (path) => judgeFileRead(path, scene)),
  )
}

const PROTECTED_PROVIDER =
  /^(?:registry::|hk(?:lm|cu|cr|u|cc):|hkey_|cert:|(?:\w+\.)*\w+\\(?:registry|certificate)::|env:)/i

/** Whether a cmdlet writes where the user has to agree. Without a path of its own it writes what it is handed. */
function judgeWriting(
  name: string,
  words: readonly ShellWord[],
  targets: 'all' | 'last',
  source: ShellCommand | undefined,
  scene: Scene,
): ShellVerdict {
  const own = pathsOf(words)
  const lists =
    source && /^get-(?:childitem|item)$/.test(cmdletName(source.words[0]?.text.replace(/^ls$/i, 'gci') ?? ''))
  // Whatever comes from a command that lists no files can't be traced to a path, so the user
  // decides.
  if (!own.length && source && !lists) return 'ask'
  const fed = own.length || !source ? [] : pathsOf(source.words)
  // `gci build | remove-item` is judged by `build`, and `gci | remove-item` by the current folder.
  const paths = own.length || !source ? own : fed.length ? fed : HERE
  const needsConsent = /^(?:remove-item|rm|rmdir)$/.test(name) ? deletionNeedsConsent : writingNeedsConsent
  const isRefused = (path: ShellWord) => PROTECTED_PROVIDER.test(path.text) || needsConsent(path, scene)
  // For `copy-item a b` only `b` is written, so only the last path is tested.
  return (targets === 'last' ? paths.slice(-1) : paths).some(isRefused) ? 'ask' : 'review'
}

const HERE: readonly ShellWord[] = [{ text: '.', isPattern: false, scripts: [] }]
