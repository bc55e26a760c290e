import type { DiffHunk, DiffKind, DiffLine, DiffSource, ReviewFileDiff } from './fileDiff'
import { parseDiffGit, unquoteGitPathToken } from './gitPaths'
import { type RawDiffMeta, splitRawPart } from './rawRecords'

export interface ParseDiffOptions {
  readonly source: DiffSource
  /** Makes the ids of different comparisons different: the base of a branch. */
  readonly idPrefix?: string
  /** For a patch that comes without its raw record. */
  readonly pathHint?: string
  readonly oldPathHint?: string | null
  readonly kind?: DiffKind
  readonly size?: number | null
  readonly isSubmodule?: boolean
  readonly isUntracked?: boolean
  readonly hasConflict?: boolean
  readonly version?: string | null
}

const FILE_START = 'diff --git '

/** Every file of the output of `git diff --patch-with-raw -z`, in its order. Plain patches are read, too. */
export function parseGitDiffs(text: string, options: ParseDiffOptions): readonly ReviewFileDiff[] {
  return splitGitDiffs(text).map((block) => parseGitDiff(block, options))
}

/** One text for each file: its raw record, where there is one, and its patch. */
export function splitGitDiffs(text: string): readonly string[] {
  const { metas, rest } = splitRawPart(text)
  const byPath = new Map<string, RawDiffMeta>()
  for (const meta of metas) {
    if (meta.path !== null) byPath.set(meta.path, meta)
  }
  for (const meta of metas) {
    if (meta.oldPath !== null && !byPath.has(meta.oldPath)) byPath.set(meta.oldPath, meta)
  }
  const blocks: { readonly path: string | null; patch: string }[] = []
  for (const patch of cutBefore(rest, FILE_START)) {
    const path = pathsOfPatch(patch).path
    const previous = blocks.at(-1)
    // A file that became a link, or the reverse, comes in two patches: one takes it away, one brings it back.
    if (previous && path !== null && previous.path === path) previous.patch += patch
    else blocks.push({ path, patch })
  }
  const isPaired = metas.length === blocks.length
  return blocks.map(({ path, patch }, at) => {
    const meta = (path !== null ? byPath.get(path) : undefined) ?? (isPaired ? metas[at] : undefined)
    return (meta?.rawHeader ?? '') + patch
  })
}

/** One file's raw record and patch. What is missing is taken from the hints. */
export function parseGitDiff(block: string, options: ParseDiffOptions): ReviewFileDiff {
  const { metas, rest: rawPatch } = splitRawPart(block)
  const meta = metas[0]
  const header = headerOf(rawPatch)
  const named = pathsOfPatch(rawPatch)
  const path = meta?.path ?? named.path ?? options.pathHint ?? ''
  const isMoved = /^(?:rename|copy) from /m.test(header)
  const oldPath = meta ? meta.oldPath : isMoved ? named.oldPath : (options.oldPathHint ?? null)
  const hunks = parseHunks(rawPatch)
  const index = /^index ([0-9a-f]+)\.\.([0-9a-f]+)(?: (\d+))?$/m.exec(header)
  const isBinary = options.kind === 'binary' || /^(?:Binary files .* differ|GIT binary patch)$/m.test(header)
  const kind = isBinary ? 'binary' : (options.kind ?? 'text')
  return {
    id: diffId(options.source, path, options.idPrefix),
    source: options.source,
    path,
    oldPath,
    status: options.isUntracked ? 'untracked' : (meta?.status ?? statusOfHeader(header)),
    kind,
    size: options.size ?? null,
    additions: countLines(hunks, 'add'),
    deletions: countLines(hunks, 'delete'),
    isBinary,
    isSubmodule: options.isSubmodule ?? false,
    isTooLarge: kind === 'too-large',
    hasConflict: options.hasConflict ?? false,
    mode: {
      old: known(/^(?:old mode|deleted file mode) (\d+)$/m.exec(header)?.[1] ?? meta?.oldMode ?? index?.[3]),
      new: known(/^(?:new mode|new file mode) (\d+)$/m.exec(header)?.[1] ?? meta?.newMode ?? index?.[3]),
    },
    // The record of a file that is not in the index yet has zeros; the patch knows what the content would be.
    index: {
      oldOid: known(meta?.oldOid) ?? known(index?.[1]),
      newOid: known(meta?.newOid) ?? known(index?.[2]),
    },
    rawHeader: meta?.rawHeader ?? '',
    rawPatch,
    hunks,
    error: null,
    version: options.version ?? null,
  }
}

export function diffId(source: DiffSource, path: string, prefix?: string): string {
  return prefix === undefined ? `${source}:${path}` : `${source}:${prefix}:${path}`
}

/** Pieces of the text that begin with a line which begins so; what stands before the first is left out. */
function cutBefore(text: string, start: string): readonly string[] {
  const pieces: string[] = []
  let from = text.startsWith(start) ? 0 : text.indexOf(`\n${start}`) + 1 || -1
  while (from >= 0) {
    const next = text.indexOf(`\n${start}`, from) + 1 || -1
    pieces.push(text.slice(from, next < 0 ? undefined : next))
    from = next
  }
  return pieces
}

function headerOf(patch: string): string {
  const hunks = patch.indexOf('\n@@ ')
  return hunks < 0 ? patch : patch.slice(0, hunks)
}

/** The lines that name one path alone are clearer than the first, which has two. */
function pathsOfPatch(patch: string) {
  const header = headerOf(patch)
  const line = (name: string) => new RegExp(`^${name} (.+)$`, 'm').exec(header)?.[1]
  const from = line('(?:rename|copy) from')
  const to = line('(?:rename|copy) to')
  if (from && to) return { oldPath: unquoteGitPathToken(from), path: unquoteGitPathToken(to) }
  return parseDiffGit(header.split('\n', 1)[0] ?? '')
}

function statusOfHeader(header: string): ReviewFileDiff['status'] {
  if (/^deleted file mode /m.test(header)) return /^new file mode /m.test(header) ? 'modified' : 'deleted'
  if (/^new file mode /m.test(header)) return 'added'
  if (/^rename from /m.test(header)) return 'renamed'
  return /^copy from /m.test(header) ? 'copied' : 'modified'
}

function parseHunks(patch: string): readonly DiffHunk[] {
  const hunks: DiffHunk[] = []
  let at = patch.startsWith('@@ ') ? 0 : patch.indexOf('\n@@ ') + 1 || patch.length
  while (at < patch.length) {
    const end = lineEnd(patch, at)
    const head = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@ ?(.*)$/s.exec(patch.slice(at, end))
    at = end + 1
    if (!head) continue
    const [, oldStart, oldLines = '1', newStart, newLines = '1', section = ''] = head
    const lines: DiffLine[] = []
    let oldLine = Number(oldStart)
    let newLine = Number(newStart)
    const oldEnd = oldLine + Number(oldLines)
    const newEnd = newLine + Number(newLines)
    while (at < patch.length && (oldLine < oldEnd || newLine < newEnd || patch[at] === '\\')) {
      const stop = lineEnd(patch, at)
      const sign = patch[at]
      const content = patch.slice(at + 1, stop)
      at = stop + 1
      if (sign === '\\') {
        const last = lines.pop()
        if (last) lines.push({ ...last, noTrailingNewLine: true })
        continue
      }
      const type = sign === '+' ? 'add' : sign === '-' ? 'delete' : 'context'
      lines.push({
        index: lines.length,
        type,
        content,
        oldLineNumber: type === 'add' ? null : oldLine++,
        newLineNumber: type === 'delete' ? null : newLine++,
        selectable: type !== 'context',
        noTrailingNewLine: false,
      })
    }
    hunks.push({
      index: hunks.length,
      oldStart: Number(oldStart),
      oldLines: Number(oldLines),
      newStart: Number(newStart),
      newLines: Number(newLines),
      section,
      lines,
      selectableLines: lines.flatMap(({ selectable, index }) => (selectable ? index : [])),
    })
  }
  return hunks
}

function lineEnd(text: string, from: number): number {
  const end = text.indexOf('\n', from)
  return end < 0 ? text.length : end
}

function countLines(hunks: readonly DiffHunk[], type: DiffLine['type']): number {
  return hunks.reduce(
    (sum, { lines }) => sum + lines.reduce((count, line) => count + (line.type === type ? 1 : 0), 0),
    0,
  )
}

/** Modes and blobs that are not there are written as zeros. */
function known(value: string | null | undefined): string | null {
  return value && !/^0+$/.test(value) ? value : null
}
