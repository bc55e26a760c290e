import fs from 'node:fs/promises'
import { textOfBytes } from '@marnu/maker-shared/diffs/byteText'
import { quoteGitPath } from '@marnu/maker-shared/diffs/gitPaths'
import { fileAddress, type Repository, readReviewWorktreePrefix } from './repository'

/**
 * The patch that adds a file which git doesn't know yet, or null for one that is no text. Written here, since there can
 * be hundreds of such files and git would have to be started for each. A link is shown as one and never followed.
 */
export async function readUntrackedPatch({ root }: Repository, path: string, maxBytes: number): Promise<string | null> {
  const address = fileAddress(root, path)
  const stat = await fs.lstat(address)
  const isLink = stat.isSymbolicLink()
  const content = isLink
    ? await fs.readlink(address, { encoding: 'buffer' })
    : await readReviewWorktreePrefix(root, path, maxBytes)
  if (content.includes(0)) return null
  const mode = isLink ? '120000' : stat.mode & 0o100 ? '100755' : '100644'
  const header = [
    `diff --git ${quoteGitPath(`a/${path}`)} ${quoteGitPath(`b/${path}`)}`,
    `new file mode ${mode}`,
    ...(content.length ? ['--- /dev/null', `+++ ${quoteGitPath(`b/${path}`)}`] : []),
    '',
  ].join('\n')
  if (!content.length) return header
  const text = textOfBytes(content)
  const isEnded = text.endsWith('\n')
  const lines = (isEnded ? text.slice(0, -1) : text).split('\n')
  const ending = isEnded ? '' : '\\ No newline at end of file\n'
  return `${header}@@ -0,0 +1,${lines.length} @@\n${lines.map((line) => `+${line}\n`).join('')}${ending}`
}
