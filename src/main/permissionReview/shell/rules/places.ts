import os from 'node:os'
import path from 'node:path'
import { isWithin, resolveWriteTargetSync } from '@marnu/host-files/places'
import type { Scene } from '../types'

const HOME = /^(?:~|\$HOME|\$\{HOME\})(?=[\\/]|$)/
const WORKING_FOLDER = /^(?:\$PWD|\$\{PWD\})(?=[\\/]|$)/

export const toForwardSlashes = (text: string): string => text.replaceAll('\\', '/')

/** The written path with the folders in place of the names that shells have for them. */
const expandFolders = (text: string, cwd: string | undefined): string =>
  text.replace(HOME, () => os.homedir()).replace(WORKING_FOLDER, (written) => cwd ?? written)

/** Each way up has to be looked at. */
const MAX_PARTS = 64

const isDynamic = (text: string) => /[$`]|^~/.test(text)

/** The absolute path that a text means by itself, links aside; nothing where only the running shell knows it. */
export function locate(text: string, scene: Scene): string | undefined {
  const expanded = expandFolders(text, scene.cwd)
  if (isDynamic(expanded)) return undefined
  // The way in which shells on Windows write a drive.
  const named = isWindows(scene) ? expanded.replace(/^\/([a-z])(?=\/|$)/i, '$1:/') : expanded
  if (path.isAbsolute(named)) return path.resolve(named)
  return scene.cwd === undefined ? undefined : path.resolve(scene.cwd, named)
}

/**
 * Where a path of a command really leads: ".." after a link leaves the folder to which the link leads, not the one in
 * which it lies. Nothing where that can't be told.
 */
export function resolveDestructiveTargetPath(text: string, scene: Scene): string | undefined {
  const expanded = expandFolders(text, scene.cwd)
  if (isDynamic(expanded) || (scene.cwd === undefined && !path.isAbsolute(expanded))) return undefined
  const base = scene.cwd ?? path.parse(expanded).root
  const parts = expanded.split(/[\\/]+/)
  if (parts.length > MAX_PARTS) return undefined
  if (!parts.includes('..')) return resolveWriteTargetSync(base, expanded)
  let at: string | undefined = path.isAbsolute(expanded) ? path.parse(expanded).root : base
  for (const part of path.isAbsolute(expanded) ? parts.slice(1) : parts) {
    if (at === undefined) return undefined
    at = part === '..' ? parentOf(resolveWriteTargetSync(at, '.')) : path.join(at, part)
  }
  return at === undefined ? undefined : resolveWriteTargetSync(at, '.')
}

const parentOf = (folder: string | undefined) => folder && path.dirname(folder)

const platformOf = ({ options }: Scene) => options.platform ?? process.platform
const isWindows = (scene: Scene) => platformOf(scene) === 'win32'

/** Whether a place is a folder or lies below it, as the computer that runs the command compares names. */
export function isInside(folder: string, place: string, scene: Scene): boolean {
  if (platformOf(scene) !== 'darwin' && !isWindows(scene)) return isWithin(folder, place)
  return isWithin(folder.toLowerCase(), place.toLowerCase())
}

/** Where a path below a root really leads; nothing when a link takes it out of there, or when that can't be told. */
export function realPlaceWithin(text: string, root: string, scene: Scene): string | undefined {
  const real = resolveDestructiveTargetPath(text, scene)
  const realRoot = realRootOf(root, scene)
  return real && realRoot && isInside(realRoot, real, scene) ? real : undefined
}

/** Looked up once for all the files of a command, which has a list of roots of its own. */
const realRoots = new WeakMap<readonly string[], Map<string, string | undefined>>()

function realRootOf(root: string, scene: Scene): string | undefined {
  const known = realRoots.get(scene.roots) ?? new Map<string, string | undefined>()
  if (!known.has(root)) known.set(root, resolveDestructiveTargetPath(root, scene))
  realRoots.set(scene.roots, known)
  return known.get(root)
}

export const writableRoots = ({ roots, options }: Scene): readonly string[] => [
  ...roots,
  ...(options.writableRoots ?? []),
]
