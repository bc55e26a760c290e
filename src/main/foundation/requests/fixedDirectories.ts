import type { Stats } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../errorCode'

// The directories that the storage settings show: they are opened and measured, never followed through links.

const CREATION_ATTEMPTS = 3

export interface FixedDirectoryStats {
  readonly bytes: number
  readonly fileCount: number
}

/** Opens the directory and makes it first when it is missing; false when something else stands there. */
export async function openOrCreateFixedDirectory(
  directory: string,
  isOwnerCurrent: () => boolean,
  open: (directory: string) => Promise<string>,
): Promise<boolean> {
  const assertOwner = () => {
    if (!isOwnerCurrent()) throw new Error('fixed directory owner changed before open')
  }
  let status = await lstatOrNull(directory)
  for (let attempt = 0; !status && attempt < CREATION_ATTEMPTS; attempt++) {
    assertOwner()
    await fs.mkdir(directory, { recursive: true })
    status = await lstatOrNull(directory)
  }
  if (!status?.isDirectory()) return false
  assertOwner()
  const fault = await open(directory)
  if (!fault) return true
  if (!(await lstatOrNull(directory))) return false
  throw new Error(fault)
}

/** The regular files below the directory. What vanishes meanwhile counts as empty. */
export async function getFixedDirectoryStats(directory: string): Promise<FixedDirectoryStats> {
  let bytes = 0
  let fileCount = 0
  const waiting = [directory]
  if (!(await lstatOrNull(directory))?.isDirectory()) return { bytes, fileCount }
  for (let current = waiting.pop(); current !== undefined; current = waiting.pop()) {
    for (const entry of await listOrNone(current)) {
      const name = path.join(current, entry.name)
      if (entry.isDirectory()) waiting.push(name)
      else {
        const status = await lstatOrNull(name)
        if (!status?.isFile()) continue
        bytes += status.size
        fileCount++
      }
    }
  }
  return { bytes, fileCount }
}

async function lstatOrNull(name: string): Promise<Stats | null> {
  try {
    return await fs.lstat(name)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

async function listOrNone(directory: string) {
  try {
    return await fs.readdir(directory, { withFileTypes: true })
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  }
}
