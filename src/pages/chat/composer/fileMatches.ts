import * as fuzzysort from 'fuzzysort'
import type { Mention } from './editor/commands'

const MOST_MATCHES = 30
/** A name says more than the folders before it. */
const PATH_WEIGHT = 0.9

interface FileTarget {
  readonly path: string
  readonly name: string
}

/** Finds the files and folders of one listing that fit what was typed, the likeliest first. */
export function createFileFinder(files: readonly string[]): (query: string) => Mention[] {
  const all = withFolders(files)
  const targets = fuzzysort.snapshot<FileTarget>(
    all.map((path) => ({ path, name: nameOf(path) })),
    { keys: ['name', 'path'] },
  )
  return (query) => {
    if (!query) return byDepth(all).slice(0, MOST_MATCHES).map(toMention)
    const found = fuzzysort.go(query, targets, {
      limit: MOST_MATCHES,
      scoreFn: ([name, path]) => Math.max(name?.score ?? 0, (path?.score ?? 0) * PATH_WEIGHT),
    })
    return found.map(({ obj }) => toMention(obj.path))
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

/** Folders end with a slash. */
export function toMention(path: string): Mention {
  const label = nameOf(path)
  return isFolder(path) ? { kind: 'dir', path, label: `${label}/` } : { kind: 'file', path, label }
}
