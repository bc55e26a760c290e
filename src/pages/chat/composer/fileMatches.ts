import type { Mention } from './editor/commands'

/** The files and folders that fit what was typed, the likeliest first. */
export function findFiles(files: readonly string[], query: string, limit = 30): Mention[] {
  const wanted = query.toLowerCase()
  const scored = withFolders(files).flatMap((path) => {
    const score = fitness(path.toLowerCase(), wanted)
    return score === undefined ? [] : [{ path, score }]
  })
  return scored
    .sort(
      (a, b) =>
        a.score - b.score ||
        Number(isFolder(a.path)) - Number(isFolder(b.path)) ||
        a.path.length - b.path.length ||
        a.path.localeCompare(b.path),
    )
    .slice(0, limit)
    .map(({ path }) => toMention(path))
}

function withFolders(files: readonly string[]): Iterable<string> & readonly string[] {
  const all = new Set<string>()
  for (const file of files) {
    for (let end = file.indexOf('/'); end > 0; end = file.indexOf('/', end + 1)) all.add(file.slice(0, end + 1))
    all.add(file)
  }
  return [...all]
}

/** Lower is better: the name from its start, the name, the path. */
function fitness(path: string, wanted: string): number | undefined {
  const name = path.slice(path.lastIndexOf('/', path.length - 2) + 1)
  if (!wanted) return path.split('/').length
  if (name.startsWith(wanted)) return 0
  if (name.includes(wanted)) return 1
  return path.includes(wanted) ? 2 : undefined
}

const isFolder = (path: string) => path.endsWith('/')

/** Folders end with a slash. */
export function toMention(path: string): Mention {
  const label = path.split('/').findLast(Boolean) ?? path
  return isFolder(path) ? { kind: 'dir', path, label: `${label}/` } : { kind: 'file', path, label }
}
