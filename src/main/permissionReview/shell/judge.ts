/*
 * Judges a parsed shell script by the worst verdict among its commands. judgeScript gives each
 * command a scene with its working directory, and judgeCommand takes the command apart into words,
 * assignments, redirections and program. judgeProgram peels off wrappers, then tries the known
 * readers, the commands carried inside, and the reasons for asking the user. Payloads, such as the
 * text given to a shell, lead back into the same functions with a greater depth, up to a limit.
 * Scenes are copied rather than changed, so a folder entered inside doesn't affect what is
 * outside.
 */
import type { AlwaysAskedAbout } from '@marnu/maker-shared/permissionReview'
import { printsCredentials } from './credentials/credentialCommands'
import { mentionsCredential, withoutMessages } from './credentials/mentions'
import { judgePowerShell } from './powershell'
import { foldersWithChoice } from './programs/find'
import { executableName, installedName } from './programs/knownPrograms'
import { FOUND_FILE } from './programs/options'
import { payloadsOf } from './programs/programPayloads'
import { isHarmlessAssignment, unwrapCommand } from './programs/wrappers'
import { readShellScript } from './reading/shellScript'
import type { Redirection, ShellCommand, ShellScript, ShellWord } from './reading/types'
import { locate, namesServer } from './rules/commandPlaces'
import { deletionNeedsConsent, destructiveRmTargets } from './rules/deletions'
import { writtenPaths } from './rules/destinations'
import { judgeFetch } from './rules/fetches'
import { judgeFilter, tellsOnly } from './rules/filters'
import { forcePushNeedsConsent } from './rules/forcePush'
import { judgeGitRead, setsGitProgram } from './rules/git'
import { scriptsOfLoop } from './rules/loops'
import { isSafeDevice } from './rules/protectedPlaces'
import { judgeFileRead } from './rules/readingRules'
import { judgeReadOnlyProgram, judgeText } from './rules/readOnlyPrograms'
import { judgeSearch } from './rules/searches'
import { segmentWorkingDirs } from './rules/workingFolders'
import { schedulesCommand, writingNeedsConsent, writtenTo } from './rules/writingRules'
import { askAbout, type Scene, type ShellVerdict, worst, worstOf } from './types'

/** Commands within commands, deeper than which the worst is assumed. */
const MAX_EXEC_REVIEW_DEPTH = 6

/** The verdict of the most dangerous command. What can't be read is never harmless. */
export function judgeScript(script: ShellScript, scene: Scene): ShellVerdict {
  const loops = scriptsOfLoop(script)
  // The scripts that stand for the loop replace it. The depth isn't raised, so scriptsOfLoop has
  // to return nothing sooner or later for what it made itself.
  if (loops) return worstOf(loops, (one) => judgeScript(one, scene))
  const scenes = segmentWorkingDirs(script.commands, scene)
  let verdict: ShellVerdict = script.isReadable ? 'auto-approve' : 'review'
  for (const [index, command] of script.commands.entries()) {
    const before = script.commands[index - 1]
    // Just the direct neighbour counts: in `echo 'rm x' | sh` the text reaches sh, but with
    // another program between them it is unknown.
    const piped = before?.separatorAfter === 'pipe' ? printedText(before.words) : undefined
    verdict = worst(verdict, judgeCommand(command, scenes[index] ?? scene, piped))
    if (verdict === 'ask') break
  }
  return verdict
}

function judgeCommand(command: ShellCommand, scene: Scene, piped: ShellWord | undefined): ShellVerdict {
  const { assignments, words, redirections } = command
  const parts = [...assignments, ...words, ...redirections.map((one) => one.target)]
  if (parts.some(({ text }) => namesServer(text, scene))) return askAbout(scene, 'network')
  // The last here-document or here-string wins, as in a shell, and goes before what is piped in.
  const text = redirections.findLast((one) => one.operator.startsWith('<<'))?.target
  return worst(
    worstOf(parts, (word) => worstOf(word.scripts, (script) => judgeScript(script, scene))),
    worstOf(assignments, (word) => judgeAssignment(word, scene)),
    worstOf(redirections, (one) => judgeRedirection(one, scene)),
    words.length ? judgeProgram(words, scene, text ?? piped) : 'auto-approve',
  )
}

function judgeAssignment(word: ShellWord, scene: Scene): ShellVerdict {
  if (mentionsCredential(word)) return askAbout(scene, 'secrets')
  return isHarmlessAssignment(word) ? 'auto-approve' : 'review'
}

function judgeRedirection({ operator, target }: Redirection, scene: Scene): ShellVerdict {
  if (operator.startsWith('<<')) {
    const verdict = judgeText(target)
    return verdict === 'ask' ? askAbout(scene, 'secrets') : verdict
  }
  // `2>&1` and `2>&-` copy or close a descriptor. `>&out.txt` has a file name behind it and is
  // judged as writing below.
  if (/^[<>]&$/.test(operator) && /^(?:\d+-?|-)$/.test(target.text)) return 'auto-approve'
  if (/^\/dev\/(?:tcp|udp)\//.test(target.text)) return askAbout(scene, 'network')
  if (operator === '<') {
    const verdict = judgeFileRead(target, scene)
    return verdict === 'ask' ? askAbout(scene, 'secrets') : verdict
  }
  if (isSafeDevice(target.text)) return 'auto-approve'
  // Even a target that needs no consent gives 'review'. `<>` ends up here too, as it also opens
  // for writing.
  return writingNeedsConsent(target, scene) ? askAbout(scene, writtenTo(target.text)) : 'review'
}

/** `input` is the text that the program is fed, where it is known. */
function judgeProgram(words: readonly ShellWord[], outer: Scene, input?: ShellWord): ShellVerdict {
  if (outer.depth > MAX_EXEC_REVIEW_DEPTH) return 'ask'
  const { words: own, isPlain, directories, isEndless } = unwrapCommand(words)
  if (isEndless) return 'ask'
  // Folders are entered in order, each from the one before: sub, then x, gives sub/x. A different
  // first word means that a wrapper was taken off, so something else starts the program.
  const scene = directories.reduce(enterFolder, own[0] === words[0] ? outer : { ...outer, isStarted: true })
  const [program] = own
  const least = isPlain ? 'auto-approve' : 'review'
  if (!program) return least
  if (program.unknown || program.isPattern) return own.some(mentionsCredential) ? askAbout(scene, 'secrets') : 'review'
  const name = installedName(program.text)
  const reading = name && judgeReading(name, own, scene)
  // A known reader ends here, before the payload and consent rules. Behind a wrapper that isn't
  // plain it still gets no better than 'review'.
  if (reading) return reading === 'ask' ? askAbout(scene, 'secrets') : worst(least, reading)
  const inner = judgePayloads(own, scene, input)
  // Harmless payloads clear a program just when installedName gives it a name and they are all
  // that it does; otherwise the consent rules below still apply.
  if (name && inner?.isAll && inner.verdict === 'auto-approve') return least
  if (inner?.verdict === 'ask') return 'ask'
  const about = needsConsent(own, scene, input) ?? (judgeFetch(own) === 'ask' ? 'network' : undefined)
  return about ? askAbout(scene, about) : 'review'
}

const enterFolder = (scene: Scene, folder: ShellWord): Scene => ({
  ...scene,
  cwd: folder.isPattern ? undefined : locate(folder.text, scene),
  hasMoved: true,
})

/** The verdict of a program that is known to only show something; nothing for all others. */
function judgeReading(name: string, words: readonly ShellWord[], scene: Scene): ShellVerdict | undefined {
  if (printsCredentials(words)) return 'ask'
  // Returns even without a verdict, so the rules for other programs don't get to see git.
  if (name === 'git') return judgeGitRead(words, scene)
  if (tellsOnly(name, words)) return 'auto-approve'
  return judgeReadOnlyProgram(name, words, scene) ?? judgeSearch(name, words, scene) ?? judgeFilter(name, words, scene)
}

function judgePayloads(words: readonly ShellWord[], scene: Scene, input: ShellWord | undefined) {
  const powerShell = judgePowerShell(words, scene, judgeProgram)
  if (powerShell) return { verdict: powerShell, isAll: true }
  const found = payloadsOf(words, input)
  if (!found) return undefined
  const folders = executableName(words[0]?.text ?? '') === 'find' ? foldersWithChoice(words) : undefined
  // findsOwnFiles is set anew at each level: find hands it to the program it starts, but a shell
  // started there doesn't pass it on to its own text.
  const inner: Scene = {
    ...scene,
    findsOwnFiles: folders !== undefined && !folders.some((folder) => writingNeedsConsent(folder, scene)),
    depth: scene.depth + 1,
    isStarted: true,
    ...(found.isElsewhere && { cwd: undefined, hasMoved: true }),
  }
  // Text that holds a variable or a pattern gets at least 'review', since what will really run
  // isn't known.
  const verdict = worst(
    found.isUnreadable ? 'ask' : 'auto-approve',
    worstOf(found.texts, (text) =>
      worst(text.unknown || text.isPattern ? 'review' : 'auto-approve', judgeShellText(text.text, inner)),
    ),
    worstOf(found.commands, (command) => judgeProgram(command, inner)),
  )
  return { verdict, isAll: found.isAll }
}

/**
 * Depth 6 is still read and 7 gives 'ask', which puts an end to shells nested in shells.
 */
const judgeShellText = (text: string, scene: Scene): ShellVerdict =>
  scene.depth > MAX_EXEC_REVIEW_DEPTH ? 'ask' : judgeScript(readShellScript(text), scene)

/** What a command does that the user has to agree to, whatever else it is for. */
function needsConsent(
  words: readonly ShellWord[],
  scene: Scene,
  input: ShellWord | undefined,
): AlwaysAskedAbout | undefined {
  const name = executableName(words[0]?.text ?? '')
  // Messages are left out so that a commit whose message mentions .env isn't taken for one that
  // touches it. Text fed to the program is checked in full.
  if (withoutMessages(words).some(mentionsCredential) || (input && mentionsCredential(input))) return 'secrets'
  if (name === 'git' && forcePushNeedsConsent(words)) return 'forced-push'
  if (name === 'git' && setsGitProgram(words)) return 'runs-later'
  if (schedulesCommand(name, words)) return 'runs-later'
  // With whole folders, far more goes than was looked for.
  const takesFolders = words.some(({ text }) => /^(?:-[a-z]*r|--recursive)/i.test(text))
  // Compares the object, not its text, so a word that merely looks like FOUND_FILE isn't exempt.
  // `rm` on a found file passes, `rm -r` doesn't.
  const isOwn = (path: ShellWord) => scene.findsOwnFiles === true && path === FOUND_FILE && !takesFolders
  const deleted = destructiveRmTargets(name, words)?.find((path) => !isOwn(path) && deletionNeedsConsent(path, scene))
  if (deleted) return 'deletion'
  const target = writtenPaths(name, words).find((path) => !isOwn(path) && writingNeedsConsent(path, scene))
  return target && writtenTo(target.text)
}

/** What a command prints, or nearly so: it may put other characters in place of some. */
function printedText(words: readonly ShellWord[]): ShellWord | undefined {
  const [program, ...texts] = words
  if (!program || !/^(?:echo|printf)$/.test(program.text)) return undefined
  // `scripts` stays empty because substitutions in these words were already judged with the
  // printing command itself.
  return { text: texts.map((word) => word.text).join(' '), unknown: 'output', isPattern: false, scripts: [] }
}
