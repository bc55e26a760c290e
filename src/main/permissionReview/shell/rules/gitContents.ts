import fs from 'node:fs'
import { isSensitiveCredentialPath, selectorOnlyMatchesSourceFiles } from '../credentials/credentialPaths'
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

/** A file of any name may be among what git shows, unless each one is named. */
export function judgeGitContents({ subcommand, options, operands, paths }: GitRead, scene: Scene): ShellVerdict {
  if (!showsContents(subcommand, options)) return 'auto-approve'
  const isPattern = subcommand === 'grep' && !options.includes('-e')
  const given = operands.slice(isPattern ? 1 : 0).map((word) => ({ word, file: fileInCommit(word.text) }))
  const objects = given.flatMap(({ file }) => file ?? [])
  const others = given.flatMap(({ word, file }) => (file === undefined ? [word] : []))
  // Git takes for a path what is none of its names, and then all that follows.
  const firstPath = others.findIndex((word) => isPath(word.text, scene))
  const isExclusion = ({ text }: ShellWord) => /^:(?:[!^]|\((?:[^)]*,)?exclude)/.test(text)
  const files = [...(firstPath < 0 ? [] : others.slice(firstPath)), ...paths.filter((word) => !isExclusion(word))].map(
    ({ text }) => text.replace(/^:(?:\([^)]*\)|\/)/, ''),
  )
  const named = [...objects, ...files]
  if ([...named, ...others.map(({ text }) => text)].some(isSensitiveCredentialPath)) return 'ask'
  const hasCommit = others.length > 0 && firstPath !== 0
  const isLimited = files.length > 0 || (objects.length > 0 && !hasCommit)
  return isLimited && named.every(isKnownFile) && files.every((file) => isOwnFile(file, scene))
    ? 'auto-approve'
    : 'review'
}

/** The path in "HEAD:src/a.ts". */
function fileInCommit(text: string): string | undefined {
  const path = /^[^:]*:(?:\d:)?(.+)$/.exec(text)?.[1]
  return path === undefined || /^[(!^/]/.test(path) ? undefined : path
}

const isPath = (text: string, scene: Scene): boolean => {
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
