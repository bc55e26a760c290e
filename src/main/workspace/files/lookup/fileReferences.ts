import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isNetworkPath, isWithin } from '@marnu/host-files/places'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { PathResolution } from '@marnu/maker-shared/channels'
import type { PathGuard } from '../../../foundation/requests'
import type { ListAllFiles } from './fileListing'
import { CACHE_CAP, CACHE_TTL_MS, MAX_CANDIDATES, MISSING_TTL_MS } from './limits'

export interface FileReferenceOptions {
  readonly listAllFiles: ListAllFiles
  readonly isPathAllowed: PathGuard
  readonly now?: () => number
}

export type ResolveReferences = (
  references: readonly string[],
  workspace: string,
) => Promise<ReadonlyMap<string, PathResolution>>

export const NOTHING_FOUND: PathResolution = { status: 'none', candidates: [] }

/**
 * Finds the files that an agent's text refers to. Answers are kept for a moment, so that a chat full of links doesn't
 * search the disk again and again.
 */
export function createReferenceResolver(options: FileReferenceOptions): ResolveReferences {
  const { listAllFiles, isPathAllowed, now = Date.now } = options
  const cache = new BoundedMap<string, { readonly result: PathResolution; readonly expires: number }>(CACHE_CAP)

  function remember(key: string, result: PathResolution) {
    const lifetime = result.status === 'none' ? MISSING_TTL_MS : CACHE_TTL_MS
    cache.set(key, { result, expires: now() + lifetime })
  }

  async function resolve(reference: string, workspace: string): Promise<PathResolution> {
    const target = safeDecodeHrefForLookup(reference)
    if (!target) return NOTHING_FOUND
    const found = await find(target, workspace)
    // A name may really hold "%20".
    return found.status === 'none' && target !== reference ? find(reference, workspace) : found
  }

  async function find(target: string, workspace: string): Promise<PathResolution> {
    const found = await findNamedPath(target, workspace, isPathAllowed)
    if (found) return found
    if (isFullPath(target)) return NOTHING_FOUND
    // A workspace that is gone has no files.
    const { files } = await listAllFiles(workspace).catch(() => ({ files: [] }))
    const candidates: string[] = []
    for (const file of findBySuffix(files, target)) {
      const place = path.join(workspace, file)
      if (isPathAllowed(place) && (await liesWithin(place, workspace))) candidates.push(place)
      if (candidates.length === MAX_CANDIDATES) break
    }
    if (!candidates.length) return NOTHING_FOUND
    return candidates.length === 1 ? { status: 'unique', candidates, kind: 'file' } : { status: 'multiple', candidates }
  }

  return async (references, workspace) => {
    const answers = [...new Set(references)].map(async (reference) => {
      const key = `${workspace}\0${reference}`
      const known = cache.get(key)
      if (known && now() < known.expires) return [reference, known.result] as const
      cache.delete(key)
      const result = await resolve(reference, workspace)
      remember(key, result)
      return [reference, result] as const
    })
    return new Map(await Promise.all(answers))
  }
}

/** Not the line behind a file's name, and not the letter of a drive. */
const SCHEME = /^[a-z][a-z\d+.-]+:(?!\d|$)/i
const isWindowsPath = (name: string) => /^(?:[a-z]:[\\/]|\\\\)/i.test(name)
const isFullPath = (name: string) => name.startsWith('/') || name.startsWith('~') || isWindowsPath(name)

/** The path in a link, or null when its encoding hides steps of the path that nobody can see. */
export function safeDecodeHrefForLookup(href: string): string | null {
  let decoded = href
  try {
    decoded = decodeURIComponent(href)
  } catch {
    // A name with a plain percent sign.
  }
  const count = (text: string, sign: string) => text.split(sign).length
  const hidesSeparator = ['/', '\\'].some((sign) => count(href, sign) !== count(decoded, sign))
  if ((hidesSeparator && !isWindowsPath(decoded)) || SCHEME.test(decoded) || decoded.includes('\0')) return null
  const written = href.split(/[\\/]/)
  const hidesStep = decoded.split(/[\\/]/).some((step, index) => step === '..' && written[index] !== '..')
  return hidesStep ? null : decoded
}

/** The file or folder at the very path, or at what follows the workspace's own name in a path from elsewhere. */
async function findNamedPath(
  target: string,
  workspace: string,
  isPathAllowed: PathGuard,
): Promise<PathResolution | undefined> {
  const steps = target.split(/[\\/]/)
  const home = steps.lastIndexOf(path.basename(workspace))
  const full = target.startsWith('~/') ? path.join(os.homedir(), target.slice(2)) : target
  const places = [path.resolve(workspace, full)]
  if (home >= 0 && home < steps.length - 1) places.push(path.join(workspace, ...steps.slice(home + 1)))
  for (const [index, place] of places.entries()) {
    // The workspace itself may lie on another computer.
    if (index === 0 && isNetworkPath(target) && !isWithin(workspace, place)) continue
    const mayLieAnywhere = index === 0 && isFullPath(target)
    const status = await fs.stat(place).catch(() => null) // missing, or closed to the user
    if (!status || !isPathAllowed(place)) continue
    if (!mayLieAnywhere && !(await liesWithin(place, workspace))) continue
    if (status.isDirectory()) return { status: 'unique', candidates: [place], kind: 'directory' }
    if (status.isFile()) return { status: 'unique', candidates: [place], kind: 'file' }
  }
  return undefined
}

/** Both as it is written and where its links lead. */
async function liesWithin(place: string, root: string): Promise<boolean> {
  const isBelow = (name: string, folder: string) => {
    const way = path.relative(folder, name)
    return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
  }
  if (!isBelow(place, root)) return false
  try {
    return isBelow(await fs.realpath(place), await fs.realpath(root))
  } catch {
    return false // gone since it was listed
  }
}

/** The files whose paths end with these steps, the nearest first. */
function findBySuffix(files: readonly string[], suffix: string): string[] {
  const steps = suffix.split(/[\\/]/).filter((step) => step && step !== '.')
  const name = steps.at(-1)
  if (name === undefined || steps.includes('..')) return []
  const wanted = comparable(`/${steps.join('/')}`)
  return (filesByName(files).get(comparable(name)) ?? [])
    .filter((file) => comparable(`/${file}`).endsWith(wanted))
    .sort((a, b) => a.split('/').length - b.split('/').length)
}

const comparable = (name: string) => (process.platform === 'linux' ? name : name.toLowerCase())

/** A chat asks for many files of one list. */
function filesByName(files: readonly string[]): ReadonlyMap<string, readonly string[]> {
  const known = indexes.get(files)
  if (known) return known
  const index = new Map<string, string[]>()
  for (const file of files) {
    const name = comparable(path.posix.basename(file))
    const namesakes = index.get(name)
    if (namesakes) namesakes.push(file)
    else index.set(name, [file])
  }
  indexes.set(files, index)
  return index
}

const indexes = new WeakMap<readonly string[], ReadonlyMap<string, readonly string[]>>()
