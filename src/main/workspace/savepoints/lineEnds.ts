import fs from 'node:fs/promises'
import { bytesOfText } from '@marnu/maker-shared/diffs/byteText'
import type { GitOptions } from '../git'
import { fileAddress } from '../review/repository'
import type { IsolatedGit } from './isolatedGit'
import { STATUS_MAX_STDOUT_BYTES } from './limits'

/** More files than these are not named one by one. */
const MAX_NAMED = 500

interface IndexEntry {
  readonly id: string
  /** How long the file was that lay there when git last found it unchanged. */
  readonly size: number
}

/**
 * Git can keep a file with other line ends than it has on the disk, and takes it for unchanged all the same. Its index still
 * knows how long that file was: the ones written below `folder` get the line ends back that make them as long.
 */
export async function giveLineEndsBack(
  git: IsolatedGit,
  files: readonly string[],
  folder: string,
  { extraEnv }: Pick<GitOptions, 'extraEnv'>,
): Promise<void> {
  const [lying, written] = await Promise.all([readIndex(git, files), readIndex(git, files, { extraEnv })])
  for (const file of files) {
    const entry = lying.get(file)
    if (!entry?.size || entry.id !== written.get(file)?.id) continue
    const address = fileAddress(folder, file)
    const stat = await fs.lstat(address).catch(() => undefined)
    if (!stat?.isFile() || stat.size >= entry.size || stat.size * 2 < entry.size) continue
    const text = (await fs.readFile(address)).toString('latin1')
    const own = text.includes('\r') ? text : text.replaceAll('\n', '\r\n')
    if (own.length === entry.size) await fs.writeFile(address, own, 'latin1')
  }
}

async function readIndex(
  git: IsolatedGit,
  files: readonly string[],
  options: Pick<GitOptions, 'extraEnv'> = {},
): Promise<ReadonlyMap<string, IndexEntry>> {
  // A name that is no text can't be an argument.
  const named = files.filter((file) => Buffer.from(file).equals(bytesOfText(file)))
  const wanted = files.length > MAX_NAMED ? [] : named.map((file) => `:(top,literal)${file}`)
  if (files.length <= MAX_NAMED && !wanted.length) return new Map()
  const args = ['ls-files', '--stage', '--debug', '-z', '--', ...wanted]
  const listed = await git.run(args, { ...options, maxOutputBytes: STATUS_MAX_STDOUT_BYTES }).catch(() => '')
  // After each name stands what is known of the file, and then the next entry.
  const parts = listed.split('\0')
  return new Map(
    parts.slice(1).map((about, at) => {
      const before = parts[at] ?? ''
      const entry = at ? before.slice(before.indexOf('\n', before.indexOf('flags: ')) + 1) : before
      const tab = entry.indexOf('\t')
      const [, id = ''] = entry.slice(0, tab).split(' ')
      return [entry.slice(tab + 1), { id, size: Number(/size: (\d+)/.exec(about)?.[1] ?? 0) }]
    }),
  )
}
