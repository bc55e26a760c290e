import fs from 'node:fs'
import path from 'node:path'
import { findRepository } from '@marnu/host-files/places'
import createIgnore from 'ignore'
import { isSensitiveCredentialPath } from '../credentials/credentialPaths'
import type { Scene } from '../types'
import { nameFromWorkspace } from './commandPlaces'

export interface FolderSearch {
  /** One of these stands in each line that is found; missing when any line may be. */
  readonly needles?: readonly string[]
  readonly seesHidden: boolean
  /** What git ignores is left out. */
  readonly keepsToGit: boolean
}

/** So many can be looked at for a command while it waits, and everything else with it. */
const MAX_ENTRIES = 10_000
/** How many are left. Each command has a list of roots of its own, so nothing outlives it. */
const entriesLeft = new WeakMap<readonly string[], number>()
const MAX_FILE_BYTES = 256 * 1024
/** What is installed there, everybody can have. */
const INSTALLED = 'node_modules'

/** Whether a search below a folder shows lines of a file with credentials. Nothing when there is too much to look at. */
export function findsCredentials(folder: string, search: FolderSearch, scene: Scene): boolean | undefined {
  const waiting = [{ place: folder, name: nameFromWorkspace(folder, scene) }]
  for (const { place, name } of waiting) {
    const left = entriesLeft.get(scene.roots) ?? MAX_ENTRIES
    if (left <= 0) return undefined
    const entries = entriesOf(place)
    entriesLeft.set(scene.roots, left - entries.length - 1)
    for (const entry of entries) {
      if (!search.seesHidden && entry.name.startsWith('.')) continue
      const below = { place: `${place}${path.sep}${entry.name}`, name: name ? `${name}/${entry.name}` : entry.name }
      if (entry.name === '.git') {
        if (showsPassword(path.join(below.place, 'config'), search)) return true
      } else if (entry.isDirectory()) {
        if (entry.name !== INSTALLED) waiting.push(below)
      } else if (entry.isFile() && isSensitiveCredentialPath(below.name) && mayShow(below.place, search)) {
        if (!search.keepsToGit || !isIgnored(below.place, folder)) return true
      }
    }
  }
  return false
}

/** What can't be listed can't be searched either. */
function entriesOf(folder: string): readonly fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function readText(file: string): string | undefined {
  try {
    return fs.statSync(file).size > MAX_FILE_BYTES ? undefined : fs.readFileSync(file, 'utf8')
  } catch {
    return '' // Whoever searches can't read it either.
  }
}

function mayShow(file: string, { needles }: FolderSearch): boolean {
  const text = readText(file)?.toLowerCase()
  return text === undefined || !needles || needles.some((needle) => text.includes(needle))
}

/** Git's settings hold one only where somebody has put it into an address or a header. */
const showsPassword = (config: string, search: FolderSearch) =>
  /:\/\/[^/\s]*@|extraheader|password|token/i.test(readText(config) ?? '') && mayShow(config, search)

/** By the rules of the folders between, the nearest of which decides. Not all programs look for more above. */
function isIgnored(file: string, folder: string): boolean {
  for (let at = path.dirname(file); ; at = path.dirname(at)) {
    const rules = createIgnore().add(readText(path.join(at, '.gitignore')) ?? '')
    const { ignored, unignored } = rules.test(path.relative(at, file).replaceAll(path.sep, '/'))
    if (ignored || unignored) return ignored && findRepository(at) !== undefined
    if (at === folder || path.dirname(at) === at) return false
  }
}

/** Signs that stand for one character or for a place, and those that may be repeated. */
const PLACEHOLDERS = /\\[sSwWdD][*+?]?|\.[*+?]|\\[bB.()/"'<>$@#-]|[.^$]/g
const LITERAL = /^[\w\s"'<>=,:;/@#&%!-]*$/

/** For each choice of the patterns a word that must be in the line; nothing where that can't be told. */
export function needlesOf(patterns: readonly string[]): readonly string[] | undefined {
  const needles = patterns.flatMap((pattern) => {
    // Without choices, parentheses hold nothing that could be missing.
    const choices = /\|/.test(pattern) ? pattern.split(/\\?\|/) : [pattern.replace(/[()]/g, ' ')]
    return choices.map((choice) => {
      const plain = choice.replace(PLACEHOLDERS, ' ')
      const words = LITERAL.test(plain) ? (plain.match(/\w+/g) ?? []) : []
      return words.reduce((longest, word) => (word.length > longest.length ? word : longest), '').toLowerCase()
    })
  })
  return needles.length && needles.every(Boolean) ? needles : undefined
}
