import { nameOf } from '../filePaths'

/**
 * The files whose names fit a query, the likeliest first. One look at each name is enough, so that 50,000 of them don't hold
 * up the typing.
 */
export function findNames(files: readonly string[], query: string, most: number): readonly string[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const [first] = words
  if (first === undefined) return []
  /** From the best kind of match to the weakest. */
  const found: string[][] = [[], [], [], [], []]
  for (const path of files) {
    const rank = rankOf(path.toLowerCase(), words, first)
    if (rank !== undefined) found[rank]?.push(path)
  }
  const best: string[] = []
  for (const group of found) {
    if (best.length < most) best.push(...group.sort(byLength).slice(0, most - best.length))
  }
  return best
}

function rankOf(path: string, words: readonly string[], first: string): number | undefined {
  if (!words.every((word) => path.includes(word))) return words.length === 1 && isSpelledIn(path, first) ? 4 : undefined
  const name = nameOf(path)
  if (name === first || name.startsWith(`${first}.`)) return 0
  if (name.startsWith(first)) return 1
  return name.includes(first) ? 2 : 3
}

/** Whether the letters are there in their order, as in "fpt" for "filePanel.tsx". */
function isSpelledIn(path: string, letters: string): boolean {
  let at = path.lastIndexOf('/')
  for (const letter of letters) {
    at = path.indexOf(letter, at + 1)
    if (at < 0) return false
  }
  return true
}

const byLength = (a: string, b: string) => a.length - b.length || (a < b ? -1 : 1)
