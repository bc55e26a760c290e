import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type FileList, type ListBounds, listGitFiles } from './gitFiles'
import { LISTING_FRESH_MS, LISTING_TIME_LIMIT_MS, MAX_KNOWN_LISTINGS, MAX_LISTED_FILES } from './limits'

export type ListAllFiles = (folder: string) => Promise<FileList>

/** Lists the files below a folder by their paths within it. Whoever asks again at once gets the same list. */
export function createFileLister(now: () => number = Date.now): ListAllFiles {
  const known = new BoundedMap<string, { readonly list: Promise<FileList>; freshUntil: number }>(MAX_KNOWN_LISTINGS)
  return (folder) => {
    const present = known.get(folder)
    if (present && now() < present.freshUntil) return present.list
    const entry = { list: readFileList(folder), freshUntil: Number.POSITIVE_INFINITY }
    known.set(folder, entry)
    const settle = (lifetime: number) => () => {
      entry.freshUntil = now() + lifetime
    }
    entry.list.then(settle(LISTING_FRESH_MS), settle(0))
    return entry.list
  }
}

async function readFileList(folder: string): Promise<FileList> {
  const bounds = { maxFiles: MAX_LISTED_FILES, signal: AbortSignal.timeout(LISTING_TIME_LIMIT_MS) }
  const fromGit = await listGitFiles(folder, bounds)
  // Nothing at all: the folder itself is one that its repository ignores.
  return fromGit?.files.length ? fromGit : walkFiles(folder, bounds)
}

/** Folders that are full of files that nobody has written or wants to name. */
export const UNWANTED_FOLDERS = new Set([
  '.git',
  '.hg',
  '.svn',
  '.jj',
  'node_modules',
  'bower_components',
  '__pycache__',
  '.venv',
  'venv',
  '.tox',
  '.mypy_cache',
  '.pytest_cache',
  '.gradle',
  '.cache',
  '.next',
  '.nuxt',
  '.turbo',
])
const FOLDERS_AT_ONCE = 32

/** Level by level, so that the nearest files are there when a bound is reached. Links are named, never followed. */
export async function walkFiles(root: string, { maxFiles, signal }: ListBounds): Promise<FileList> {
  const files: string[] = []
  let level = ['']
  // The folder itself has to be readable; what lies below may be closed.
  await fs.access(root)
  while (level.length) {
    const next: string[] = []
    for (let at = 0; at < level.length; at += FOLDERS_AT_ONCE) {
      if (signal.aborted || files.length >= maxFiles) return { files: files.slice(0, maxFiles), truncated: true }
      const folders = level.slice(at, at + FOLDERS_AT_ONCE)
      const contents = await Promise.all(folders.map((folder) => readFolder(path.join(root, folder))))
      for (const [index, entries] of contents.entries()) {
        for (const entry of entries) {
          const name = `${folders[index]}${entry.name}`
          if (entry.isFile() || entry.isSymbolicLink()) files.push(name)
          else if (entry.isDirectory() && !UNWANTED_FOLDERS.has(entry.name)) next.push(`${name}/`)
        }
      }
    }
    level = next
  }
  return { files: files.slice(0, maxFiles), truncated: files.length > maxFiles }
}

const readFolder = (folder: string): Promise<Dirent[]> => fs.readdir(folder, { withFileTypes: true }).catch(() => [])
