import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { SkillError } from './refusal'

export const MAX_FILES = 1000
export const MAX_BYTES = 50 * 1024 * 1024
const MAX_DEPTH = 12

/** One file of a skill, wherever it comes from. */
export interface SkillFile {
  /** Within the skill, with "/". */
  readonly path: string
  readonly bytes: Uint8Array
  readonly isExecutable: boolean
}

/** What systems and tools leave behind, and no agent reads. */
export const isLeftover = (file: string): boolean =>
  file.split('/').some((name) => /^(?:\.git|\.svn|\.hg|\.DS_Store|__MACOSX|__pycache__|\._.*)$/i.test(name))

/** Everything in a folder, links followed as long as they stay in it. */
export async function readFiles(folder: string): Promise<readonly SkillFile[]> {
  const files: SkillFile[] = []
  let left = MAX_BYTES

  async function look(at: string, depth: number): Promise<void> {
    const entries = await fs.readdir(path.join(folder, at), { withFileTypes: true })
    for (const entry of entries) {
      const name = at ? `${at}/${entry.name}` : entry.name
      if (isLeftover(name)) continue
      if (entry.isDirectory()) {
        if (depth === MAX_DEPTH) throw new SkillError('too-large', name)
        await look(name, depth + 1)
      } else {
        if (files.length === MAX_FILES) throw new SkillError('too-large', name)
        const file = await readFile(name)
        left -= file.bytes.length
        files.push(file)
      }
    }
  }

  async function readFile(name: string): Promise<SkillFile> {
    const place = path.join(folder, name)
    const stats = await fs.stat(place).catch(() => undefined)
    // A pipe, a folder behind a link, or a link to nothing.
    if (!stats?.isFile()) throw new SkillError('unsafe', name)
    if (stats.size > left) throw new SkillError('too-large', name)
    const bytes = await readBoundedFileFollowLinks(place, left, { containWithin: folder })
    if (!bytes) throw new SkillError('unsafe', name)
    return { path: name, bytes, isExecutable: (stats.mode & 0o100) !== 0 }
  }

  await look('', 0)
  return files
}

/** Writes them into a folder that isn't there yet. */
export async function writeFiles(folder: string, files: readonly SkillFile[]): Promise<void> {
  await fs.mkdir(folder, { recursive: true })
  for (const file of files) {
    const place = path.join(folder, file.path)
    await fs.mkdir(path.dirname(place), { recursive: true })
    await fs.writeFile(place, file.bytes, { flag: 'wx', mode: file.isExecutable ? 0o755 : 0o644 })
  }
}

/** Stands for every byte and every name. */
export function fingerprintOf(files: readonly SkillFile[]): string {
  const hash = createHash('sha256')
  for (const file of files.toSorted((a, b) => (a.path < b.path ? -1 : 1))) {
    hash.update(`${file.path}\0${file.bytes.length}\0`).update(file.bytes)
  }
  return hash.digest('hex')
}
