import type { FileKind, FolderEntry } from '@marnu/maker-shared/channels'
import type { TreeSnapshot } from './FileTreeStore'

/** An entry that gets its name right now. */
export interface PendingEntry {
  /** The folder in which it will be made; "" for the working directory. */
  readonly parentRel: string
  readonly type: FileKind
}

export type TreeRow = { readonly key: string; readonly depth: number } & (
  | { readonly kind: 'entry'; readonly entry: FolderEntry }
  | { readonly kind: 'pending'; readonly pending: PendingEntry }
)

/** The tree as one flat list. A new entry stands first in its folder, also while that is closed. */
export function treeRows(
  { entries, expanded }: Pick<TreeSnapshot, 'entries' | 'expanded'>,
  pending: PendingEntry | null,
): readonly TreeRow[] {
  const rows: TreeRow[] = []
  const addFolder = (relPath: string, depth: number, isExpanded: boolean) => {
    if (pending?.parentRel === relPath) rows.push({ kind: 'pending', key: '/new', pending, depth })
    if (!isExpanded) return
    for (const entry of entries.get(relPath) ?? []) {
      rows.push({ kind: 'entry', key: entry.relPath, entry, depth })
      if (entry.type === 'directory') addFolder(entry.relPath, depth + 1, expanded.has(entry.relPath))
    }
  }
  addFolder('', 0, true)
  return rows
}
