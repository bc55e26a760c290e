import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { detectSensitivePath } from '../../../foundation/sensitivePaths'

/** Each makes the start of every command some milliseconds longer. */
const MAX_SECRETS = 300
const MAX_FOLDERS = 10_000
const FOLDERS_AT_ONCE = 32
/** What is installed there, everybody can have. */
const INSTALLED = new Set(['node_modules', '.venv', 'venv', 'site-packages'])

const isKept = (name: string) => detectSensitivePath(name, { excludeCredentialConfigDirs: true }) !== undefined

/**
 * Where keys and passwords lie in the folders that a review may read, by their real paths. Told as patterns, Codex would
 * look for them before each command, and run none any more once it finds too many.
 */
export async function findKeptFromReview(folders: readonly string[]): Promise<readonly string[]> {
  const found = (await Promise.all(folders.map(findIn))).flat()
  // Of a link the sandbox can only keep what it leads to.
  const [roots, places] = await Promise.all([folders, found].map(realPlaces))
  // The folders themselves are the user's choice, whatever they lie in.
  return [...new Set(places)].filter((place) => !roots?.some((root) => isWithin(place, root)))
}

async function realPlaces(places: readonly string[]): Promise<readonly string[]> {
  const real = await Promise.all(places.map((place) => fs.realpath(place).catch(() => undefined)))
  return real.flatMap((place) => place ?? [])
}

/** Level by level, so that the nearest are there when a bound is reached. */
async function findIn(root: string): Promise<readonly string[]> {
  const found: string[] = []
  const waiting = ['']
  for (let seen = 0; seen < MAX_FOLDERS && found.length < MAX_SECRETS; seen += FOLDERS_AT_ONCE) {
    const folders = waiting.splice(0, FOLDERS_AT_ONCE)
    if (!folders.length) break
    const contents = await Promise.all(folders.map((folder) => readFolder(path.join(root, folder))))
    for (const [index, entries] of contents.entries()) {
      for (const entry of entries) {
        const name = `${folders[index]}${entry.name}`
        if (isKept(entry.isDirectory() ? `${name}/any` : name)) found.push(path.join(root, name))
        else if (entry.isDirectory() && !INSTALLED.has(entry.name)) waiting.push(`${name}/`)
      }
    }
  }
  return found.slice(0, MAX_SECRETS)
}

const readFolder = (folder: string): Promise<Dirent[]> => fs.readdir(folder, { withFileTypes: true }).catch(() => [])
