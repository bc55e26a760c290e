import { createNameTest } from '../../../common/exactName'
import { nameOf } from '../filePaths'

/**
 * The files whose names fit a query, the likeliest first. One look at each name is enough, so that 50,000 of them don't hold
 * up the typing.
 */
export function findNames(files: readonly string[], query: string, most: number): readonly string[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const [first] = words
  if (first === undefined) return []
  const isNamed = createNameTest(query)
  /** From the best kind of match to the weakest. */
  const found: string[][] = [[], [], [], [], [], []]
  for (const path of files) {
    const rank = isNamed(path) ? 0 : rankOf(path.toLowerCase(), words, first)
    if (rank !== undefined) found[rank]?.push(path)
  }
  const best: string[] = []
  for (const group of found) {
    if (best.length < most) best.push(...group.sort(byLength).slice(0, most - best.length))
  }
  return best
}

function rankOf(path: string, words: readonly string[], first: string): number | undefined {
  if (!words.every((word) => path.includes(word))) return words.length === 1 && isSpelledIn(path, first) ? 5 : undefined
  const name = nameOf(path)
  if (name === first || name.startsWith(`${first}.`)) return 1
  if (name.startsWith(first)) return 2
  return name.includes(first) ? 3 : 4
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
