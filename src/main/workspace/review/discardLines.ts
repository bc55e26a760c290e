import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import { bytesOfText, textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import type { DiffHunk, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import type { LineSelection } from './partialPatch'
import { type Repository, resolveRepoContainedRealPath } from './repository'
import type { FileChange } from './repositoryChanges'

/**
 * Takes chosen changes back in the file itself; git would write all of its line ends anew. False, with nothing done, where
 * the diff shows something else than what lies in the file, as behind a filter: only git knows the way back from there.
 */
export async function discardLines(
  { root }: Repository,
  { path, isLink }: FileChange,
  { hunks }: ReviewFileDiff,
  selection: LineSelection,
): Promise<boolean> {
  if (isLink) return false
  const place = await resolveRepoContainedRealPath(root, path)
  const lines = textOfBytes(await fs.readFile(place)).split(/(?<=\n)/)
  // From the end on, so that the numbers of the lines before stay right.
  for (const hunk of hunks.toReversed()) {
    const chosen = selection.get(hunk.index)
    if (!chosen?.size) continue
    const left = takeBack(hunk, chosen, lines)
    if (!left) return false
    lines.splice(hunk.newStart - 1, hunk.newLines, ...left)
  }
  const end = lines[0]?.endsWith('\r\n') ? '\r\n' : '\n'
  const text = lines.map((line, at) => (at === lines.length - 1 || line.endsWith('\n') ? line : line + end)).join('')
  await replaceFile(place, bytesOfText(text))
  return true
}

/** What stays of the hunk's lines, each as it lies in the file. Null when other lines lie there, or none. */
function takeBack(hunk: DiffHunk, chosen: ReadonlySet<number>, lines: readonly string[]): readonly string[] | null {
  if (!hunk.newLines) return null
  const lineOf = ({ newLineNumber }: { readonly newLineNumber: number | null }) => lines[(newLineNumber ?? 0) - 1]
  // Git may store line ends without the carriage returns that they have here.
  const end = hunk.lines.some((line) => lineOf(line) === `${line.content}\r\n`) ? '\r\n' : '\n'
  const left: string[] = []
  for (const line of hunk.lines) {
    const { type, index, content, noTrailingNewLine } = line
    if (type === 'delete') {
      if (chosen.has(index)) left.push(noTrailingNewLine ? content : content + end)
      continue
    }
    const present = lineOf(line)
    if (present === undefined || withoutEnd(present) !== withoutEnd(`${content}\n`)) return null
    if (type === 'context' || !chosen.has(index)) left.push(present)
  }
  return left
}

const withoutEnd = (line: string) => line.replace(/\r?\n$/, '')

async function replaceFile(place: Buffer, content: Uint8Array): Promise<void> {
  const mode = (await fs.stat(place)).mode & 0o7777
  const temporary = Buffer.concat([place, Buffer.from(`.${randomUUID()}.tmp`)])
  try {
    await fs.writeFile(temporary, content, { flag: 'wx', mode })
    await fs.chmod(temporary, mode)
    await fs.rename(temporary, place)
  } finally {
    await fs.rm(temporary, { force: true })
  }
}
