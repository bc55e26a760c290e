import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'

const MAX_FILES = 100_000
const MAX_BYTES = 1024 ** 3
/** So many files are read at once. */
const PARALLEL = 32

export interface Tree {
  readonly root: string
  /** It came from elsewhere: none of its links may lead out of it. */
  readonly isClosed: boolean
}

interface TreeFile {
  /** Where it stands, as seen from the root. */
  readonly name: string
  readonly path: string
  /** Changes whenever somebody writes to the file. */
  readonly mark: string
  readonly link?: string
}

/** There is more than could be looked at, or a link leads out. */
export class UnfitTreeError extends Error {}

/** All files that a package can reach, in a fixed order. What links of the user's own folders lead to belongs to them. */
export async function listTree({ root, isClosed }: Tree): Promise<readonly TreeFile[]> {
  const realRoot = await fs.realpath(root)
  const roots = [realRoot]
  const files: TreeFile[] = []
  let count = 0
  let bytes = 0

  async function look(file: string): Promise<readonly TreeFile[]> {
    const stat = await fs.lstat(file)
    const name = path.relative(realRoot, file)
    if (stat.isDirectory()) return lookInto(file)
    if (stat.isSymbolicLink()) return [{ name, path: file, mark: '', link: await fs.readlink(file) }]
    if (!stat.isFile()) return []
    count += 1
    bytes += stat.size
    if (count > MAX_FILES || bytes > MAX_BYTES) throw new UnfitTreeError('the package is too large')
    return [{ name, path: file, mark: markOf(stat) }]
  }

  async function lookInto(folder: string): Promise<readonly TreeFile[]> {
    // What git notes for itself changes without the package.
    const names = (await fs.readdir(folder)).filter((name) => name !== '.git').sort()
    return (await Promise.all(names.map((name) => look(path.join(folder, name))))).flat()
  }

  for (const next of roots) {
    const found = await look(next)
    files.push(...found)
    for (const { path: file, link } of found) {
      const target = link === undefined ? undefined : await fs.realpath(file).catch(() => undefined)
      if (!target || roots.some((known) => isWithin(known, target))) continue
      if (isClosed) throw new UnfitTreeError(`a link leads out of the package: ${file}`)
      roots.push(target)
    }
  }
  return files
}

/** Cheap. The same mark means that nobody has written to the files. */
export const markOfFiles = (files: readonly TreeFile[]) =>
  hashOf(files.map(({ name, mark, link }) => [name, mark, link]))

/** The same for the same content, wherever it lies. */
export async function fingerprintOf(files: readonly TreeFile[]): Promise<string> {
  const contents: string[] = []
  for (let start = 0; start < files.length; start += PARALLEL) {
    contents.push(...(await Promise.all(files.slice(start, start + PARALLEL).map(contentOf))))
  }
  return hashOf(files.map(({ name }, index) => [name, contents[index]]))
}

async function contentOf({ path: file, link }: TreeFile): Promise<string> {
  if (link !== undefined) return `-> ${link}`
  return createHash('sha256')
    .update(await fs.readFile(file))
    .digest('base64url')
}

const hashOf = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex')

/** Nobody can set back the time of the last change, other than that of the last write. */
const markOf = ({ ino, size, mtimeMs, ctimeMs }: Stats) => [ino, size, mtimeMs, ctimeMs].join(' ')
