import { parseGitDiff } from '@marnu/maker-shared/diffs/parseGitDiff'
import type { FileChange } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { applyHunks } from './applyHunks'
import type { TextFile } from './filePatch'

const MISSING: TextFile = { exists: false, text: '', mode: null }

/**
 * What the file was before this change. Codex changes files without waiting for the host, so the change may have been
 * made by the time the file is read. Undefined when that can't be told.
 */
export function stateBefore({ action, diff }: FileChange, read: TextFile): TextFile | undefined {
  const isPatch = /^@@/m.test(diff)
  if (action === 'add') return !isPatch && read.text === diff ? MISSING : read
  if (action === 'delete') return read.exists || isPatch ? read : { exists: true, text: diff, mode: 0o100644 }
  if (!read.exists) return undefined
  const { hunks } = parseGitDiff(`diff --git a/file b/file\n${diff}`, { source: 'commit' })
  if (applyHunks(read.text, hunks, false) !== null) return read
  const text = applyHunks(read.text, hunks, true)
  return text === null ? undefined : { ...read, text }
}
