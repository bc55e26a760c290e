import type { Dirent } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { isReviewSensitiveCredentialPath } from '../../../foundation/sensitivePaths'

/** Each makes the start of every command some milliseconds longer. */
const MAX_SECRETS = 300
const MAX_FOLDERS = 10_000
const FOLDERS_AT_ONCE = 32
/** What is installed there, everybody can have. */
const INSTALLED = new Set(['node_modules', '.venv', 'venv', 'site-packages'])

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

async function findIn(root: string): Promise<readonly string[]> {
  const found: string[] = []
  const waiting = ['']
  for (let seen = 0; waiting.length; ) {
    const folders = waiting.splice(0, FOLDERS_AT_ONCE)
    seen += folders.length
    // Nobody could tell what else a review would get to see.
    if (seen > MAX_FOLDERS)
      throw new Error(`The folder ${root} is too large to keep its keys and passwords from a review.`)
    const contents = await Promise.all(folders.map((folder) => readFolder(path.join(root, folder))))
    for (const [index, entries] of contents.entries()) {
      for (const entry of entries) {
        const name = `${folders[index]}${entry.name}`
        if (isReviewSensitiveCredentialPath(entry.isDirectory() ? `${name}/any` : name))
          found.push(path.join(root, name))
        else if (entry.isDirectory() && !INSTALLED.has(entry.name)) waiting.push(`${name}/`)
      }
    }
    if (found.length > MAX_SECRETS)
      throw new Error(`The folder ${root} holds too many files for keys and passwords to keep them from a review.`)
  }
  return found
}

const readFolder = (folder: string): Promise<Dirent[]> => fs.readdir(folder, { withFileTypes: true }).catch(() => [])
