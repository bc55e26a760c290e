import fs from 'node:fs'
import path from 'node:path'
import { lookWithGitNow, readSettingsNow } from '../../../workspace'
import {
  credentialRiskOf,
  isSensitiveCredentialPath,
  selectorOnlyMatchesSourceFiles,
} from '../credentials/credentialPaths'
import type { ShellWord } from '../reading/types'
import type { Scene, ShellVerdict } from '../types'
import { isFolder, isInside, locate } from './commandPlaces'

/** What a call of git that shows the content of files is given: its operands, and the paths behind two dashes. */
interface GitRead {
  readonly subcommand: string
  readonly options: readonly string[]
  readonly operands: readonly ShellWord[]
  readonly paths: readonly ShellWord[]
}

/** A file of any name may be among what git shows, unless each one is named, or git itself tells which ones they are. */
export function judgeGitContents(read: GitRead, scene: Scene): ShellVerdict {
  const { subcommand, options, operands, paths } = read
  const isPattern = subcommand === 'grep' && !options.includes('-e')
  const given = operands.slice(isPattern ? 1 : 0).map((word) => ({ word, file: fileInCommit(word.text) }))
  const objects = given.flatMap(({ file }) => file ?? [])
  const others = given.flatMap(({ word, file }) => (file === undefined ? [word] : []))
  // Of a single file, all is shown whatever the options say. A bare number may be one.
  const mayBeFile =
    subcommand === 'show' && (objects.length > 0 || others.some(({ text }) => /^[\da-f]{4,64}$/i.test(text)))
  if (!mayBeFile && !showsContents(subcommand, options)) return 'auto-approve'
  // Git takes for a path what is none of its names, and then all that follows.
  const firstPath = others.findIndex((word) => isPath(word, scene))
  const isExclusion = ({ text }: ShellWord) => /^:(?:[!^]|\((?:[^)]*,)?exclude)/.test(text)
  const named = [...(firstPath < 0 ? [] : others.slice(firstPath)), ...paths.filter((word) => !isExclusion(word))].map(
    (word) => ({ ...word, text: word.text.replace(/^:(?:\([^)]*\)|\/)/, '') }),
  )
  const files = named.map(({ text }) => text)
  if ([...objects, ...others.map(({ text }) => text)].some(isSensitiveCredentialPath)) return 'ask'
  if (named.some((word) => credentialRiskOf(word) === 'names')) return 'ask'
  const hasCommit = others.length > 0 && firstPath !== 0
  const isLimited = files.length > 0 || (objects.length > 0 && !hasCommit)
  const isHarmless =
    isLimited && [...objects, ...files].every(isKnownFile) && files.every((file) => isOwnFile(file, scene))
  return isHarmless ? 'auto-approve' : judgeByNames(read, scene)
}

/** These choose what is compared; all others change how it looks. */
const CHOOSES = /^--(?:cached|staged|merge-base)$/

/** For a call whose files only git can tell. */
function judgeByNames({ subcommand, options, operands, paths }: GitRead, scene: Scene): ShellVerdict {
  const isPlain = [...operands, ...paths].every(
    (word) => !word.unknown && !word.isPattern && !word.text.startsWith('-'),
  )
  const isComparison =
    subcommand === 'diff' || (subcommand === 'show' && !operands.some(({ text }) => text.includes(':')))
  if (!isComparison || !isPlain || scene.options.destructivePathResolution !== 'host' || !scene.cwd) return 'review'
  // Two files anywhere can be compared, too.
  if (!operands.every(({ text }) => isRevision(text, scene))) return 'review'
  const settings = readSettingsNow(scene.cwd)
  if (!settings || settings.some(({ name, value }) => name === 'diff.submodule' && value === 'diff')) return 'review'
  const names = [
    '--name-only',
    '-z',
    '--no-renames',
    '--no-ext-diff',
    '--no-textconv',
    // Git would start there what their own settings name.
    '--ignore-submodules=all',
    ...options.filter((one) => CHOOSES.test(one)),
  ]
  const commits = operands.map(({ text }) => (subcommand === 'show' ? `${text}^{commit}` : text))
  const call = [
    subcommand,
    ...(subcommand === 'show' ? ['--format='] : []),
    ...names,
    ...commits,
    '--',
    ...paths.map(({ text }) => text),
  ]
  const listed = lookWithGitNow(call, scene.cwd, settings)
  if (listed === undefined) return 'review'
  return listed.split('\0').some((name) => isSensitiveCredentialPath(name.trim())) ? 'ask' : 'auto-approve'
}

const isRevision = (text: string, scene: Scene) =>
  /^[\w@][\w./@{}~^-]*$/.test(text) && !fs.existsSync(path.resolve(scene.cwd ?? '', text))

/** The path in "HEAD:src/a.ts". */
function fileInCommit(text: string): string | undefined {
  const path = /^[^:]*:(?:\d:)?(.+)$/.exec(text)?.[1]
  return path === undefined || /^[(!^/]/.test(path) ? undefined : path
}

const isPath = ({ text, isPattern }: ShellWord, scene: Scene): boolean => {
  // The shell has put paths in the place of such a word, unless it found none. A sign in front is a path for git itself.
  if (/^[:/]/.test(text) || (isPattern && (/^~/.test(text) || /[*?[]/.test(text)))) return true
  if (scene.options.destructivePathResolution !== 'host') return /[^/]\.[a-z]\w*$/i.test(text)
  const place = locate(text, scene)
  return place !== undefined && fs.existsSync(place)
}

const isKnownFile = (text: string) =>
  /[*?[]/.test(text) ? selectorOnlyMatchesSourceFiles(text) : /[^/]\.[a-z]\w*$/i.test(text)

/** Git also compares files that lie anywhere else. */
function isOwnFile(text: string, scene: Scene): boolean {
  const place = locate(text, { ...scene, isLiteral: true })
  return place !== undefined && !isFolder(place) && scene.roots.some((root) => isInside(root, place, scene))
}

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
