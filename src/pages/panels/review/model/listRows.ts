import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { FILE_ROWS_OPEN_AT_FIRST, ROWS_OPEN_AT_FIRST } from '../limits'
import { countDiffRows, diffRows, type ReviewDiffRow, type ViewMode } from './diffRows'
import { richPreviewRefusal, showsPictures } from './preview'
import type { ReviewFile, ReviewSection } from './reviewSections'

interface FileRowBase {
  readonly key: string
  readonly section: ReviewSection
  readonly file: ReviewFile
  /** What is known of the file by now. */
  readonly diff: ReviewFileDiff
}

/** One line of the panel's long list. */
export type ListRow =
  | { readonly kind: 'section'; readonly key: string; readonly section: ReviewSection }
  /** Files that are not listed because there are too many. */
  | { readonly kind: 'rest'; readonly key: string; readonly section: ReviewSection; readonly count: number }
  | (FileRowBase & { readonly kind: 'file'; readonly isOpen: boolean })
  | (FileRowBase & { readonly kind: 'diff'; readonly row: ReviewDiffRow })
  /** Something stands in place of the lines. */
  | (FileRowBase & { readonly kind: 'instead'; readonly what: 'reading' | 'failed' | 'pictures' | 'document' | 'note' })

export type FileRead = { readonly state: 'reading' } | { readonly state: 'failed' } | ReviewFileDiff

export interface ListOptions {
  readonly viewMode: ViewMode
  readonly showsDocuments: boolean
  readonly isOpen: (file: ReviewFile) => boolean
  readonly readOf: (file: ReviewFile) => FileRead | undefined
}

/** The whole list. A heading stands only where there are several sections, or where it has actions. */
export function listRows(sections: readonly ReviewSection[], options: ListOptions): readonly ListRow[] {
  const rows: ListRow[] = []
  for (const section of sections) {
    if (section.id === 'staged' || section.id === 'unstaged') {
      rows.push({ kind: 'section', key: section.id, section })
    }
    for (const file of section.files) {
      const isOpen = options.isOpen(file)
      const read = file.isListedOnly ? options.readOf(file) : file.diff
      const diff = read && 'hunks' in read ? withCounts(read, file.diff) : file.diff
      const base = { section, file, diff }
      rows.push({ ...base, kind: 'file', key: file.key, isOpen })
      if (!isOpen) continue
      const instead = (what: Extract<ListRow, { kind: 'instead' }>['what']) =>
        rows.push({ ...base, kind: 'instead', key: `${file.key} ${what}`, what })
      if (!read || 'state' in read) instead(read?.state ?? 'reading')
      else if (showsPictures(diff)) instead('pictures')
      else if (richPreviewRefusal(diff, options.showsDocuments) === null) instead('document')
      else if (!diff.hunks.length) instead('note')
      else {
        for (const row of diffRows(diff.hunks, options.viewMode)) {
          rows.push({ ...base, kind: 'diff', key: `${file.key} ${row.key}`, row })
        }
      }
    }
    const count = section.fileCount - section.files.length
    if (count > 0) rows.push({ kind: 'rest', key: `${section.id} rest`, section, count })
  }
  return rows
}

/** A diff that is not shown has no counts, but the list of files had them. */
function withCounts(diff: ReviewFileDiff, { additions, deletions }: ReviewFileDiff): ReviewFileDiff {
  return diff.hunks.length ? diff : { ...diff, additions, deletions }
}

/** The files that are open before the user has chosen: as many as are read without losing the overview. */
export function filesOpenAtFirst(sections: readonly ReviewSection[]): ReadonlySet<string> {
  const open = new Set<string>()
  let left = ROWS_OPEN_AT_FIRST
  for (const { files } of sections) {
    for (const { key, diff, isListedOnly } of files) {
      if (left <= 0) return open
      if (isListedOnly) continue
      const rows = countDiffRows(diff.hunks, 'unified', FILE_ROWS_OPEN_AT_FIRST)
      if (rows > FILE_ROWS_OPEN_AT_FIRST || rows > left) continue
      open.add(key)
      left -= Math.max(rows, 1)
    }
  }
  return open
}
