/*
 * Flattens the names and the matches by file into one list of rows. Files are sorted by path and
 * their lines by number, since matches are stored in the order they arrive.
 */
import type { SearchMatch } from '@marnu/maker-shared/channels'
import type { FileSearch } from './useFileSearch'

/**
 * One path can be both a name and a file with matches, so the key begins with the kind or with a
 * line number.
 */
export type SearchRow = { readonly key: string; readonly relPath: string } & (
  | { readonly kind: 'name' }
  | { readonly kind: 'file'; readonly count: number; readonly isCollapsed: boolean }
  | { readonly kind: 'match'; readonly match: SearchMatch }
)

/** Names first, then the files with matches in their text, each with its lines. */
export function searchRows({ names, text }: FileSearch, collapsed: ReadonlySet<string>): readonly SearchRow[] {
  // Spreading the map makes a new array, so sorting leaves the search's snapshot alone.
  const files = [...text.matches].sort(([a], [b]) => (a < b ? -1 : 1))
  return [
    ...names.map((relPath): SearchRow => ({ kind: 'name', key: `name ${relPath}`, relPath })),
    ...files.flatMap(([relPath, matches]): readonly SearchRow[] => {
      const isCollapsed = collapsed.has(relPath)
      const lines = matches
        .toSorted((a, b) => a.lineNumber - b.lineNumber)
        .map((match): SearchRow => ({ kind: 'match', key: `${match.lineNumber} ${relPath}`, relPath, match }))
      // The count covers all matches, even while the lines are folded away.
      return [
        { kind: 'file', key: `file ${relPath}`, relPath, count: matches.length, isCollapsed },
        ...(isCollapsed ? [] : lines),
      ]
    }),
  ]
}
