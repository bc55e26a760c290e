import * as fuzzysort from 'fuzzysort'
import { createNameTest } from '../../common/exactName'
import type { Mention } from './editor/composerCommands'

const MOST_MATCHES = 30
/** A name says more than the folders before it. */
const PATH_WEIGHT = 0.9

export interface MentionMatch extends Mention {
  /** Where it is. */
  readonly detail: string
  /** Higher is better. */
  readonly score: number
  /** It names one message of a session. */
  readonly isMessage?: boolean
}

interface FileTarget {
  readonly path: string
  readonly name: string
}

/** Finds the files and folders of one listing that fit what was typed, the likeliest first. */
export function createFileFinder(files: readonly string[]): (query: string) => MentionMatch[] {
  const all = withFolders(files)
  const targets = fuzzysort.snapshot<FileTarget>(
    all.map((path) => ({ path, name: nameOf(path) })),
    { keys: ['name', 'path'] },
  )
  return (query) => {
    if (!query)
      return byDepth(all)
        .slice(0, MOST_MATCHES)
        .map((path) => toMatch(path, 0))
    const found = fuzzysort.go(query, targets, {
      limit: MOST_MATCHES,
      scoreFn: ([name, path]) => Math.max(name?.score ?? 0, (path?.score ?? 0) * PATH_WEIGHT),
    })
    const isNamed = createNameTest(query)
    const named = byDepth(all.filter(isNamed)).map((path) => toMatch(path, 1))
    const others = found.filter(({ obj }) => !isNamed(obj.path)).map(({ obj, score }) => toMatch(obj.path, score))
    return [...named, ...others].slice(0, MOST_MATCHES)
  }
}

function withFolders(files: readonly string[]): readonly string[] {
  const all = new Set<string>()
  for (const file of files) {
    for (let end = file.indexOf('/'); end > 0; end = file.indexOf('/', end + 1)) all.add(file.slice(0, end + 1))
    all.add(file)
  }
  return [...all]
}

/** What lies at the top of the folder first, files before folders. */
function byDepth(paths: readonly string[]): string[] {
  const depthOf = (path: string) => path.split('/').length
  return paths.toSorted(
    (a, b) =>
      depthOf(a) - depthOf(b) || Number(isFolder(a)) - Number(isFolder(b)) || a.length - b.length || a.localeCompare(b),
  )
}

const isFolder = (path: string) => path.endsWith('/')
const nameOf = (path: string) => path.split('/').findLast(Boolean) ?? path

function toMatch(path: string, score: number): MentionMatch {
  const mention = toMention(path)
  return { ...mention, detail: path.slice(0, -mention.label.length), score }
}

/** Folders end with a slash. */
export function toMention(path: string): Mention {
  const label = nameOf(path)
  return isFolder(path) ? { kind: 'dir', path, label: `${label}/` } : { kind: 'file', path, label }
}
